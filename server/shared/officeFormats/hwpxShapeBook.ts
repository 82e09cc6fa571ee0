/**
 * Assigns ids to character, paragraph and border styles in the order of their first use. Equal styles share an id, but
 * each link has its own.
 */
import { type AddedShapes, FIRST_ADDED } from './hwpxTemplate/header.ts';
import {
  BODY_CHARS,
  BODY_PARAGRAPH,
  type BorderFill,
  borderFillXml,
  type CharShape,
  charShapeXml,
  NO_LINES,
  type ParaShape,
  paraShapeXml,
} from './hwpxTemplate/shapes.ts';

export interface ShapeBook {
  charId(looks?: Partial<CharShape>): number;
  paraId(looks?: Partial<ParaShape>): number;
  fillId(looks?: Partial<BorderFill>): number;
  newLinkId(): number;
  added(): AddedShapes;
}

export function createShapeBook(): ShapeBook {
  const chars = createRegistry(BODY_CHARS, FIRST_ADDED.chars, charShapeXml);
  const paragraphs = createRegistry(BODY_PARAGRAPH, FIRST_ADDED.paragraphs, paraShapeXml);
  const borderFills = createRegistry(NO_LINES, FIRST_ADDED.borderFills, borderFillXml);
  let lastLinkId = 0;
  return {
    newLinkId() {
      lastLinkId += 1;
      return lastLinkId;
    },
    charId: chars.idOf,
    paraId: paragraphs.idOf,
    fillId: borderFills.idOf,
    added: () => ({ chars: chars.written(), paragraphs: paragraphs.written(), borderFills: borderFills.written() }),
  };
}

function createRegistry<Shape extends object>(
  standard: Shape,
  firstId: number,
  write: (shape: Shape, id: number) => string,
) {
  const ids = new Map<string, number>();
  const xml: string[] = [];
  return {
    idOf(looks: Partial<Shape> = {}): number {
      const shape = { ...standard, ...looks };
      const key = JSON.stringify(shape);
      const known = ids.get(key);
      if (known !== undefined) return known;
      const id = firstId + ids.size;
      ids.set(key, id);
      xml.push(write(shape, id));
      return id;
    },
    written: (): readonly string[] => xml,
  };
}
