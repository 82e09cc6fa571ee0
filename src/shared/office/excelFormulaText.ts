/** Newer Excel functions need a prefix in the file. Without it, every version of Excel shows "#NAME?". */
export const XLWS_FUNCTIONS: ReadonlySet<string> = new Set(['FILTER', 'SORT']);

export const XLFN_FUNCTIONS: ReadonlySet<string> = new Set(
  [
    'XLOOKUP XMATCH TEXTJOIN CONCAT IFS SWITCH MAXIFS MINIFS IFNA XOR UNIQUE SORTBY SEQUENCE RANDARRAY LET LAMBDA',
    'TEXTBEFORE TEXTAFTER TEXTSPLIT VSTACK HSTACK TOCOL TOROW CHOOSECOLS CHOOSEROWS TAKE DROP EXPAND WRAPROWS WRAPCOLS',
    'ARRAYTOTEXT VALUETOTEXT DAYS ISOWEEKNUM NUMBERVALUE UNICHAR UNICODE AGGREGATE NETWORKDAYS.INTL WORKDAY.INTL',
    'CEILING.MATH FLOOR.MATH STDEV.S STDEV.P VAR.S VAR.P MODE.SNGL MODE.MULT RANK.EQ RANK.AVG PERCENTILE.INC',
    'PERCENTILE.EXC QUARTILE.INC QUARTILE.EXC MEDIAN.IF FORECAST.LINEAR COVARIANCE.S COVARIANCE.P NORM.DIST NORM.INV',
    'NORM.S.DIST NORM.S.INV T.TEST CONFIDENCE.NORM BITAND BITOR BITXOR SHEET SHEETS FORMULATEXT ISFORMULA IMAGE',
  ]
    .join(' ')
    .split(' '),
);

/**
 * Strings and quoted sheet names. Doubled quotes are escaped quotes. A string without a closing quote extends to the
 * end.
 */
const QUOTED = /("[^"]*(?:""[^"]*)*(?:"|$)|'[^']*(?:''[^']*)*(?:'|$))/;
const CALL = /(?<![\p{L}\d_.])[A-Za-z][A-Za-z\d.]*(?=\s*\()/gu;

/** The formula is passed and returned without its "=". */
export function excelFormulaText(formula: string): string {
  // Splitting with a capture group puts the quoted parts at odd indexes.
  return formula
    .split(QUOTED)
    .map((stretch, index) => (index % 2 === 0 ? stretch.replace(CALL, prefixedName) : stretch))
    .join('');
}

function prefixedName(name: string): string {
  const known = name.toUpperCase();
  if (XLWS_FUNCTIONS.has(known)) return `_xlfn._xlws.${name}`;
  return XLFN_FUNCTIONS.has(known) ? `_xlfn.${name}` : name;
}
