import { expect, test } from 'vitest';
import type { ImageDocument } from '../../../shared/imageEditor/imageDocument.ts';
import type { AnalysisItem } from '../../ai/regions/analysis/analysisItems.ts';
import { cropDocument } from '../editor/layerEdits.ts';
import { itemInDocument, normalizedBoxToPixels } from './pictureAnalysis.ts';

test.each([
  ['the whole picture', [0, 0, 1000, 1000], { x: 0, y: 0, width: 640, height: 480 }],
  ['a box without a width', [100, 500, 200, 500], { x: 320, y: 48, width: 1, height: 48 }],
  [
    'a box beyond the picture, with its corners swapped',
    [1200, 750, 500, -3],
    { x: 0, y: 240, width: 480, height: 240 },
  ],
] as const)('places %s', (_, box, expected) => {
  expect(normalizedBoxToPixels(box, { width: 640, height: 480 })).toEqual(expected);
});

test('finds an item again after the document was cropped', () => {
  const analyzed = { width: 400, height: 200, layers: [] } as Partial<ImageDocument> as ImageDocument;
  const rightHalf = cropDocument(analyzed, { x: 200, y: 0, width: 200, height: 200 });
  const sofa = {
    x: 750,
    y: 500,
    box_2d: [400, 600, 600, 900],
    samBox_2d: null,
  } as Partial<AnalysisItem> as AnalysisItem;
  expect(itemInDocument(sofa, analyzed, rightHalf)).toEqual({ ...sofa, x: 500, box_2d: [400, 200, 600, 800] });
  expect(itemInDocument({ ...sofa, x: 100 }, analyzed, rightHalf)).toBeNull();
});
