import { expect, test } from 'vitest';
import { pageLayoutOf } from './exportPage.ts';

test.each([
  [false, { offsetXPx: 0, captureWidthPx: 2_000, captureHeightPx: 1_000 }],
  [true, { offsetXPx: 50, captureWidthPx: 1_900, captureHeightPx: 950 }],
])('keeps the page size and the proportions of its content (footer: %s)', (hasFooter, content) => {
  const page = { pageWidthPx: 2_000, pageHeightPx: 1_000, offsetYPx: 0 };
  expect(pageLayoutOf({ width: 2_000, height: 1_000 }, hasFooter)).toEqual({ ...page, ...content });
});
