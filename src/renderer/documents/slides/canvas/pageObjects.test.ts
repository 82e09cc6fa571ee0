import { expect, test } from 'vitest';
import type { PublicDrawingDocument } from '../../../../shared/drawing/drawingDocument.ts';
import { createPageObjects } from './pageObjects.ts';

test('leaves out the review marks of the page and of the master page', async () => {
  const overlayJson = (name: string) => ({
    objects: [
      { type: 'Rect', id: name },
      { type: 'Rect', id: `${name} mark`, sornTool: 'review-cloud' },
    ],
  });
  const document = {
    title: 'Loft',
    pages: [{ id: 'a', title: 'Page 1' }],
    page: { id: 'a', chromeOverrides: {}, overlayJson: overlayJson('wall'), canvasBackground: { preset: 'none' } },
    masterPage: { overlayJson: overlayJson('frame') },
    pageSetup: { width: 100, height: 50 },
  } as unknown as PublicDrawingDocument;
  const shown = await createPageObjects(
    document,
    async () => null,
    ({ sornTool }) => sornTool !== 'review-cloud',
  );
  expect(shown.slice(1).map(({ id }) => id)).toEqual(['wall', 'frame']);
});
