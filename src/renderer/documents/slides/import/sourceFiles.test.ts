/*
 * Checks how openSources treats unreadable files and how presetFor chooses a size. The PDF
 * renderer is mocked, and the text in a file decides how it behaves.
 */
import { expect, test, vi } from 'vitest';
import { openSources, presetFor } from './sourceFiles.ts';

/**
 * Vitest moves `vi.mock` to the top of the file, so the function must be created in `vi.hoisted`
 * to exist by then.
 */
const destroy = vi.hoisted(() => vi.fn());

vi.mock('../../../board/files/pdfRenderer.ts', () => ({
  async openPdf(bytes: Uint8Array) {
    const text = new TextDecoder().decode(bytes);
    if (text === 'locked') throw new Error('password needed');
    const getPage = async () => {
      // Unlike 'locked', this fails after the document was opened, so there is something to close.
      if (text === 'damaged') throw new Error('unreadable page');
      return { getViewport: () => ({ width: 595, height: 842 }) };
    };
    return { numPages: 1, getPage, loadingTask: { destroy } };
  },
}));

const pdf = (text: string) => new File([text], `${text}.pdf`, { type: 'application/pdf' });

test('names the files that have a password or an unsupported format, and throws only if no other is left', async () => {
  const [plan, locked] = [pdf('plan'), pdf('locked')];
  const photo = new File(['photo'], 'photo.heic', { type: 'image/heic' });
  const { pages, refused } = await openSources([locked, photo, plan]);
  expect(pages.map(({ title }) => title)).toEqual(['plan']);
  expect(refused.map(({ name }) => name)).toEqual(['locked.pdf', 'photo.heic']);
  await expect(openSources([locked])).rejects.toThrow('password needed');
});

test('closes a document whose pages are damaged', async () => {
  await expect(openSources([pdf('damaged')])).rejects.toThrow('unreadable page');
  expect(destroy).toHaveBeenCalledOnce();
});

test('chooses the page size of most pages, and not that of the cover', () => {
  const [cover, plan] = [
    { width: 595, height: 842 },
    { width: 1191, height: 842 },
  ];
  // Both sizes occur once, so the later one wins.
  expect(presetFor([cover, plan])).toBe('a3-landscape');
  // Here the size of the cover leads by three to two, although it also comes first.
  expect(presetFor([cover, plan, plan, cover, cover])).toBe('a4-portrait');
});
