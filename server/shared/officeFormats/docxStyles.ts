/** The styles of a Word document: Korean body text, three headings, quotes and plain tables. */
import { element } from './xml.ts';

export const WORD = 'http://schemas.openxmlformats.org/wordprocessingml/2006/main';

const FONT = '맑은 고딕';
/** Spacing above (in twentieths of a point) and font size (in half points) per heading level. */
const HEADINGS = [
  { before: 360, size: 40 },
  { before: 240, size: 32 },
  { before: 240, size: 26 },
];

const QUICK = element('w:qFormat');
const BASED_ON_NORMAL = element('w:basedOn', { 'w:val': 'Normal' });

export function docxStyles(): string {
  return element(
    'w:styles',
    { 'xmlns:w': WORD },
    documentDefaults(),
    element('w:style', { 'w:type': 'paragraph', 'w:default': 1, 'w:styleId': 'Normal' }, named('Normal'), QUICK),
    ...HEADINGS.map(headingStyle),
    element(
      'w:style',
      { 'w:type': 'paragraph', 'w:styleId': 'Quote' },
      named('Quote'),
      BASED_ON_NORMAL,
      QUICK,
      element('w:pPr', {}, element('w:ind', { 'w:left': 400 })),
      element('w:rPr', {}, element('w:i')),
    ),
    tableStyle(),
  );
}

function documentDefaults(): string {
  const fonts = element('w:rFonts', { 'w:ascii': FONT, 'w:eastAsia': FONT, 'w:hAnsi': FONT, 'w:cs': FONT });
  // Latin text must not be marked as Korean, because LibreOffice would then break English words anywhere.
  const language = element('w:lang', { 'w:val': 'en-US', 'w:eastAsia': 'ko-KR' });
  const spacing = element('w:spacing', { 'w:after': 120, 'w:line': 300, 'w:lineRule': 'auto' });
  return element(
    'w:docDefaults',
    {},
    element('w:rPrDefault', {}, element('w:rPr', {}, fonts, ...fontSize(22), language)),
    element('w:pPrDefault', {}, element('w:pPr', {}, spacing)),
  );
}

function headingStyle({ before, size }: (typeof HEADINGS)[number], index: number): string {
  const level = index + 1;
  return element(
    'w:style',
    { 'w:type': 'paragraph', 'w:styleId': `Heading${level}` },
    named(`heading ${level}`),
    BASED_ON_NORMAL,
    element('w:next', { 'w:val': 'Normal' }),
    element('w:uiPriority', { 'w:val': 9 }),
    QUICK,
    element(
      'w:pPr',
      {},
      element('w:keepNext'),
      element('w:spacing', { 'w:before': before, 'w:after': 120 }),
      element('w:outlineLvl', { 'w:val': index }),
    ),
    element('w:rPr', {}, element('w:b'), ...fontSize(size)),
  );
}

function tableStyle(): string {
  const sides = { top: 0, left: 108, bottom: 0, right: 108 };
  const margins = Object.entries(sides).map(([side, width]) => element(`w:${side}`, { 'w:w': width, 'w:type': 'dxa' }));
  return element(
    'w:style',
    { 'w:type': 'table', 'w:default': 1, 'w:styleId': 'TableNormal' },
    named('Normal Table'),
    element('w:tblPr', {}, element('w:tblInd', { 'w:w': 0, 'w:type': 'dxa' }), element('w:tblCellMar', {}, ...margins)),
  );
}

function named(name: string): string {
  return element('w:name', { 'w:val': name });
}

function fontSize(halfPoints: number): [string, string] {
  return [element('w:sz', { 'w:val': halfPoints }), element('w:szCs', { 'w:val': halfPoints })];
}
