/** Reads the content of a paragraph in a Hangul file: formatted text, images, tables and text boxes. */
import type { XmlElement } from '../../../../../shared/office/xmlElements.ts';
import { type ImportedEntry, linkAddress, type Piece, type TextPiece } from '../documentPieces.ts';
import {
  attributeNamed,
  childNamed,
  childrenNamed,
  elementNamed,
  elementsNamed,
  localName,
  mixedContentOf,
} from '../xmlNames.ts';
import { readHwpxPicture } from './hwpxPicture.ts';
import type { HwpxTextShape } from './hwpxShapes.ts';
import { hwpxTable, type ReadCell } from './hwpxTable.ts';

export interface HwpxRuns {
  textShapes: ReadonlyMap<string | undefined, HwpxTextShape>;
  sizeCounts: Map<number, number>;
  /** Takes the id of a binary item. */
  addImage: (itemId: string) => number | null;
  readBody: (element: XmlElement) => ImportedEntry[];
  readCell: ReadCell;
}

const UNITS_PER_PIXEL = 75;
const CHARACTERS: Readonly<Record<string, string>> = {
  lineBreak: '\n',
  tab: '\t',
  nbSpace: '\u00a0',
  fwSpace: ' ',
  hyphen: '-',
};

export function readHwpxPieces(paragraph: XmlElement, context: HwpxRuns): Piece[] {
  let href: string | null = null;
  /** True while reading text that was deleted with change tracking. */
  let isDeleted = false;
  const floating: { piece: Piece; offset: number }[] = [];

  function textPieces(element: XmlElement, { styles, size }: HwpxTextShape): TextPiece[] {
    let text = '';
    for (const part of mixedContentOf(element)) {
      const name = typeof part === 'string' ? '' : localName(part);
      if (name === 'deleteBegin' || name === 'deleteEnd') isDeleted = name === 'deleteBegin';
      else if (!isDeleted) text += typeof part === 'string' ? part : (CHARACTERS[name] ?? '');
    }
    if (size) context.sizeCounts.set(size, (context.sizeCounts.get(size) ?? 0) + text.trim().length);
    return text ? [{ kind: 'text', text, styles, href, size }] : [];
  }

  function read(element: XmlElement, shape: HwpxTextShape): Piece[] {
    switch (localName(element)) {
      case 't':
        return textPieces(element, shape);
      case 'ctrl': {
        const field = childNamed(element, 'fieldBegin');
        if (attributeNamed(field, 'type') === 'HYPERLINK') href = field ? linkOf(field) : null;
        else if (childNamed(element, 'fieldEnd')) href = null;
        return [];
      }
      case 'tbl':
        return [{ kind: 'blocks', entries: hwpxTable(element, context.readCell) }];
      case 'pic': {
        const picture = readHwpxPicture(element);
        const image = picture && context.addImage(picture.imageRef);
        if (!picture || image === null) return [];
        const [width, height] = [picture.width / UNITS_PER_PIXEL, picture.height / UNITS_PER_PIXEL];
        const piece: Piece = { kind: 'picture', image, width, height, isFloating: picture.float !== null };
        if (!picture.float) return [piece];
        floating.push({ piece, offset: picture.float.offset });
        return [];
      }
      case 'container':
        return element.children.flatMap((child) => read(child, shape));
      case 'equation':
        return textPieces(childNamed(element, 'script') ?? element, shape);
      default: {
        // A shape that contains text.
        const box = elementNamed(childNamed(element, 'drawText'), 'subList');
        return box ? [{ kind: 'blocks', entries: context.readBody(box) }] : [];
      }
    }
  }

  const pieces = childrenNamed(paragraph, 'run').flatMap((run) => {
    const shape = context.textShapes.get(attributeNamed(run, 'charPrIDRef')) ?? { styles: {}, size: null };
    return run.children.flatMap((element) => read(element, shape));
  });
  // Sort them by their vertical position on the paper.
  floating.sort((one, other) => one.offset - other.offset);
  return [...pieces, ...floating.map(({ piece }) => piece)];
}

/** The file stores the address with escaped colons, followed by options after a semicolon. */
function linkOf(field: XmlElement): string | null {
  const parameters = elementsNamed(field, 'stringParam');
  const command = parameters.find((parameter) => ['Command', 'Path'].includes(attributeNamed(parameter, 'name') ?? ''));
  const text = command
    ? mixedContentOf(command)
        .filter((part) => typeof part === 'string')
        .join('')
    : '';
  return linkAddress(text.replace(/(?<!\\);[\s\S]*$/, '').replaceAll('\\', ''));
}
