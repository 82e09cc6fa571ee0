import { withoutLayoutTables } from '../nodes/table/layoutTables.ts';
import { type PastedTable, readWholeTable, tablesIn } from '../nodes/table/readCells.ts';
import { numberOfItem } from '../text/copiedLines.ts';
import { pastedRichText } from '../text/sanitizeBoardHtml.ts';
import { findEmbeddedIn, isBlankHtml } from './readTransfer.ts';

export type CopiedPart =
  | { kind: 'text'; textHtml: string }
  /** `textHtml` is for tables that are too large. */
  | { kind: 'table'; textHtml: string; table: PastedTable }
  /** The images have the order of `readFullImages`. */
  | { kind: 'image'; isInTable: boolean };

interface Separator {
  element: Element;
  part: CopiedPart;
}

/**
 * Splits copied HTML, such as a part of a page, into its texts, tables and photos, because the texts of boards and slides can
 * contain neither tables nor photos. Tables with photos count as text, so that each photo stays beside its cell.
 */
export function copiedParts(html: string): CopiedPart[] {
  return splitAt(html, (body) => {
    const all = readTables(body);
    const images = findEmbeddedIn(body).map(({ element }): Separator => {
      const isInTable = all.some((table) => table.element.contains(element));
      return { element, part: { kind: 'image', isInTable } };
    });
    const tables = all.filter(({ element }) => !images.some((image) => element.contains(image.element)));
    return inDocumentOrder([...images, ...tables]);
  });
}

/** Stands for a photo in the text of a cell. */
export const PHOTO_MARK = '\uFFFC';

/** Like `copiedParts`, but keeps tables with photos whole. */
export function partsWithMarkedPhotos(html: string): CopiedPart[] {
  return splitAt(html.replaceAll(PHOTO_MARK, ''), (body) => {
    const tables = readTables(body);
    const images = findEmbeddedIn(body).flatMap(({ element }): Separator[] => {
      if (!tables.some((table) => table.element.contains(element)))
        return [{ element, part: { kind: 'image', isInTable: false } }];
      element.replaceWith(PHOTO_MARK);
      return [];
    });
    return inDocumentOrder([...images, ...readTables(body)]);
  });
}

/** Returns only the texts and tables, for a paste that places the photos elsewhere. */
export function textsAndTables(html: string): Exclude<CopiedPart, { kind: 'image' }>[] {
  const parts = splitAt(html, (body) => {
    for (const { element } of findEmbeddedIn(body)) element.remove();
    return readTables(body);
  });
  return parts.filter((part) => part.kind !== 'image');
}

function inDocumentOrder(separators: readonly Separator[]): Separator[] {
  return separators.toSorted((one, other) =>
    one.element.compareDocumentPosition(other.element) & Node.DOCUMENT_POSITION_PRECEDING ? 1 : -1,
  );
}

function readTables(body: HTMLElement): Separator[] {
  return tablesIn(body).flatMap((element) => {
    const { outerHTML } = element;
    const table = readWholeTable({ getData: (type) => (type === 'text/html' ? outerHTML : '') });
    return table ? { element, part: { kind: 'table', textHtml: pastedRichText(outerHTML), table } } : [];
  });
}

function splitAt(html: string, findSeparators: (body: HTMLElement) => Separator[]): CopiedPart[] {
  const { body } = new DOMParser().parseFromString(withoutLayoutTables(html), 'text/html');
  // If a photo or table splits a list, the second part must not start with 1 again.
  for (const item of body.querySelectorAll<HTMLLIElement>('ol > li')) item.value = numberOfItem(item);
  const separators = findSeparators(body);
  const after = separators.toReversed().map(({ element }) => cutAfter(body, element));
  return [body, ...after.toReversed()].flatMap((text, index): CopiedPart[] => {
    const textHtml = textHtmlOf(text);
    const { part } = separators[index] ?? {};
    return [...(textHtml ? [{ kind: 'text', textHtml } as const] : []), ...(part ? [part] : [])];
  });
}

/** Removes the element and everything after it. Returns what came after it. */
function cutAfter(body: HTMLElement, element: Element): HTMLElement {
  const splitItems = [...body.querySelectorAll('li')].filter((item) => item.contains(element)).length;
  const range = body.ownerDocument.createRange();
  range.selectNodeContents(body);
  range.setStartAfter(element);
  const rest = body.ownerDocument.createElement('div');
  // This also splits the list around a photo.
  rest.append(range.extractContents());
  // Otherwise, the megabytes of the photo would be read as text.
  element.remove();
  // The rest of the photo's item must not get a second number.
  for (const item of [...rest.querySelectorAll('li')].slice(0, splitItems)) {
    item.parentElement?.before(...item.childNodes);
    item.remove();
  }
  return rest;
}

/** Returns an empty text if there are no words. */
function textHtmlOf(part: HTMLElement): string {
  for (const item of part.querySelectorAll('li')) if (!item.textContent.trim()) item.remove();
  for (const list of part.querySelectorAll('ol')) list.start = list.querySelector('li')?.value ?? 1;
  const textHtml = pastedRichText(part.innerHTML);
  return isBlankHtml(textHtml) ? '' : textHtml;
}
