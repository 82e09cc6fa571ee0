import { expect, test, vi } from 'vitest';
import { pageStyles } from './pageStyles.ts';

test('includes style sheets that were loaded after the first export', async () => {
  const sheetOf = (textContent: string) => ({ href: null, ownerNode: { textContent }, cssRules: [] });
  const styleSheets = [sheetOf('.board {}')];
  vi.stubGlobal('document', { styleSheets });
  expect(await pageStyles()).toContain('.board {}');

  styleSheets.push(sheetOf('.page {}'));
  expect(await pageStyles()).toMatch(/\.board \{\}\s*\.page \{\}/);
  vi.unstubAllGlobals();
});
