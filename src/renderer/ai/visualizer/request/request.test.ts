/*
 * Checks the request in two parts: the region and output size computed from a selection, and the
 * text that describes the materials. The region tests use a small mask over a larger photo, so
 * that the numbers show the scaling between them. The text tests start from one shared context
 * without any values and set just the fields that matter.
 */
import { expect, it } from 'vitest';
import type { VisualizerSurface } from '../surfaces.ts';
import { buildClientRoi, buildMaskRegionPlan, buildOutputSizeRequest } from './maskRegion.ts';
import { buildSelectedMaterialPromptLines, inferMaterialClass, visualizerPrompt } from './materialPrompt.ts';

const MATERIAL = {
  categoryId: null,
  folderId: null,
  folderLabel: null,
  itemId: 'i',
  materialName: null,
  search: null,
  source: 'online',
} as const;

it('requests the region around the selection in the size of the result', () => {
  const [width, height] = [300, 200];
  // Selects the rows from 150 to 199, the bottom quarter of the mask.
  const alpha = Uint8Array.from({ length: width * height }, (_, at) => (at >= 150 * width ? 255 : 0));
  const photo = { width: 3000, height: 2000 };
  const plan = buildMaskRegionPlan({ width, height, alpha }, photo, { tier: 'balanced', size: '4K' });
  if (!plan) throw new Error('Nothing is selected.');
  // The photo is 3:2, so a long edge of 3840 gives a height of 3840 / 1.5 = 2560.
  expect(buildOutputSizeRequest(plan)).toMatchObject({
    size: '4K',
    width: 3840,
    height: 2560,
    sourceAspectRatio: 1.5,
    sourceLongEdge: 3000,
    targetLongEdge: 3840,
  });
  const roi = buildClientRoi(plan);
  // One mask pixel covers ten photo pixels, so the selection begins at 1500. The region begins 180
  // pixels higher, at 1320, and ends at the bottom edge: 1320 + 680 = 2000.
  expect(roi.sourceRect).toEqual({ x: 0, y: 1320, width: 3000, height: 680 });
  expect(roi.compositeMaskSize).toEqual({ width: roi.outputRect.width, height: roi.outputRect.height });
  expect(roi.outputRect.y + roi.outputRect.height).toBe(2560);
  expect(buildMaskRegionPlan({ width, height, alpha: new Uint8Array(alpha.length) }, photo)).toBeNull();
});

it.each([
  ['Stone tile', 'tile'],
  ['Stone', 'stone'],
  ['Marble tile', 'marble'],
  ['원목마루', 'wood'],
  ['Shiny things', null],
])('detects the material class of "%s" as %s', (folderLabel, expected) => {
  // The category is null here, so "Shiny things" has no fallback and gives null.
  expect(inferMaterialClass({ ...MATERIAL, folderLabel })).toBe(expected);
});

it('describes the material to the model, and omits it if there is none', () => {
  // The Korean label does two things: "타일" in it selects the class, and its translation becomes
  // the finish type.
  expect(buildSelectedMaterialPromptLines({ ...MATERIAL, folderLabel: '포세린 타일', materialName: 'Sand' })).toEqual([
    '',
    '[Selected Material]',
    '- Category: interior finish.',
    '- Finish type: porcelain tiles.',
    '- Library material: Sand.',
    '- Material behavior: hard tiles of one size with straight, even grout lines.',
  ]);
  expect(buildSelectedMaterialPromptLines(null)).toEqual([]);
});

it('keeps the names that the user sees, so that the history finds the result by them', () => {
  const online = { ...MATERIAL, folderLabel: '포세린 타일' };
  const surfaces = [{ type: 'floor' as const, material: { name: '베이지', online } as VisualizerSurface['material'] }];
  // The finish line has the English folder name, so this text can only come from the last line of
  // the prompt.
  expect(visualizerPrompt(surfaces)).toContain('베이지, 포세린 타일');
});
