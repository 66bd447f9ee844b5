/** Finds the variables of a Word or Excel template, and makes a new document with values in their places. */

import { dayText, timeText } from '../clock.ts';
import { MIB } from '../units.ts';
import { type Filled, fillXml, misnamed, scanXml, stringsOf, type TemplateKind } from './placeholders.ts';
import { openZip, rewrite, type ZipEntry, ZipError, type ZipPackage } from './zip.ts';

const MAX_ENTRIES = 2000;
const MAX_TOTAL = 50 * MIB;
const MAX_PART = 20 * MIB;
const MAX_VARS = 50;

/** Filled in by the program, as long as the user doesn't say otherwise. */
const AUTO = ['ngay', 'gio', 'nguoi_lap'] as const;
export type AutoKey = (typeof AUTO)[number];

/** A template that isn't opened, because it's none or because it would be unsafe. */
export class TemplateError extends Error {
  readonly code: 'invalid' | 'zipBomb';
  constructor(code: 'invalid' | 'zipBomb', what: string) {
    super(what);
    this.code = code;
  }
}

export interface TemplateVariable {
  key: string;
  label: string;
  /** How often it stands in the template. */
  count: number;
  auto: boolean;
}
export interface TemplateScan {
  kind: TemplateKind;
  /** In the order in which they first appear. */
  vars: TemplateVariable[];
  /** There are more than can be filled in. */
  truncated: boolean;
  /** What was meant as a variable, and stays in the document as it is. */
  misnamed: string[];
}

/** The label of a variable that the template gives none. */
export const labelOf = (key: string): string => key.replaceAll('_', ' ');

export async function scanZip(bytes: Uint8Array): Promise<TemplateScan> {
  const template = open(bytes);
  const vars = new Map<string, TemplateVariable>();
  let truncated = false;
  const wrong = new Set<string>();
  const parts: string[] = [];
  for await (const [, xml] of partsOf(template)) parts.push(xml);
  // A workbook may hold texts that no cell shows any more.
  const shown = new Set(template.kind === 'xlsx' ? parts.flatMap(part => [...stringsOf(part)]) : []);
  const isShown = (string: number) => shown.has(string);
  for (const xml of parts) {
    for (const text of misnamed(xml, template.kind, isShown)) wrong.add(text);
    for (const { key, label } of scanXml(xml, template.kind, isShown)) {
      let known = vars.get(key);
      if (!known && vars.size === MAX_VARS) {
        truncated = true;
        continue;
      }
      if (!known) {
        known = { key, label: '', count: 0, auto: (AUTO as readonly string[]).includes(key) };
        vars.set(key, known);
      }
      known.count++;
      known.label ||= label;
    }
  }
  const labelled = [...vars.values()].map(known => ({ ...known, label: known.label || labelOf(known.key) }));
  return { kind: template.kind, vars: labelled, truncated, misnamed: [...wrong] };
}

/** Nobody waits until a large workbook is unpacked twice. */
const MAX_FORM = 8 * MIB;

/** Whether there is something to fill in. Most documents are told by a glance. */
export async function hasVariables(bytes: Uint8Array): Promise<boolean> {
  const template = open(bytes);
  const searched = template.zip.entries.filter(({ name }) => SEARCHED[template.kind].test(name));
  if (searched.reduce((sum, { size }) => sum + size, 0) > MAX_FORM) return false;
  for await (const [, xml] of partsOf(template))
    if (xml.includes('{{')) return (await scanZip(bytes)).vars.length > 0;
  return false;
}

/** Variables without a value stay in the document as they are. */
export async function fillZip(
  bytes: Uint8Array,
  values: ReadonlyMap<string, string>,
): Promise<Filled & { bytes: Uint8Array; kind: TemplateKind }> {
  const template = open(bytes);
  const all: Filled = { replaced: 0, empty: new Set(), unknown: new Set() };
  const changes = new Map<string, string>();
  for await (const [name, before] of partsOf(template)) {
    const { xml, replaced, empty, unknown } = fillXml(before, template.kind, values);
    if (xml !== before) changes.set(name, xml);
    all.replaced += replaced;
    for (const key of empty) all.empty.add(key);
    for (const key of unknown) all.unknown.add(key);
  }
  return { ...all, bytes: await rewrite(template.zip, changes), kind: template.kind };
}

/** Local time. */
export const autoValues = (name: string, now = new Date()): Record<AutoKey, string> => ({
  ngay: dayText(now),
  gio: timeText(now),
  nguoi_lap: name,
});

interface Template {
  zip: ZipPackage;
  kind: TemplateKind;
}

/** Another program may take these names for places outside the package. */
// biome-ignore lint/suspicious/noControlCharactersInRegex: a name must not end early either.
const UNSAFE_NAME = /^[\\/]|^[a-z]:|(?:^|[\\/])\.\.(?:[\\/]|$)|\u0000/i;

function open(bytes: Uint8Array): Template {
  let zip: ZipPackage;
  try {
    // What a package declares may be a lie, so what it unpacks to is bounded as well.
    zip = openZip(bytes, MAX_TOTAL);
  } catch {
    throw new TemplateError('invalid', 'zip');
  }
  const { entries } = zip;
  if (entries.length > MAX_ENTRIES) throw new TemplateError('zipBomb', 'entries');
  if (entries.some(({ name }) => UNSAFE_NAME.test(name))) throw new TemplateError('invalid', 'name');
  if (entries.reduce((sum, { size }) => sum + size, 0) > MAX_TOTAL)
    throw new TemplateError('zipBomb', 'size');
  const has = (part: string) => entries.some(({ name }) => name === part);
  if (has('word/document.xml')) return { zip, kind: 'docx' };
  if (has('xl/workbook.xml')) return { zip, kind: 'xlsx' };
  throw new TemplateError('invalid', 'kind');
}

/** The parts that hold what a reader sees. */
const SEARCHED = {
  docx: /^word\/(?:document|(?:header|footer)\d*|footnotes|endnotes)\.xml$/,
  xlsx: /^xl\/(?:sharedStrings|worksheets\/[^/]*)\.xml$/,
};

async function* partsOf({ zip, kind }: Template): AsyncGenerator<[name: string, xml: string]> {
  for (const entry of zip.entries)
    if (SEARCHED[kind].test(entry.name)) yield [entry.name, await read(zip, entry)];
}

async function read(zip: ZipPackage, entry: ZipEntry): Promise<string> {
  try {
    return await zip.text(entry, MAX_PART);
  } catch (error) {
    const isTooLong = error instanceof ZipError && ['tooBig', 'zipLimit'].includes(error.code);
    throw isTooLong ? new TemplateError('zipBomb', 'part') : error;
  }
}
