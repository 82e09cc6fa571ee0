/** Makes the links in the texts of a page clickable in its PDF. */
import { type FabricObject, FabricText, Group } from 'fabric';
import { escapeHtml } from '../../../../shared/board/text/html.ts';
import { linksIn, type TextLink } from '../../../../shared/drawing/textLinks.ts';
import { visibleCharacters } from '../../../../shared/records/texts.ts';

interface Line {
  left: number;
  top: number;
  width: number;
  height: number;
}

/** Returns a transparent link over each line of linked words, in page pixels. */
export function printedLinks(objects: readonly FabricObject[]): string {
  return objects
    .flatMap((object): string[] => {
      if (object instanceof Group) return [printedLinks(object.getObjects())];
      if (!(object instanceof FabricText) || !object.visible) return [];
      const matrix = object.calcTransformMatrix().join();
      return linksIn(object.text, object.sornLinks).flatMap((link) =>
        linesOf(object, link).map(({ left, top, width, height }) => {
          const place = `left:${left}px;top:${top}px;width:${width}px;height:${height}px`;
          return `<span style="transform:matrix(${matrix})"><a href="${escapeHtml(link.url)}" style="${place}"></a></span>`;
        }),
      );
    })
    .join('');
}

/** The areas of the linked words, relative to the center of the text. */
function linesOf(object: FabricText, { text, start }: TextLink): Line[] {
  const first = visibleCharacters(object.text.slice(0, start)).length;
  const lines = new Map<number, Line>();
  for (const offset of visibleCharacters(text).keys()) {
    const { lineIndex, charIndex } = object.get2DCursorLocation(first + offset);
    const bounds = object.__charBounds[lineIndex]?.[charIndex];
    if (!bounds) continue;
    const left = -object.width / 2 + object._getLineLeftOffset(lineIndex) + bounds.left;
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
