/*
 * Checks that the flat display entry comes out the same whichever way its source stores the
 * values: as options, as columns of a server row, or in connected nodes. The last test covers
 * which prompt is shown for each kind of generation, including a case where none may be shown.
 */
import { expect, it } from 'vitest';
import { buildHistoryDisplayEntry } from './historyDisplayEntry.ts';

it('creates the same result from a complete entry and from a server row', () => {
  const shared = { id: 'hist_1', type: 'THREED', status: 'success' };
  const entry = {
    ...shared,
    nodeId: 'node',
    options: { taskId: 't', glbUrl: 'https://x/a.glb', format: 'glb', quadMesh: false, thumbnailAssetId: 'thumb' },
  };
  // The row has no options, and its flag is a text. "false" has to become the boolean, not be
  // dropped or count as true.
  const row = {
    ...shared,
    node_id: 'node',
    threed_task_id: 't',
    threed_glb_url: 'https://x/a.glb',
    threed_format: 'glb',
    threed_quad_mesh: 'false',
    threed_thumbnail_asset_id: 'thumb',
  };
  const display = buildHistoryDisplayEntry(entry);
  expect(display).toEqual(buildHistoryDisplayEntry(row));
  expect(display).toMatchObject({
    nodeId: 'node',
    previewAssetId: 'thumb',
    taskId: 't',
    modelFormat: 'glb',
    options: { format: 'glb', quadMesh: false },
  });
  // The missing model format is filled in from the format only at the top level, not in the
  // options.
  expect(display.options).not.toHaveProperty('modelFormat');
});

it('finds the end frame and model of older entries in their connected nodes', () => {
  const connectedNodes = [
    { role: 'End_Frame', assetId: 'end' },
    { glbUrl: 'https://x/b.glb', taskId: 'old' },
  ];
  // One end frame id fills three places of the result.
  expect(buildHistoryDisplayEntry({ type: 'VIDEO', connectedNodes })).toMatchObject({
    endAssetId: 'end',
    taskId: 'old',
    options: { endAssetId: 'end', sourceContract: { endAssetId: 'end' } },
  });
});

it.each<[string, object, string | undefined]>([
  ['that was typed for a video', { type: 'VIDEO', options: { userPrompt: 'slow pan' } }, 'slow pan'],
  ['that was summarized for a video', { type: 'VIDEO', video_prompt_summary: 'pan' }, 'pan'],
  [
    'of an image edit',
    { type: 'IMG2IMG', historyFeature: 'imgEdit', options: { img2imgEdit: { basePrompt: 'oak' } } },
    'oak',
  ],
  ['of a text-to-image result', { type: 'CREATION', userPrompt: ' ', options: { prompt: 'loft' } }, 'loft'],
  ['of a detail edit only if the user typed it', { type: 'IMG2IMG', prompt: 'secret' }, undefined],
])('uses the prompt %s', (_case, entry, prompt) => {
  // An undefined expectation means that the prompt must stay hidden, although the entry contains
  // one.
  expect(buildHistoryDisplayEntry(entry).userPrompt).toBe(prompt);
});
