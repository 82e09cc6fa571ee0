// @vitest-environment node
import { expect, test, vi } from 'vitest';
import type { BoardAssets } from '../../board/assets/boardAssets.ts';
import type { InvokeMain } from '../../bridge/index.ts';
import { AI_TOOLS } from '../allTools.ts';
import { submitRun, withdrawUnsentRun } from '../run/submitRun.ts';
import { buildReferencePromptText } from './create.ts';
import { magicEraseWorkingSize } from './erase.ts';
import { aiToolOf, registerAiTools } from './registry.ts';

registerAiTools(AI_TOOLS);

const ids = { jobId: 'job', tempTaskId: 'task' };
const request = { ...ids, boardId: 'b', expectedUserId: 'u' };
const source = { nodeId: 'node', assetId: 'photo' };
const assets = { loadAsset: async () => 'data:image/jpeg;base64,AAAA' } as unknown as BoardAssets;
const lamp = { assetId: 'lamp', label: 'Lamp', refPrompt: ' brass base ' };

test.each<[string, string, object, object]>([
  [
    'create',
    'text-to-image:submit',
    { prompt: ' a red chair ', model: 'nano-banana-2', aspectRatio: '3:2', references: [lamp] },
    {
      prompt: 'a red chair',
      aspectRatio: '3:2',
      providerPrompt: 'a red chair\n\n[References]\n- Lamp: brass base',
      normalizedRefImages: [{ data: 'AAAA', refAssetId: 'lamp', role: 'reference' }],
    },
  ],
  [
    'create',
    'text-to-image:submit',
    { prompt: 'a red chair', model: 'gpt-image-2.5-flare', aspectRatio: '16:9', references: [lamp] },
    { imageSize: { width: 1536, height: 864 } },
  ],
  [
    'stylise',
    'render:submit',
    { presetId: 'pencil-sketch', domain: 'architecture', wishes: 'softer lines' },
    { sourceBase64: 'AAAA', requestPolicy: { feature: 'img2style', domain: 'architecture' } },
  ],
  [
    'upscale',
    'upscale:submit',
    { optionId: '4k', width: 1800, height: 1200 },
    { optionId: '4k', modelId: 'seedvr', sourceDataUrl: 'data:image/jpeg;base64,AAAA' },
  ],
  ['cutOut', 'bg-remove:submit', {}, { sourceAssetId: 'photo', sourceNodeId: 'node' }],
  [
    'erase',
    'magic-erase:submit',
    { maskAssetId: 'mask', preparedSourceAssetId: 'small', width: 1440, height: 810 },
    { preparedSourceAssetId: 'small', maskDimensions: { width: 1440, height: 810 }, outputWasDownscaled: true },
  ],
])('sends %s through %s with the settings from the board', async (tool, channel, settings, asked) => {
  const invoke = vi.fn(async () => ({ success: true }));
  const given = { request, settings: settings as never, source, assets, invoke: invoke as unknown as InvokeMain };
  await aiToolOf(tool)?.submit?.(given);
  expect(invoke).toHaveBeenCalledExactlyOnceWith(channel, expect.objectContaining(request));
  expect(invoke.mock.calls).toMatchObject([[channel, asked]]);
});

test.each([
  ['detail-edit:prepare-provider-input', true],
  ['render:submit', false],
])('knows after a failure of %s whether the server can have the job', async (failing, notAccepted) => {
  const invoke = async (channel: string) => (channel === failing ? Promise.reject(new Error('failed')) : {});
  vi.stubGlobal('tarvexbrdBridge', { invoke });
  const generation = { tool: 'detailEdit', settings: {}, source };
  const answer = await submitRun({ ...ids, generation, assets, boardId: null, isRetry: false });
  vi.unstubAllGlobals();
  expect(answer).toMatchObject({ success: false, notAccepted });
});

test('never sends a request that was undone while its pictures were prepared', async () => {
  const invoke = vi.fn(async (_channel: string) => {
    withdrawUnsentRun('job');
    return {};
  });
  vi.stubGlobal('tarvexbrdBridge', { invoke });
  const generation = { tool: 'detailEdit', settings: {}, source };
  const answer = await submitRun({ ...ids, generation, assets, boardId: null, isRetry: false });
  vi.unstubAllGlobals();
  expect(answer).toMatchObject({ success: false, notAccepted: true });
  expect(invoke.mock.calls.map(([channel]) => channel)).toEqual(['detail-edit:prepare-provider-input']);
});

test.each([
  ['  ', [lamp], null],
  ['a chair', [{ label: 'Lamp', refPrompt: ' ' }], null],
  [
    'a chair',
    [{ refPrompt: 'round' }, lamp, lamp],
    'a chair\n\n[References]\n- Reference 1: round\n- Lamp: brass base',
  ],
])('writes the prompt for %j with references', (prompt, referenceImages, text) => {
  expect(buildReferencePromptText({ prompt, referenceImages })).toBe(text);
});

test('restores the reference pictures of a created picture', () => {
  const referenceImages = [{ ...lamp, role: 'reference', order: 0 }];
  const options = { textToImage: { prompt: 'a red chair' }, requestPolicy: { referenceImages } };
  expect(aiToolOf('create')?.restore?.({ options } as never)).toMatchObject({
    prompt: 'a red chair',
    references: [lamp],
  });
});

test.each([
  ['create', { imageSize: { width: 1536, height: 864 }, size: '1K' }, { aspectRatio: '16:9', size: '1K' }],
  ['model', { options: { texture: 'none', autoSize: true, faceLimit: 0 } }, { hasTexture: false, autoScale: true }],
  ['model', { options: { texture: 'standard' } }, { hasTexture: true }],
])('restores the settings of %s from the history of a team: %j', (tool, options, settings) => {
  expect(aiToolOf(tool)?.restore?.({ options } as never)).toMatchObject(settings);
});

test.each([
  [{ optionId: '4k', request: { optionId: '2k' } }, '4k'],
  [{ request: { upscaler: { optionId: '2k' } } }, '2k'],
  [{ requestSummary: { optionId: '4k' } }, '4k'],
  [{}, null],
])('restores the size of an enlarged picture from %j', (options, optionId) => {
  expect(aiToolOf('upscale')?.restore?.({ options } as never)).toEqual({ optionId });
});

test.each([
  { img2imgEdit: { stylePreset: { id: 'oak', promptText: 'Oak' } } },
  { requestPolicy: { stylePresetId: 'oak', stylePresetPromptText: 'Oak' } },
])('restores the style of a picture from %j', (options) => {
  expect(aiToolOf('stylise')?.restore?.({ options } as never)).toMatchObject({
    style: { id: 'oak', promptText: 'Oak' },
  });
});

test.each([
  [
    { width: 2880, height: 1620 },
    { width: 1440, height: 810, scale: 0.5, wasDownscaled: true },
  ],
  [
    { width: 1000, height: 800 },
    { width: 1000, height: 800, scale: 1, wasDownscaled: false },
  ],
  [{ width: 0, height: 800 }, null],
])('scales %o to the working size of the eraser’s provider', (size, working) => {
  expect(magicEraseWorkingSize(size)).toEqual(working);
});
