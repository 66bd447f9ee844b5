import { storedName } from '../../../shared/office/function-names.ts';
import { cellOf } from '../reader/references.ts';

/** Texts, names of sheets and columns of tables stay as they are. */
const KEPT = String.raw`"[^"]*"?|'[^']*'?|\[(?:[^[\]]|\[[^\]]*\])*\]`;
const WORD = new RegExp(String.raw`${KEPT}|([\p{L}_$][\p{L}\p{N}_.$]*)(\s*\()?(?!!)`, 'giu');

/** Columns of a table, mostly behind its name. Those in brackets before a sheet's name mean another workbook. */
const COLUMNS =
  /"[^"]*"?|'[^']*'?|([\p{L}_\\][\p{L}\p{N}_.\\]*)?(\[(?:'.|[^'[\]]|\[(?:'.|[^'[\]])*\])*\])(?![\p{L}\p{N}_])/gu;

/** Files name the table also inside of it, and have words for "@". */
const withTables = (formula: string, table: string): string =>
  formula.replace(COLUMNS, (found, name: string = table, columns?: string) => {
    if (!columns) return found;
    const [, column] = /^\[@(.*)\]$/s.exec(columns) ?? [];
    if (column === undefined) return name + columns;
    const whole = !column || column.startsWith('[') ? column : `[${column}]`;
    return `${name}${whole ? `[[#This Row],${whole}]` : '[#This Row]'}`;
  });

/**
 * The formula as files have it, whose programs know places and functions by capital letters alone. Its cell may lie in a
 * table.
 */
export const asStored = (formula: string, table = ''): string =>
  withTables(formula, table).replace(WORD, (found, name?: string, bracket?: string) => {
    if (!name) return found;
    const capitals = name.toUpperCase();
    if (!bracket) return /^\$?[a-z]{1,3}(?:\$?\d+)?$/i.test(name) && isPlace(formula, name) ? capitals : name;
    if (!/^[a-z][a-z\d.]*$/i.test(name)) return found;
    return storedName(capitals) + bracket;
  });

/** Letters alone are columns only beside a colon. */
const isPlace = (formula: string, name: string) =>
  !!cellOf(name) || formula.includes(`${name}:`) || formula.includes(`:${name}`);

/** The formula as people know it. */
export const asWritten = (formula: string): string => formula.replace(/_xlfn\.(?:_xlws\.)?|_xlpm\./g, '');
