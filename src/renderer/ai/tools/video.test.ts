import { describe, expect, it, vi } from 'vitest';
import { buildVideoRequest } from '../../../shared/ai/videoPolicy.ts';
import { ENGINE_TIERS } from '../../../shared/ai/videoPolicyData.ts';
import { collectBoardAssetIds } from '../../../shared/board/assets/boardAssetIdCollector.ts';
import { readVideoSettings, referenceVideoProblem, restoreVideo, submitVideo, videoPrompt } from './video.ts';
import { buildVideoButtonPrompt, NO_BUTTONS, toggleVideoButton, videoButtons } from './videoButtons.ts';
import { snapVideoDuration, videoResolutionOptions, videoTier } from './videoOptions.ts';

describe('toggleVideoButton', () => {
  const press = (ids: readonly string[], { hasEnd = true } = {}) =>
    ids.reduce((selection, id) => {
      const button = videoButtons('interior').find((each) => each.id === id) ?? null;
      return toggleVideoButton(selection, button, { hasEnd });
    }, NO_BUTTONS);

  it.each([
    [
      'keeps the last two scenes',
      press(['i-lamps', 'i-people', 'i-daylight']),
      { sceneIds: ['i-people', 'i-daylight'] },
    ],
    ['clears a camera that is pressed again', press(['i-orbit', 'i-orbit']), NO_BUTTONS],
    [
      'clears everything else for a transition',
      press(['i-orbit', 'i-lamps', 'i-dissolve']),
      { transitionId: 'i-dissolve' },
    ],
    ['clears the transition for a camera', press(['i-dissolve', 'i-orbit']), { cameraId: 'i-orbit' }],
    [
      'needs an end frame for a transition',
      press(['i-orbit', 'i-dissolve'], { hasEnd: false }),
      { cameraId: 'i-orbit' },
    ],
  ])('%s', (_name, selection, expected) => {
    expect(selection).toEqual({ ...NO_BUTTONS, ...expected });
  });
});

it('uses the static camera for scenes unless another one is selected', () => {
  const sceneIds = ['i-lamps'];
  expect(buildVideoButtonPrompt({ ...NO_BUTTONS, sceneIds }, 'interior')).toMatch(/^Locked-off static.*lamps/);
  expect(buildVideoButtonPrompt({ ...NO_BUTTONS, sceneIds, cameraId: 'i-orbit' }, 'interior')).toMatch(/^Slow orbit/);
  expect(buildVideoButtonPrompt(NO_BUTTONS, 'interior')).toBe('');
});

it.each([
  [['4s', '8s'], 10, '8s'],
  [['4s', '8s'], 2, '4s'],
  [['4s', '8s'], 'abc', '4s'],
  [[], 7, '7'],
])('chooses one of the durations %j for %s', (allowed, wanted, expected) => {
  expect(snapVideoDuration(allowed, wanted)).toBe(expected);
});

it('offers only resolutions that the other settings allow', () => {
  const [cheap, standard] = [videoTier('cheap'), videoTier('seedance-standard')];
  expect(videoResolutionOptions(cheap, { duration: '4' })).toEqual(['720p']);
  expect(videoResolutionOptions(cheap, { duration: '8' })).toEqual(['720p', '1080p']);
  expect(videoResolutionOptions(cheap, { duration: '8', aspect: '9:16' })).toEqual(['720p']);
  expect(videoResolutionOptions(standard, { duration: '8', isTeam: true })).toEqual(['480p', '720p']);
});

it('always sends valid requests, whatever was saved, and restores them from the history', async () => {
  const saved = {
    duration: '15',
    resolution: '1080p',
    aspect: '9:16',
    hasSound: true,
    wishes: 'rain',
    mode: 'references',
  };
  for (const { id: tier, modelId } of ENGINE_TIERS) {
    const settings = readVideoSettings({ ...saved, tier });
    let asked: Record<string, unknown> = {};
    await submitVideo({
      request: { jobId: 'job', expectedUserId: 'user' },
      settings,
      source: { nodeId: 'photo', assetId: 'a'.repeat(64) },
      assets: { loadAsset: async () => null },
      invoke: (async (_channel: string, request: object) => {
        asked = { ...request };
        return { success: true };
      }) as never,
    });
    const options = asked.options as Record<string, unknown>;
    expect(() => buildVideoRequest(modelId, options, 'start')).not.toThrow();
    const entry = {
      options: { ...options, modelId, directorBoard: asked.directorBoard, sourceMode: options.input_mode },
    };
    expect(restoreVideo(entry as never), tier).toEqual(settings);
    expect(videoPrompt(settings)).toContain('rain');
  }
});

it.each([
  ['cheap', 900, 1200, undefined, '9:16'],
  ['cheap', 1200, 900, undefined, '16:9'],
  ['cheap', 900, 1200, '16:9', '16:9'],
  ['performance', 900, 1200, undefined, 'auto'],
])(
  'makes the video of %s for a photo of %i × %i with the chosen ratio %s as %s',
  (tier, width, height, aspect, expected) => {
    const saved = { tier, duration: '8', resolution: '1080p', ...(aspect && { aspect }) };
    expect(readVideoSettings(saved, { startFrame: { width, height } }).aspect).toBe(expected);
  },
);

it('summarizes wishes of several lines in one line, as the history of a team requires', async () => {
  const invoke = vi.fn(async () => ({ success: true }));
  await submitVideo({
    request: { jobId: 'job', expectedUserId: 'user' },
    settings: { wishes: `Rain\r\n\tat night\u0007${' '.repeat(3)}${'x'.repeat(200)}` },
    source: { nodeId: 'photo', assetId: 'a'.repeat(64) },
    assets: { loadAsset: async () => null },
    invoke: invoke as never,
  });
  const promptSummary = `Rain at night ${'x'.repeat(166)}`;
  expect(invoke).toHaveBeenCalledWith('video:submit', expect.objectContaining({ promptSummary }));
});

it('keeps the reference pictures with the board that contains the settings', () => {
  for (const field of ['referenceAssetIds', 'references']) {
    const settings = readVideoSettings({ tier: 'balanced', mode: 'references', [field]: ['chair', 'lamp'] });
    const nodes = [{ id: 'node', data: { generation: { settings } } }];
    expect(collectBoardAssetIds({ nodes })).toEqual(['chair', 'lamp']);
  }
});

it.each([
  ['seedance-2.5', 12, 20_500_000, null],
  ['gemini-omni-1.1', 12, 1, 'length'],
  ['gemini-omni-1.1', 9, 20_500_000, 'size'],
])('checks the reference video again for %s: %i seconds, %i bytes', (modelId, seconds, sizeBytes, problem) => {
  const tier = ENGINE_TIERS.find((one) => one.modelId === modelId)?.id ?? '';
  const referenceVideo = { assetId: 'clip', seconds, sizeBytes };
  expect(referenceVideoProblem(readVideoSettings({ tier, mode: 'references', referenceVideo }))).toBe(problem);
});

it('restores the options of a video that a colleague has made', () => {
  const options = { duration: '8', resolution: '1080p', aspect_ratio: '16:9', prompt: 'rain' };
  const entry = { engineId: 'vertex-veo-3.1', options: { prompt: 'rain', endAssetId: 'end', options } };
  const restored = { tier: 'cheap', duration: '8', resolution: '1080p', wishes: 'rain', endAssetId: 'end' };
  expect(restoreVideo(entry as never)).toMatchObject(restored);
});

it.each([
  ['video_engine_unavailable', true],
  ['bridge_closed', false],
])('knows after the error "%s" whether the job does not exist on the server: %s', async (message, notAccepted) => {
  const request = { jobId: 'j', tempTaskId: 't', boardId: 'b', expectedUserId: 'u', teamScope: undefined };
  const source = { nodeId: 'n', assetId: 'a' };
  const invoke = () => Promise.reject(new Error(message));
  const assets = { loadAsset: async () => null };
  expect(await submitVideo({ request, settings: {}, source, assets, invoke })).toMatchObject({ notAccepted });
});
