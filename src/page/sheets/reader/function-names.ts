/** Functions since 2010 have another name in the file than the one that people see. */
import { cellOf } from './references.ts';

const NEW = new Set(
  [
    'ACOT ACOTH AGGREGATE ARABIC ARRAYTOTEXT BASE BETA.DIST BETA.INV BINOM.DIST BINOM.DIST.RANGE BINOM.INV BITAND',
    'BITLSHIFT BITOR BITRSHIFT BITXOR BYCOL BYROW CEILING.MATH CEILING.PRECISE CHISQ.DIST CHISQ.DIST.RT CHISQ.INV',
    'CHISQ.INV.RT CHISQ.TEST CHOOSECOLS CHOOSEROWS COMBINA CONCAT CONFIDENCE.NORM CONFIDENCE.T COT COTH COVARIANCE.P',
    'COVARIANCE.S CSC CSCH DAYS DECIMAL DROP ENCODEURL ERF.PRECISE ERFC.PRECISE EXPAND EXPON.DIST F.DIST F.DIST.RT',
    'F.INV F.INV.RT F.TEST FILTER FILTERXML FLOOR.MATH FLOOR.PRECISE FORECAST.ETS FORECAST.LINEAR FORMULATEXT GAMMA',
    'GAMMA.DIST GAMMA.INV GAMMALN.PRECISE GAUSS GROUPBY HSTACK HYPGEOM.DIST IFNA IFS IMCOSH IMCOT IMCSC IMCSCH IMSEC',
    'IMSECH IMSINH IMTAN ISFORMULA ISOWEEKNUM LOGNORM.DIST LOGNORM.INV MAXIFS MINIFS MODE.MULT MODE.SNGL MUNIT',
    'NEGBINOM.DIST NORM.DIST NORM.INV NORM.S.DIST NORM.S.INV NUMBERVALUE PDURATION PERCENTILE.EXC PERCENTILE.INC',
    'PERCENTRANK.EXC PERCENTRANK.INC PERMUTATIONA PHI PIVOTBY POISSON.DIST QUARTILE.EXC QUARTILE.INC RANDARRAY RANK.AVG',
    'RANK.EQ RRI SEC SECH SEQUENCE SHEET SHEETS SKEW.P SORT SORTBY STDEV.P STDEV.S SWITCH T.DIST T.DIST.2T T.DIST.RT',
    'T.INV T.INV.2T T.TEST TAKE TEXTAFTER TEXTBEFORE TEXTJOIN TEXTSPLIT TOCOL TOROW UNICHAR UNICODE UNIQUE VALUETOTEXT',
    'VAR.P VAR.S VSTACK WEBSERVICE WEIBULL.DIST WRAPCOLS WRAPROWS XLOOKUP XMATCH XOR Z.TEST',
  ].flatMap(line => line.split(' ')),
);
const MARKED_TWICE = new Set(['FILTER', 'SORT']);

/** Texts, names of sheets and columns of tables stay as they are. */
const KEPT = String.raw`"[^"]*"?|'[^']*'?|\[(?:[^[\]]|\[[^\]]*\])*\]`;
const WORD = new RegExp(String.raw`${KEPT}|([\p{L}_$][\p{L}\p{N}_.$]*)(\s*\()?(?!!)`, 'giu');

/** The formula as files have it, whose programs know places and functions by capital letters alone. */
export const asStored = (formula: string): string =>
  formula.replace(WORD, (found, name?: string, bracket?: string) => {
    if (!name) return found;
    const capitals = name.toUpperCase();
    if (!bracket) return /^\$?[a-z]{1,3}(?:\$?\d+)?$/i.test(name) && isPlace(formula, name) ? capitals : name;
    if (!/^[a-z][a-z\d.]*$/i.test(name)) return found;
    const mark = NEW.has(capitals) ? (MARKED_TWICE.has(capitals) ? '_xlfn._xlws.' : '_xlfn.') : '';
    return `${mark}${capitals}${bracket}`;
  });

/** Letters alone are columns only beside a colon. */
const isPlace = (formula: string, name: string) =>
  !!cellOf(name) || formula.includes(`${name}:`) || formula.includes(`:${name}`);

/** The formula as people know it. */
export const asWritten = (formula: string): string => formula.replace(/_xlfn\.(?:_xlws\.)?|_xlpm\./g, '');
