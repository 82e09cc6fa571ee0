// @vitest-environment jsdom
import { ISheetClipboardService } from '@univerjs/preset-sheets-core';
import { Injector } from '@univerjs/presets';
import { expect, test, vi } from 'vitest';
import { reportPastedImages } from './pastedImages.ts';

const image = new File([], 'oak.png', { type: 'image/png' });

test.each([
  ['an image', '', [image], 1],
  ['a text with a photo of a page', '<p>Oak</p><span data-asset-id="oak">oak.png</span>', [], 1],
  ['products of a website', '<td>Oak</td><img src="https://shop.example/oak.jpg">', [], 1],
  ['cells with their image', '<table><tr><td>Oak</td></tr></table>', [image], 0],
  ['a text', '', [], 0],
])('tells the user that images are left out: %s', async (_case, html, files, count) => {
  const clipboard = { legacyPaste: vi.fn() };
  const onImages = vi.fn();
  reportPastedImages(new Injector([[ISheetClipboardService, { useValue: clipboard as never }]]), onImages);
  clipboard.legacyPaste(html, 'Oak', files);
  expect(onImages).toHaveBeenCalledTimes(count);
});
