/*
 * Runs importAsNewSlides against mocked drawing calls that keep nothing but a list of pages, to
 * check what happens at the limit and just above it.
 */
import { expect, test, vi } from 'vitest';
import { codedError } from '../../../../shared/errors/codedError.ts';
import { MAX_SLIDES } from '../../../../shared/limits.ts';
import { callDrawings } from '../session/drawingCalls.ts';
import { importAsNewSlides } from './runImport.ts';

vi.mock('../session/drawingCalls.ts');

test('fills new slides up to their limit, and reads no page of a longer file', async () => {
  let pages = [{ id: 'empty' }];
  vi.mocked(callDrawings).mockImplementation(async (_channel, request) => {
    const { operation, pageId } = request as { operation?: string; pageId?: string };
    if (operation === 'import-pdf-page') {
      // The new slides begin with an empty page. If it were still there at the last of MAX_SLIDES
      // imports, the list would already be full and this would throw.
      if (pages.length === MAX_SLIDES) throw codedError('drawing_document_page_limit_exceeded');
      pages = [...pages, { id: crypto.randomUUID() }];
    }
    if (operation === 'delete-page') pages = pages.filter(({ id }) => id !== pageId);
    // The newest page is reported as the active one. The import passes that id along when it
    // deletes the empty page.
    return { document: { id: 'drawing', revision: 1, activePageId: pages.at(-1)?.id, pages } } as never;
  });
  const read = vi.fn(async () => ({ bytes: new Uint8Array(), textLayer: null }));
  const page = { key: '', title: '', width: 595, height: 842, thumbnail: async () => '', read };
  const importPages = (count: number) => {
    const { signal } = new AbortController();
    return importAsNewSlides('board', 'Plans', { pages: Array(count).fill(page), signal, onProgress() {} });
  };
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  await expect(importPages(MAX_SLIDES + 1)).rejects.toThrow('drawing_document_page_limit_exceeded');
  expect(read).not.toHaveBeenCalled();
  await importPages(MAX_SLIDES);
  // The empty page is gone, and each imported page has found room.
  expect(pages).toHaveLength(MAX_SLIDES);
});
