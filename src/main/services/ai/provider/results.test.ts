import { expect, test, vi } from 'vitest';
import type { LocalDatabase } from '../../../db/index.ts';
import { applyFailureProviderState, buildConceptToImageRecipe, type ProviderState } from './resultRecipes.ts';
import {
  buildRenderSuccessArtifacts,
  persistRenderFailureHistory,
  persistRenderSuccess,
  type RenderContext,
} from './resultRecords.ts';
import {
  buildSamBatchPrompt,
  buildSamPointPrompts,
  matchSamMasksToBoxes,
  mergeSamMasksByElementId,
} from './segmentationMasks.ts';

/**
 * Builds a context whose database only records its calls in `steps`. Fields in `changes` replace
 * the defaults.
 */
function contextWith(steps: string[], changes: Partial<RenderContext> = {}): RenderContext {
  const db: Pick<LocalDatabase, 'run' | 'transaction' | 'save'> = {
    // Both job updates have the job id as their last value, so an update appears as 'run job'.
    run: (_sql, values) => void steps.push(`run ${values?.at(-1)}`),
    transaction: (work) => work(),
    save: async () => void steps.push('save'),
  };
  return {
    db,
    now: '2026-01-02T03:04:05.000Z',
    jobId: 'job',
    userId: 'user',
    publicEngineName: 'Interior Preset',
    imageEditFeature: 'img2style',
    sourceAssetId: 'source',
    requestPolicy: { stylePreset: { id: 'oak', promptText: ' Oak ' }, resultLabel: 'Oak' },
    img2imgEdit: {},
    state: { actualModel: 'model', providerRequestId: 'request' },
    // Returns the facts unchanged.
    buildUsageOptions: (facts) => facts,
    buildProviderOutputMetadata: (extra = {}) => extra,
    ...changes,
  };
}

test('writes the history of a finished request before its job counts as done', async () => {
  const steps: string[] = [];
  const context = contextWith(steps);
  const output = { assetId: 'result', resultMime: 'image/png' };
  const made = buildRenderSuccessArtifacts({ context, historyId: 'hist', output, finalPath: '/a.png' });
  // The context has no `historyType` and no `sourceNodeId`, so this shows both fallbacks. The
  // event below keeps null for the same node.
  expect(made.historyEntry).toMatchObject({ type: 'IMG2IMG', sourceNodeId: 'job', resultAssetId: 'result' });
  expect(made.completedEventPayload).toMatchObject({
    label: 'Oak',
    sourceNodeId: null,
    img2styleRecipe: { stylePresetId: 'oak', promptText: ' Oak ' },
    requestPolicy: { actualModel: 'model', fallbackPolicy: { requestId: 'request' } },
  });
  expect(made.completedEventPayload).not.toHaveProperty('conceptToImageRecipe');
  const parts = {
    insertHistoryEntry: async () => void steps.push('history'),
    syncLocalJobToSupabase: async () => void steps.push('mirror'),
  };
  await persistRenderSuccess({ context, ...made }, parts);
  expect(steps).toEqual(['history', 'run job', 'save', 'mirror']);
});

// The rejected insert skips the update, so 'run job' is missing from the steps, while saving and
// syncing still happen.
test('leaves the job of a failed request unchanged when its history cannot be written', async () => {
  const steps: string[] = [];
  const logRenderWarning = vi.fn();
  const failure = { context: contextWith(steps), failureHistoryId: 'hist', failureMessage: 'No', logRenderWarning };
  await persistRenderFailureHistory(failure, {
    insertHistoryEntry: () => Promise.reject(new Error('offline')),
    syncLocalJobToSupabase: async () => void steps.push('mirror'),
  });
  expect(steps).toEqual(['save', 'mirror']);
  expect(logRenderWarning).toHaveBeenCalledOnce();
});

test('stores no image data in recipes, and keeps the first request id', () => {
  // `dataUrl` must disappear and the old source id must give way to the new one, but an unknown
  // field such as `note` is kept.
  const conceptToImageRecipe = { dataUrl: 'data:', sourceAssetId: 'old', note: 'kept' };
  const request = { imageEditFeature: 'concept2img', img2imgEdit: { conceptToImageRecipe }, historyId: 'hist' };
  expect(buildConceptToImageRecipe({ ...request, sourceAssetId: 'new' })).toEqual({
    feature: 'conceptToImage',
    historyId: 'hist',
    sourceAssetId: 'new',
    note: 'kept',
  });
  // The state is changed in place: the second request id is ignored, but the newer model replaces
  // the old one.
  const state: ProviderState = { providerRequestId: 'first', actualModel: 'a' };
  applyFailureProviderState(state, { requestId: 'second', actualModel: 'b' });
  expect(state).toMatchObject({ providerRequestId: 'first', actualModel: 'b' });
});

test('assigns a mask to the box that it fits, and ignores a mask of something else', () => {
  // The order is ymin, xmin, ymax, xmax, so the sofa fills the lower left quarter of the image.
  const boxElements = [
    { id: 'sofa', box_2d: [500, 0, 1000, 500] },
    { id: 'lamp', box_2d: [0, 600, 400, 900] },
  ];
  // The second mask has no address and is skipped, although its box fits the sofa exactly. The
  // third touches neither box with any area. The last fits the sofa only if its numbers are read
  // as two corners; the first fits the lamp as center and size, 0.6 to 0.9 across and 0 to 0.4
  // down.
  const masks = [{ url: 'lamp.png' }, {}, { url: 'elsewhere.png' }, { url: 'sofa.png' }];
  const metadata = [
    { box: [0.75, 0.2, 0.3, 0.4] },
    { box: [0.25, 0.75, 0.5, 0.5] },
    { box: [0.5, 0.45, 0.1, 0.1] },
    { box: [0, 0.5, 0.5, 1] },
  ];
  const maskForBox = matchSamMasksToBoxes({ masks, metadata, boxElements, width: 1024, height: 768 });
  expect(maskForBox).toEqual(['sofa.png', 'lamp.png']);
  const elements = [{ id: 'rug' }, ...boxElements];
  // Only an element that was sent and got no mask counts as an error: the lamp does, but the rug
  // was never sent.
  const merged = mergeSamMasksByElementId({ elements, boxElements, maskForBox: ['sofa.png', null] });
  expect(merged.map(({ maskUrl, error }) => [maskUrl, error])).toEqual([
    [null, false],
    ['sofa.png', false],
    [null, true],
  ]);
});

// 'wall' and 'walls' give one prompt. Several prompts are joined only if all of them are surfaces,
// so adding a sofa gives 'object'.
test.each([
  [['wall', 'floor', 'walls'], 'wall, floor'],
  [['wall', 'sofa'], 'object'],
  [['white sofa'], 'sofa'],
  [[], ''],
])('turns %j into the prompt "%s"', (labels, prompt) => {
  expect(buildSamBatchPrompt(labels.map((label) => ({ label })))).toBe(prompt);
});

test('converts a pin to a point in the image, and skips an element without a position', () => {
  // `object_id` is the index in the full list, so the skipped element leaves a gap at 0. The pin
  // gives 500 / 1000 × 1024 = 512 and 250 / 1000 × 768 = 192. The box has its center at 250, 500,
  // which gives 256, 384.
  const elements = [{}, { pin_position: { x: 500, y: 250 } }, { box_2d: [0, 0, 1000, 500] }];
  expect(buildSamPointPrompts(elements, 1024, 768)).toEqual([
    { x: 512, y: 192, label: 1, object_id: 1 },
    { x: 256, y: 384, label: 1, object_id: 2 },
  ]);
});
