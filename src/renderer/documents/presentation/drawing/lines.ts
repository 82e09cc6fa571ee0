import { attributeOf, childOf, type XmlElement } from '../../../../shared/office/xmlElements.ts';
import type { LineEnd, LineEndSize, LineStyle } from '../model/appearance.ts';
import { type DrawingContext, readFill } from './fills.ts';
import { wholeAttribute } from './numbers.ts';

/** 1 point. */
export const DEFAULT_LINE_WIDTH = 12_700;

const CAPS: Readonly<Record<string, LineStyle['cap']>> = { flat: 'flat', rnd: 'round', sq: 'square' };
const JOINS = ['round', 'bevel', 'miter'] as const;
const COMPOUNDS = ['dbl', 'thickThin', 'thinThick', 'tri'] as const;

/**
 * Takes the parent of an `a:ln`. Returns null for "no line", which overrides an inherited line, and undefined if the
 * line isn't defined. Missing properties, such as the color, are taken from the inherited line.
 */
export function readLine(
  parent: XmlElement | undefined,
  context: DrawingContext,
  inherited?: LineStyle,
): LineStyle | null | undefined {
  return readLineElement(childOf(parent, 'a:ln'), context, inherited);
}

export function readLineElement(
  line: XmlElement | undefined,
  context: DrawingContext,
  inherited?: LineStyle,
): LineStyle | null | undefined {
  if (!line) return inherited;
  if (childOf(line, 'a:noFill')) return null;
  const fill = readFill(line, context) ?? inherited?.fill;
  if (!fill) return undefined;
  const own: Omit<LineStyle, 'fill' | 'width'> = {
    dash: attributeOf(childOf(line, 'a:prstDash'), 'val'),
    cap: CAPS[attributeOf(line, 'cap') ?? ''],
    join: JOINS.find((join) => childOf(line, `a:${join}`)),
    compound: COMPOUNDS.find((compound) => compound === attributeOf(line, 'cmpd')),
    headEnd: readLineEnd(childOf(line, 'a:headEnd')),
    tailEnd: readLineEnd(childOf(line, 'a:tailEnd')),
  };
  const stated = Object.fromEntries(Object.entries(own).filter(([, value]) => value !== undefined));
  const width = wholeAttribute(line, 'w') ?? inherited?.width ?? DEFAULT_LINE_WIDTH;
  return { ...inherited, ...stated, fill, width };
}

export function readLineEnd(element: XmlElement | undefined): LineEnd | undefined {
  const type = attributeOf(element, 'type');
  if (!type || type === 'none') return undefined;
  return { type, w: endSize(attributeOf(element, 'w')), len: endSize(attributeOf(element, 'len')) };
}

function endSize(text: string | undefined): LineEndSize | undefined {
  if (text === undefined) return undefined;
  return text === 'sm' || text === 'lg' ? text : 'med';
}
