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
const PARAMETER = '_xlpm.';
const SCOPE = /(?<![\p{L}\d_.])(LET|LAMBDA)\s*\(/giu;
/** A name, but not the name of a sheet or of something in another sheet. */
const NAME = /(?<![\p{L}\d_.!])[\p{L}_][\p{L}\d_.]*(?![\p{L}\d_.!])/gu;
/**
 * The name of a sheet without quotes, or two names, as in SUM(Jan:Dec!A1). Does not match errors such as #REF! and #DIV/0!, or
 * the cell before the colon in A1:Jan!B2.
 */
const SHEET_NAME = /(?<![\p{L}\d_.#\]!$]|#DIV\/)(?:(?![A-Z]{1,3}\d+:)[\p{L}\d_.]+:)?[\p{L}\d_.]+(?=!)/giu;
const CALL = /(?<![\p{L}\d_.])[A-Za-z][A-Za-z\d.]*(?=\s*\()/gu;

/**
 * The formula is passed and returned without its "=". Excel calls files damaged if names of sheets such as B1, 1F and R1 have
 * no quotes.
 */
export function excelFormulaText(formula: string): string {
  // Splitting with a capture group puts the quoted parts at odd indexes.
  return withParameterPrefixes(formula)
    .split(QUOTED)
    .map((stretch, index) =>
      index % 2 === 0 ? stretch.replace(CALL, prefixedName).replace(SHEET_NAME, "'$&'") : stretch,
    )
    .join('');
}

function prefixedName(name: string): string {
  const known = name.toUpperCase();
  if (XLWS_FUNCTIONS.has(known)) return `_xlfn._xlws.${name}`;
  return XLFN_FUNCTIONS.has(known) ? `_xlfn.${name}` : name;
}

/** Excel shows "#NAME?" if the names that LET and LAMBDA define have no prefix in the file. */
function withParameterPrefixes(formula: string): string {
  // Quoted parts keep their length, so that the positions stay the same.
  const plain = formula
    .split(QUOTED)
    .map((stretch, index) => (index % 2 === 0 ? stretch : '"'.repeat(stretch.length)))
    .join('');
  const places = new Set<number>();
  for (const { 0: call, 1: name = '', index } of plain.matchAll(SCOPE)) {
    const from = index + call.length;
    const values = argumentsFrom(plain, from);
    const isLet = name.toUpperCase() === 'LET';
    // LET(name, value, name, value, result), and LAMBDA(name, name, result).
    const defined = values.slice(0, -1).filter((_, position) => !isLet || position % 2 === 0);
    const names = new Set(defined.map((text) => text.trim().toLowerCase()));
    for (const found of values.join(',').matchAll(NAME)) {
      if (names.has(found[0].toLowerCase()) && !found[0].startsWith(PARAMETER)) places.add(from + found.index);
    }
  }
  return [...places]
    .sort((a, b) => b - a)
    .reduce((text, place) => text.slice(0, place) + PARAMETER + text.slice(place), formula);
}

/** Returns the arguments of a call, which begin at this position. */
function argumentsFrom(formula: string, from: number): string[] {
  const values = [''];
  let depth = 0;
  for (const letter of formula.slice(from)) {
    if (')]}'.includes(letter)) depth -= 1;
    if (depth < 0) break;
    if ('([{'.includes(letter)) depth += 1;
    if (letter === ',' && depth === 0) values.push('');
    else values[values.length - 1] += letter;
  }
  return values;
}
