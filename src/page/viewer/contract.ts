/** What the viewer asks of whoever opens a file, and what it has in common with the builders of each format. */
import type { DocLoc } from '../../shared/assistant.ts';
import type { Talvero } from '../../shared/bridge/index.ts';
import type { FmFile, FmResult } from '../../shared/bridge/library.ts';
import type { TextKey } from '../../shared/texts.ts';
import type { IconName } from '../ui/icons.ts';
import type { LinePlace } from './line-place.ts';
import type { Scrolled } from './scroll-back.ts';

export interface ViewerFile {
  name: string;
  ext?: string;
  /** Known to the adapter only: a path, a message, a preview or a stored version. */
  path: string;
  size?: number;
  mtimeMs?: number;
}

type Library = Talvero['fm'];
/** Reads and writes a file wherever it lies, as the library does with its own. What a host leaves out isn't offered. */
export type ViewerApi = Pick<Library, 'readText' | 'readBinary'> &
  Partial<Pick<Library, 'readDocText' | 'writeText' | 'writeBinary' | 'stat' | 'createDocx' | 'convert'>>;

export interface ViewerOptions {
  file: ViewerFile;
  api: ViewerApi;
  /** After each load. False where a card says why the file can't be shown. */
  onShown?(isShown: boolean): void;
  onDirty?(dirty: boolean): void;
  onSaved?(mtimeMs: number): void;
  onRequestOpenExternal?(): void;
  /** How its cells can be changed, where it isn't by the button that everybody sees. */
  editHint?(): string | undefined;
  /** Where it is only read: shows the user the place where cells can be changed. */
  editElsewhere?: BannerAction & { hint: string };
  /** Makes a document of a form that has places to fill in. */
  fillIn?(): unknown;
  /** A new file was made beside the old one. */
  onCreated?(file: FmFile): void;
  /** The host opens the converted file itself. */
  onConverted?(file: FmFile): void;
  onOpenFile?(file: FmFile): void;
  /** Where an earlier view of the file was read. */
  place?: Place;
}

/** What a save may cost, to be told before the first one of a file. */
export interface SaveWarning {
  text: string;
  /** What the button is called that saves all the same. */
  act: string;
  /** The next save doesn't ask any more, and one that is asking goes on. */
  accept(): void;
}

export interface ViewerHandle {
  save(): Promise<boolean>;
  /** Settles when no save is at work any more, or when the user is asked something. */
  whenSaved(): Promise<void>;
  /** For a host that asks about saving itself. None once it was accepted. */
  warning(): SaveWarning | undefined;
  isDirty(): boolean;
  reload(): Promise<void>;
  /** To be called when the host hears that the file has changed; whoever comes back to the window is looked after. */
  checkChanged(): Promise<void>;
  /** The same file lies somewhere else now, and that's where it is saved. */
  moveTo(file: FmFile): void;
  destroy(): void;
  /** For the next view of the file. */
  place(): Place | undefined;
  /** Shows a page, slide or sheet, where the view has such. */
  goTo(place: DocLoc): void;
  setEditing(on: boolean): void;
  isEditing(): boolean;
  /** To be asked before editing is switched on: an old format is first converted. */
  beginEdit(): Promise<'inplace' | 'handled' | 'none'>;
}

/** What a builder gets for one load of a file. */
export interface FormatCtx {
  file: ViewerFile;
  /** The builder fills it. It belongs to this load alone, and so does the toolbar. */
  body: HTMLElement;
  /** The toolbar's left group, for the builder's own controls. */
  barLeft: HTMLElement;
  /** The view was closed or loaded anew. Asked after every wait; then the builder ends what it made and answers nothing. */
  stale(): boolean;
  isEditing(): boolean;
  setDirty(dirty: boolean): void;
  notice(kind: BannerKind, message: string, ms?: number, actions?: BannerAction[]): HTMLElement;
  errText(failure: unknown): string;
  /** What the newest save has failed for is gone. */
  forgetFailure(): void;
  /** Says why the file can't be edited here, unless that stands there already. */
  refuseEditing(reason: string): void;
  /** Where the view of this file was read that this one takes the place of. */
  place?: Place;
}
/** Where a view is read: what each format needs to begin there again. */
export interface Place {
  scrolled?: Scrolled;
  mode?: string;
  caret?: Caret;
  /** In the text of a document whose pages stay where they were read. */
  edited?: Place;
  /** Counted among all paragraphs of a document. */
  para?: number;
  page?: number;
  zoom?: number | 'fit';
  /** How far into the document, from 0 to 1. */
  share?: number;
  /** Of a workbook the sheet in view, as the view of sheets knows it. */
  sheet?: unknown;
}
/** Where somebody writes, also after others have changed the file. */
export interface Caret {
  line: LinePlace;
  /** Which text of a paragraph, where that has several. */
  part?: number;
  /** So many letters stand before it. */
  letter: number;
  /** How far below the upper edge of the view its paragraph begins, if that is in view. */
  top?: number;
}
export type BannerKind = 'info' | 'warn' | 'error';
export interface BannerAction {
  label: string;
  icon?: IconName;
  run(): void;
}

/** What a builder answers. Without `payload` and `createNew` the view is never saved. */
export interface FormatHandle {
  /** May change while the view is open. */
  readonly readOnly: boolean;
  /** An office program would show no more of it, and read amounts wrongly. */
  isWhole?: boolean;
  /** The line in which somebody was about to write isn't there any more: what they type goes nowhere. */
  isCaretLost?: boolean;
  /** Texts of the question whether saving may cost formatting. */
  warnKey?: TextKey;
  warnConfirm?: TextKey;
  setEditing?(on: boolean): void;
  /** Takes over what is still being typed, such as an open cell. Asked before each save. */
  settle?(): void;
  /** Whether anything typed isn't saved yet, an open cell included. */
  isDirty?(): boolean;
  payload?(): Promise<string | Uint8Array> | string | Uint8Array;
  /** The payload was written; what was typed meanwhile still counts as an edit. */
  committed?(payload?: string | Uint8Array): void | Promise<void>;
  place?(): Place;
  goTo?(place: DocLoc): void;
  /** Saves as a new file in place of this one. */
  createNew?(): Promise<FmResult<{ file: FmFile }>>;
  destroy?(): void;
}
