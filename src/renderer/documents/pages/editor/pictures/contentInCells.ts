/**
 * Cells of a table only contain text and the images within it. The editor leaves out everything else that is pasted into
 * them, or that is in the cells of a pasted table.
 */
import { createExtension } from '@blocknote/core';
import { Plugin } from 'prosemirror-state';
import { isInTable } from 'prosemirror-tables';
import type { EditorView } from 'prosemirror-view';
import {
  PAGE_ASSET_URL_SCHEME,
  PAGE_INLINE_IMAGE_TYPE,
  parsePageAssetUrl,
} from '../../../../../shared/pages/pageBlocks.ts';
import type { PageEditorCore } from '../pageSchema.tsx';

/** In pixels, about the height of two lines. */
export const INLINE_WIDTH = 48;
const MAX_CELL_WIDTH = 240;
/** The padding on both sides of a cell. */
const CELL_PADDING = 20;

const BLOCK = '[data-content-type]';
/** Nothing is lost if a cell has an image without its row, or a line without a divider. */
const DISPENSABLE_BLOCKS = ['image', 'imageRow', 'divider', 'pageBreak'];

export const imagesInCells = createExtension(() => ({
  key: 'imagesInCells',
  prosemirrorPlugins: [
    new Plugin({
      props: {
        transformPastedHTML(html, view) {
          const { state } = view;
          return withImagesInCells(html, isInTable(state) ? imageWidthInCell(view, state.selection.from) : null);
        },
      },
    }),
  ],
}));

/** Returns the width at which images fit into the cell at this position. */
export function imageWidthInCell(view: EditorView, at: number): number {
  const { node } = view.domAtPos(at);
  const cell = (node instanceof Element ? node : node.parentElement)?.closest('td, th');
  return Math.max(INLINE_WIDTH, Math.min(MAX_CELL_WIDTH, (cell?.clientWidth ?? 0) - CELL_PADDING));
}

/**
 * Places stored images within the text of their cells, and icons within their line. `cellWidth` is not null if all of the
 * content goes into one cell.
 */
export function withImagesInCells(html: string, cellWidth: number | null = null): string {
  // Parsing a large table takes a while.
  if (!html.includes(PAGE_ASSET_URL_SCHEME)) return html;
  const maxWidth = cellWidth ?? MAX_CELL_WIDTH;
  const { body } = new DOMParser().parseFromString(html, 'text/html');
  const images = [...body.querySelectorAll<HTMLElement>(`${BLOCK}[data-url], img`)].filter(
    (image) =>
      (cellWidth !== null || image.closest('td, th') || isIcon(image)) &&
      !image.closest(`[data-inline-content-type=${PAGE_INLINE_IMAGE_TYPE}]`) &&
      parsePageAssetUrl(urlOf(image)),
  );
  for (const image of images) {
    const inline = body.ownerDocument.createElement('span');
    const width = Number(image.dataset.previewWidth ?? image.getAttribute('width')) || maxWidth;
    Object.assign(inline.dataset, {
      inlineContentType: PAGE_INLINE_IMAGE_TYPE,
      url: urlOf(image),
      name: image.dataset.name ?? image.getAttribute('alt') ?? '',
      previewWidth: Math.min(width, maxWidth),
    });
    if (!image.matches(BLOCK)) {
      image.replaceWith(inline);
      continue;
    }
    const line = body.ownerDocument.createElement('div');
    line.className = 'bn-inline-content';
    line.append(inline);
    if (image.dataset.caption) line.append(body.ownerDocument.createElement('br'), image.dataset.caption);
    image.dataset.contentType = 'paragraph';
    image.replaceChildren(line);
  }
  return images.length > 0 ? body.innerHTML : html;
}

/** Returns whether the content has blocks that a cell would lose, such as an estimate, or a table below a text. */
export function hasBlocksForPage(editor: PageEditorCore, html: string): boolean {
  if (!html) return false;
  const blocks: { type: string; hasText: boolean }[] = [];
  const add = (placed: ReturnType<PageEditorCore['tryParseHTMLToBlocks']>) => {
    for (const { type, content, children } of placed) {
      blocks.push({ type, hasText: Array.isArray(content) });
      add(children);
    }
  };
  add(editor.tryParseHTMLToBlocks(html));
  const isTable = blocks.length === 1 && blocks[0]?.type === 'table';
  return !isTable && blocks.some(({ type, hasText }) => !hasText && !DISPENSABLE_BLOCKS.includes(type));
}

/** Websites and mails have small images within a sentence, for example instead of an emoji. */
function isIcon(image: HTMLElement): boolean {
  const width = Number(image.getAttribute('width'));
  return width > 0 && width <= INLINE_WIDTH && !image.closest(BLOCK);
}

const urlOf = (image: HTMLElement) => image.dataset.url ?? image.getAttribute('src') ?? '';
