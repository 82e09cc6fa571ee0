/** The three kinds of shapes in the header of a Hangul document, with their XML. */
import { element } from '../xml.ts';
import { HWPX_NAMESPACES } from './namespaces.ts';

/** Heights are hundredths of a point, colors are six hexadecimal digits. */
export interface CharShape {
  height: number;
  bold: boolean;
  italic: boolean;
  underline: boolean;
  strike: boolean;
  color: string | null;
  shade: string | null;
}

/** Lengths are 1/7200 inch. */
export interface ParaShape {
  align: 'JUSTIFY' | 'LEFT' | 'CENTER' | 'RIGHT';
  indent: number;
  /** The indent of the first line. Negative for a hanging indent, in which the other lines start further right. */
  first: number;
  before: number;
  after: number;
  borderFill: number;
  keepWithNext: boolean;
  /** Outline levels count from 0; null for normal text. */
  outlineLevel: number | null;
  /** In percent of the font size. */
  lineSpacing: number;
}

type Line = boolean | 'thick' | 'dotted';

export interface BorderFill {
  left: Line;
  right: Line;
  top: Line;
  bottom: Line;
  lineWidth: string;
  lineColor: string;
  fill: string | null;
}

const BLACK = '000000';
const LANGUAGES = ['hangul', 'latin', 'hanja', 'japanese', 'other', 'symbol', 'user'];

/** The border fill without lines or background, for paragraphs and characters that have neither. */
export const NO_BORDER_FILL = 2;

export const BODY_CHARS: CharShape = Object.freeze({
  height: 1000,
  bold: false,
  italic: false,
  underline: false,
  strike: false,
  color: null,
  shade: null,
});

export const BODY_PARAGRAPH: ParaShape = Object.freeze({
  align: 'JUSTIFY',
  indent: 0,
  first: 0,
  before: 0,
  after: 0,
  borderFill: NO_BORDER_FILL,
  keepWithNext: false,
  outlineLevel: null,
  lineSpacing: 160,
});

export const NO_LINES: BorderFill = Object.freeze({
  left: false,
  right: false,
  top: false,
  bottom: false,
  lineWidth: '0.12 mm',
  lineColor: BLACK,
  fill: null,
});

export function charShapeXml({ height, bold, italic, underline, strike, color, shade }: CharShape, id: number): string {
  return element(
    'hh:charPr',
    {
      id,
      height,
      textColor: `#${color ?? BLACK}`,
      shadeColor: shade === null ? 'none' : `#${shade}`,
      useFontSpace: 0,
      useKerning: 0,
      symMark: 'NONE',
      borderFillIDRef: NO_BORDER_FILL,
    },
    forLanguages('fontRef', 0),
    forLanguages('ratio', 100),
    forLanguages('spacing', 0),
    forLanguages('relSz', 100),
    forLanguages('offset', 0),
    italic ? element('hh:italic') : '',
    bold ? element('hh:bold') : '',
    element('hh:underline', { type: underline ? 'BOTTOM' : 'NONE', shape: 'SOLID', color: '#000000' }),
    element('hh:strikeout', { shape: strike ? 'SOLID' : 'NONE', color: '#000000' }),
    element('hh:outline', { type: 'NONE' }),
    element('hh:shadow', { type: 'NONE', color: '#B2B2B2', offsetX: 10, offsetY: 10 }),
  );
}

export function paraShapeXml(shape: ParaShape, id: number): string {
  const { align, borderFill, keepWithNext, outlineLevel } = shape;
  return element(
    'hh:paraPr',
    { id, tabPrIDRef: 0, condense: 0, fontLineHeight: 0, snapToGrid: 1, suppressLineNumbers: 0, checked: 0 },
    element('hh:align', { horizontal: align, vertical: 'BASELINE' }),
    element('hh:heading', { type: outlineLevel === null ? 'NONE' : 'OUTLINE', idRef: 0, level: outlineLevel ?? 0 }),
    element('hh:breakSetting', {
      breakLatinWord: 'KEEP_WORD',
      breakNonLatinWord: 'KEEP_WORD',
      widowOrphan: 0,
      keepWithNext: Number(keepWithNext),
      keepLines: 0,
      pageBreakBefore: 0,
      lineWrap: 'BREAK',
    }),
    element('hh:autoSpacing', { eAsianEng: 0, eAsianNum: 0 }),
    // Newer versions of Hangul read the first branch. Its unit is twice as large as the unit of the second.
    element(
      'hp:switch',
      {},
      element('hp:case', { 'hp:required-namespace': HWPX_NAMESPACES['xmlns:hwpunitchar'] }, ...spacingXml(shape, 1)),
      element('hp:default', {}, ...spacingXml(shape, 2)),
    ),
    element('hh:border', {
      borderFillIDRef: borderFill,
      offsetLeft: 0,
      offsetRight: 0,
      offsetTop: 0,
      offsetBottom: 0,
      connect: 0,
      ignoreMargin: 0,
    }),
  );
}

export function borderFillXml({ lineWidth, lineColor, fill, ...sides }: BorderFill, id: number): string {
  const diagonal = { type: 'NONE', Crooked: 0, isCounter: 0 };
  const side = (name: keyof typeof sides) => {
    const line = sides[name];
    const type = line === 'dotted' ? 'DOT' : 'SOLID';
    const drawn = { type, width: line === 'thick' ? '0.5 mm' : lineWidth, color: `#${lineColor}` };
    return element(`hh:${name}Border`, line ? drawn : { type: 'NONE', width: '0.1 mm', color: '#000000' });
  };
  const brush = { faceColor: `#${fill}`, hatchColor: '#999999', alpha: 0 };
  return element(
    'hh:borderFill',
    { id, threeD: 0, shadow: 0, centerLine: 'NONE', breakCellSeparateLine: 0 },
    element('hh:slash', diagonal),
    element('hh:backSlash', diagonal),
    side('left'),
    side('right'),
    side('top'),
    side('bottom'),
    element('hh:diagonal', { type: 'SOLID', width: '0.1 mm', color: '#000000' }),
    fill === null ? '' : element('hc:fillBrush', {}, element('hc:winBrush', brush)),
  );
}

function spacingXml({ indent, first, before, after, lineSpacing }: ParaShape, scale: number): string[] {
  const margins = { intent: first, left: indent, right: 0, prev: before, next: after };
  const sides = Object.entries(margins).map(([side, value]) =>
    element(`hc:${side}`, { value: value * scale, unit: 'HWPUNIT' }),
  );
  return [
    element('hh:margin', {}, ...sides),
    element('hh:lineSpacing', { type: 'PERCENT', value: lineSpacing, unit: 'HWPUNIT' }),
  ];
}

function forLanguages(name: string, value: number): string {
  return element(`hh:${name}`, Object.fromEntries(LANGUAGES.map((language) => [language, value])));
}
