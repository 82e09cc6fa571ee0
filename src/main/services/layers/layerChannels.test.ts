/*
 * Checks the two channel handlers and the layer store client with fakes in place of the asset
 * services, the engine and the server. A request runs through the real request checks, asset
 * reading and error answers, and only the outer calls are replaced. The fakes read and fill
 * variables that are shared by the tests, so these are reset before each test. An asset that the
 * fakes return contains its own id as bytes, which is enough because nothing here decodes an
 * image.
 */
import { beforeEach, expect, test, vi } from 'vitest';
import { codedError } from '../../../shared/errors/codedError.ts';
import type { SaveAssetOptions } from '../file/assets/save/assetSave.ts';
import type { LayerAssetPorts } from './layerAssets.ts';
import { createLayerChannels, type LayerChannelParts } from './layerChannels.ts';
import { createLayerStackServerClient } from './layerStackServerClient.ts';

/**
 * Ids of 64 letters pass the request checks, whereas the short id 'photo' is refused below.
 */
const [PHOTO, RESULT, MASK, SAVED] = ['a', 'b', 'c', 'd'].map((letter) => letter.repeat(64)) as [
  ...[string, string, string, string],
];
const scope = { userId: 'mina', generation: 1 };
const frame = { width: 800, height: 600 };
/**
 * A scale of 1 and a shift of 0 leave a layer where it is.
 */
const size = { ...frame, align: { sx: 1, sy: 1, tx: 0, ty: 0 } };
const layer = { sizeRule: 'same', resultAssetId: RESULT, maskAssetId: MASK, align: size.align };

/**
 * Ids that can't be read. Tests set this before they send a request.
 */
let missing: string[];
let saves: object[];
/**
 * While this is true, saves fail unless they upload in the background.
 */
let isOffline: boolean;
let composed: Parameters<NonNullable<LayerChannelParts['engine']>['composeLayers']>[0][];

const ports = {
  captureAccount(userId: string) {
    // The handlers pass this code on unchanged, although it doesn't start with 'layer_'.
    if (userId !== 'mina') throw codedError('asset_write_account_changed');
    return scope;
  },
  async resolveAssetForRead({ assetId }: { assetId: string }) {
    // The content must not be empty, because an empty buffer counts as an unavailable asset.
    const isThere = !missing.includes(assetId);
    return isThere ? { ok: true, buffer: Buffer.from(assetId), ext: 'png' } : { ok: false };
  },
  async saveAsset(options: SaveAssetOptions) {
    saves.push(options);
    // The first attempt to save fails without a connection, and the second one, with a background
    // upload, succeeds. This error has no code of its own, so it isn't taken for a changed
    // account.
    if (isOffline && options.remoteUpload !== 'background') throw new Error('fetch failed');
    // Only team saves get an object id. Without it, a save for a team is refused as failed.
    const isTeam = options.draftReferenceMarker?.ownerScope === 'organization';
    return {
      assetId: SAVED,
      mimeType: options.mimeType,
      ...(isTeam && { assetObjectId: 'object' }),
      ...(options.remoteUpload && { remotePending: true }),
    };
  },
  async readTeamAsset({ assetId }: { assetId: string }) {
    return { assetId, buffer: Buffer.from(assetId), mimeType: 'image/png' };
  },
} as unknown as LayerAssetPorts;

const engine: LayerChannelParts['engine'] = {
  async analyzeLayer() {
    const found = { coverage: 0.1, empty: false, report: {}, maskPng: Buffer.from('mask') };
    return { align: size.align, sizeRule: 'same', frame, ...found };
  },
  async composeLayers(input) {
    // Keeps the input, so that a test can see which layers reached the engine.
    composed.push(input);
    return { buffer: Buffer.from('composite'), mime: 'image/png', ...frame };
  },
};
const { handleLayerAnalyze, handleLayerComposite } = createLayerChannels({ ports, engine });

const analyze = (more = {}) =>
  handleLayerAnalyze({ expectedUserId: 'mina', inputAssetId: PHOTO, resultAssetId: RESULT, frame, ...more });
/**
 * The spaces around the user id are intended: the fake account check accepts only 'mina', so
 * requests succeed only if the id is trimmed.
 */
const compose = (layers: unknown, more = {}) =>
  handleLayerComposite({ expectedUserId: ' mina ', baseAssetId: PHOTO, frame, layers, ...more });

beforeEach(() => {
  // Unexpected errors are logged before they are answered with 'layer_engine_failed', which would
  // clutter the test output.
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  missing = [];
  saves = [];
  composed = [];
  isOffline = false;
});

test.each([
  ['another account', { expectedUserId: 'jun' }, 'asset_write_account_changed'],
  ['no picture', { inputAssetId: 'photo' }, 'layer_input_asset_id_invalid'],
  ['a frame without a size', { frame: { width: 20_001, height: 1 } }, 'layer_frame_size_invalid'],
  ['a team without a draft', { team: { boardId: 'teamboard_1', feature: 'layer' } }, 'layer_team_scope_invalid'],
])('refuses to analyze for %s', async (_, more, code) => {
  expect(await analyze(more)).toEqual({ ok: false, code });
  // A refused request must leave no mask behind.
  expect(saves).toEqual([]);
});

test('distinguishes missing marks from a missing image, so that the window can continue without the marks', async () => {
  missing = [MASK];
  expect(await analyze({ intentMaskAssetId: MASK })).toEqual({ ok: false, code: 'layer_intent_mask_unavailable' });
  // With both images missing, the code of the photo must win. Otherwise the window would repeat
  // the request without marks, and that would fail as well.
  missing = [MASK, PHOTO];
  expect(await analyze({ intentMaskAssetId: MASK })).toEqual({ ok: false, code: 'layer_asset_unavailable' });
  // The photo and the marks are still missing here, but this request uses neither of them.
  expect(await analyze({ inputAssetId: RESULT })).toMatchObject({ ok: true, maskAssetId: SAVED, frame });
});

// The shift of 0.21 is just beyond the 0.2 that the next test accepts. Hidden layers are checked
// too, although their images wouldn't be read.
test.each([
  ['21 layers', Array(21).fill(layer), 'layer_layers_invalid'],
  ['a layer without a mask', [{ ...layer, maskAssetId: null }], 'layer_mask_asset_id_invalid'],
  ['an opacity of 1.5', [{ ...layer, opacity: 1.5 }], 'layer_opacity_invalid'],
  ['a hidden layer without a result', [{ ...layer, hidden: true, resultAssetId: '' }], 'layer_result_asset_id_invalid'],
  ['a layer far away', [{ ...layer, align: { ...layer.align, tx: 0.21 } }], 'layer_align_invalid'],
  ['an unknown adjustment', [{ ...layer, adjust: { saturation: 1 } }], 'layer_adjust_invalid'],
])('refuses to compose %s', async (_, layers, code) => {
  expect(await compose(layers)).toEqual({ ok: false, code });
});

test('composes the visible layers up to the allowed limits, and reads nothing else', async () => {
  const limits = { sx: 0.8, sy: 1.2, tx: -0.2, ty: 0.2 };
  // The hidden layer and the one with an opacity of 0 both use this mask, so reading either of
  // them would make the request fail.
  missing = [MASK];
  // The opacity is a string here and has to reach the engine as the number 0.5.
  const whole = { ...layer, sizeRule: 'result_full', maskAssetId: null, align: limits, opacity: '0.5' };
  const answer = await compose([{ ...layer, hidden: true }, { ...layer, opacity: 0 }, whole]);
  expect(answer).toEqual({ ok: true, assetId: SAVED, mimeType: 'image/png', ...frame });
  // The list must have exactly one entry, since the comparison also checks the length of arrays.
  expect(composed[0]?.layers).toMatchObject([{ opacity: 0.5, align: limits, maskBuffer: null }]);
  expect(composed[0]?.baseMime).toBe('image/png');
});

test('saves a composite locally while there is no connection, but never one of a team', async () => {
  isOffline = true;
  expect(await compose([])).toMatchObject({ ok: true, remotePending: true });
  const team = { boardId: 'teamboard_1', feature: 'layer', draftId: 'draft' };
  // The error of a team save is thrown again without a second attempt. It has no layer code, so
  // the answer contains the general one.
  expect(await compose([], { team })).toEqual({ ok: false, code: 'layer_engine_failed' });
  isOffline = false;
  expect(await compose([], { team })).toMatchObject({ ok: true, assetObjectId: 'object' });
});

test('reads AI results of a team that are too large for its client', async () => {
  // The code of this error doesn't stand for a changed account, so the image is then read through
  // the board with resolveAssetForRead.
  const readTeamAsset = async () => {
    throw codedError('team_asset_desktop_read_mismatch');
  };
  const { handleLayerComposite: composeLarge } = createLayerChannels({ ports: { ...ports, readTeamAsset }, engine });
  const team = { boardId: 'teamboard_1', feature: 'layer', draftId: 'draft' };
  const request = { expectedUserId: 'mina', baseAssetId: PHOTO, frame, layers: [], team };
  expect(await composeLarge(request)).toMatchObject({ ok: true });
});

test('sends exactly the fields of an operation to the layer store, for the signed-in account', async () => {
  const sent: unknown[] = [];
  // Tells the client whether the account it captured is still signed in.
  let current = true;
  const client = createLayerStackServerClient({
    captureAccountScope: () => scope as never,
    isAccountScopeCurrent: () => current,
    async requestJson(_path, { body }) {
      sent.push(body);
      return { success: true, operation: (body as { operation: string }).operation, result: null };
    },
  });
  const get = { operation: 'get', stackId: 'stack_one', versionLayerId: null, teamBoardId: null };
  expect(await client.request({ ...get, expectedUserId: 'mina' })).toBeNull();
  // The account id and the fields that are null are left out of the body.
  expect(sent).toEqual([{ operation: 'get', stackId: 'stack_one' }]);
  // Another account has a code of its own, while an empty id, an unknown field, an unsuitable
  // board id and an incomplete operation all count as invalid requests.
  for (const [payload, code] of [
    [{ ...get, expectedUserId: 'jun' }, 'auth_account_changed'],
    [{ ...get, expectedUserId: '' }, 'layer_stack_request_invalid'],
    [{ ...get, userId: 'jun' }, 'layer_stack_request_invalid'],
    [{ ...get, teamBoardId: 'board_1' }, 'layer_stack_request_invalid'],
    [{ operation: 'create', stackId: 'stack_one' }, 'layer_stack_request_invalid'],
  ] as const) {
    await expect(client.request(payload)).rejects.toMatchObject({ code });
  }
  // None of the refused payloads may have reached the server, so the first request is still the
  // only one.
  expect(sent).toHaveLength(1);
  // The account changes after the request has started and before its result is awaited. A client
  // that checked the account only at the start would return a result for the wrong one.
  const late = client.request(get);
  current = false;
  await expect(late).rejects.toMatchObject({ code: 'auth_account_changed' });
});
