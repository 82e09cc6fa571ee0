/** Finds the links on a page, so that they can be clicked in the editor and in a PDF. */
import { type FabricObject, FabricText, Group, type TMat2D } from 'fabric';
import { isLink, linksIn, type TextLink } from '../../../../shared/drawing/textLinks.ts';
import { visibleCharacters } from '../../../../shared/records/texts.ts';

/** `matrix` converts the rectangle, which is relative to the center of its object, to page pixels. */
export interface LinkArea extends Line {
  url: string;
  matrix: TMat2D;
}

interface Line {
  left: number;
  top: number;
  width: number;
  height: number;
}

/** Returns an area for each linked object and each line of linked words, in z-order. */
export function linkAreas(objects: readonly FabricObject[]): LinkArea[] {
  return objects
    .filter(({ visible }) => visible)
    .flatMap((object): LinkArea[] => {
      const { width, height, sornLink } = object;
      const area = { left: -width / 2, top: -height / 2, width, height };
      const own = isLink(sornLink) ? [linkedArea(object, sornLink, area)] : [];
      if (object instanceof FabricText) return [...own, ...wordLinks(object, linksIn(object.text, object.sornLinks))];
      if (!(object instanceof Group)) return own;
      return [...own, ...cellLinks(object), ...linkAreas(object.getObjects())];
    });
}

/** The links of a table count the texts of all its cells, separated by line breaks. */
function cellLinks(table: Group): LinkArea[] {
  if (!table.sornLinks) return [];
  const texts = table.getObjects().filter((object) => object instanceof FabricText);
  const links = linksIn(texts.map(({ text }) => text).join('\n'), table.sornLinks);
  let start = 0;
  return texts.flatMap((text) => {
    const [from, to] = [start, start + text.text.length];
    start = to + 1;
    const own = links.filter((link) => link.start >= from && link.start < to);
    return wordLinks(
      text,
      own.map((link) => ({ ...link, start: link.start - from })),
    );
  });
}

function wordLinks(object: FabricText, links: readonly TextLink[]): LinkArea[] {
  return links.flatMap((link) => linesOf(object, link).map((line) => linkedArea(object, link.url, line)));
}

function linkedArea(object: FabricObject, url: string, area: Line): LinkArea {
  return { ...area, url, matrix: object.calcTransformMatrix() };
}

/** The areas of the linked words, relative to the center of the text. */
function linesOf(object: FabricText, { text, start }: TextLink): Line[] {
  const first = visibleCharacters(object.text.slice(0, start)).length;
  const lines = new Map<number, Line>();
  for (const offset of visibleCharacters(text).keys()) {
    const { lineIndex, charIndex } = object.get2DCursorLocation(first + offset);
    // This also measures the characters, if the line has not been drawn yet.
    const offsetOfLine = object._getLineLeftOffset(lineIndex);
    const bounds = object.__charBounds[lineIndex]?.[charIndex];
    if (!bounds) continue;
    const left = -object.width / 2 + offsetOfLine + bounds.left;
    const line = lines.get(lineIndex) ?? { left, top: topOf(object, lineIndex), width: 0, height: 0 };
    lines.set(lineIndex, {
      ...line,
      width: left + bounds.kernedWidth - line.left,
      height: object.getHeightOfLine(lineIndex),
    });
  }
  return [...lines.values()];
}

function topOf(object: FabricText, line: number): number {
  let top = -object.height / 2;
  for (let index = 0; index < line; index += 1) top += object.getHeightOfLine(index);
  return top;
}
