import { expect, test, vi } from 'vitest';
import { openSources } from './sourceFiles.ts';

vi.mock('../../../board/files/pdfRenderer.ts', () => ({
  async openPdf(bytes: Uint8Array) {
    if (new TextDecoder().decode(bytes) === 'locked') throw new Error('password needed');
    const page = { getViewport: () => ({ width: 595, height: 842 }) };
    return { numPages: 1, getPage: async () => page };
  },
}));

test('opens the other files if one has a password, and throws only if none is left', async () => {
  const pdf = (text: string) => new File([text], `${text}.pdf`, { type: 'application/pdf' });
  const [plan, locked] = [pdf('plan'), pdf('locked')];
  const { pages, refused } = await openSources([locked, plan]);
  expect([pages.map(({ title }) => title), refused.map(({ name }) => name)]).toEqual([['plan'], ['locked.pdf']]);
  await expect(openSources([locked])).rejects.toThrow('password needed');
});
