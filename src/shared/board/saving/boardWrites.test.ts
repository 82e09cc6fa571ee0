/*
 * Runs the board writes against a fake client whose rpc gives one fixed answer, and checks which
 * receipt or coded error comes out. answering builds that client, failureOf makes a rejection
 * comparable, and save, change and move supply the usual arguments, so that a case states just
 * what differs. The other cases check conversions that need no client, such as rows, payloads and
 * patches.
 */
import { expect, it, vi } from 'vitest';
import { boardToSupabaseRow } from '../rows/boardRemoteRow.ts';
import {
  buildBoardMetadataCasPatch,
  buildConfirmedBoardMetadataCacheInput,
  moveBoardWithCas,
  updateBoardMetadataWithCas,
} from './boardMetadataCas.ts';
import {
  BOARD_SAVE_CAS_PAYLOAD_KEYS,
  boardSaveRpcError,
  buildBoardSaveCasPayload,
  insertBoardRow,
  saveBoardRowWithCas,
} from './boardSaveCas.ts';

const NOW = '2026-03-04T05:06:07.000Z';
const row = { ...boardToSupabaseRow({ id: 'b1', nodes: [] }, 'p1', 'u1', NOW), id: 'b1' };
const answering = (data: unknown, error: unknown = null) => ({ rpc: vi.fn(async () => ({ data, error })) });
/**
 * The message isn't an enumerable property of an Error, so the rest pattern would lose it if it
 * weren't named. A call that succeeds gives 'accepted', which fails the comparison instead of
 * passing unnoticed.
 */
const failureOf = (call: Promise<unknown>) =>
  call.then(
    () => 'accepted',
    ({ message, ...fields }: Error) => ({ message, ...fields }),
  );

it('creates the row from old and new field names', () => {
  expect(() => boardToSupabaseRow({ id: 'b1', bodyLoaded: false }, 'p1', 'u1')).toThrow('board body is not loaded');
  expect(row).toMatchObject({
    name: 'Untitled',
    board_folder_id: 'p1',
    real_project_id: 'personal_u1',
    schema_version: 1,
    created_at: NOW,
    last_opened_at: null,
    references_synced_revision: null,
    canvas_id: 'cv1_b1',
  });
  const old = {
    id: 'b',
    nodes: [],
    nodeCount: 4,
    schemaVersion: 0,
    schema_version: 2,
    updatedAt: 0,
    lastOpenedAt: NOW,
  };
  // The empty list of nodes doesn't override the stored count of 4, and the time 0 counts as a
  // real time instead of a missing one.
  expect(boardToSupabaseRow(old, 'p1', 'u1', NOW)).toMatchObject({
    node_count: 4,
    schema_version: 1,
    updated_at: '1970-01-01T00:00:00.000Z',
    last_opened_at: NOW,
  });
  // Here the three loaded nodes outweigh the stored count of 9.
  expect(boardToSupabaseRow({ id: 'b', nodes: [1, 2, 3], nodeCount: 9 }, 'p1', 'u1').node_count).toBe(3);
});

it('sends the lifecycle version only if the feature is enabled', () => {
  // The fence is off by default, so version 3 leaves no trace. The comparison also shows that the
  // row has a value for each key, because undefined ones would be left out.
  expect(Object.keys(buildBoardSaveCasPayload(row, 3))).toEqual([...BOARD_SAVE_CAS_PAYLOAD_KEYS]);
  const fenced = buildBoardSaveCasPayload(row, 0, { lifecycleFenceEnabled: true });
  expect(Object.keys(fenced)).toEqual(['expectedLifecycleVersion', ...BOARD_SAVE_CAS_PAYLOAD_KEYS]);
  for (const version of [-1, 2147483648, 1.5]) {
    expect(() => buildBoardSaveCasPayload(row, version, { lifecycleFenceEnabled: true })).toThrow(
      'personal_board_trash_input_invalid',
    );
  }
});

const save = (answer: unknown) =>
  saveBoardRowWithCas(answering(answer), { userId: 'u1', projectId: 'p1', boardId: 'b1', expectedRevision: 4, row });

it('requires a revision and a time to confirm a save', async () => {
  // The six decimals and the offset have to come back unchanged; a detour through Date would cut
  // them to milliseconds.
  const at = '2026-03-04T05:06:07.123456+00:00';
  expect(await save([{ status: 'saved', server_revision: 0, server_updated_at: at }])).toMatchObject({
    revision: 0,
    updated_at: at,
    project_id: 'p1',
  });
  // In order: no row, a negative revision, a text that isn't a time, and an unknown status.
  for (const answer of [
    [],
    { status: 'saved', server_revision: -1, server_updated_at: at },
    { status: 'saved', server_revision: 5, server_updated_at: 'board-1' },
    { status: 'done', server_revision: 5, server_updated_at: at },
  ]) {
    expect(await failureOf(save(answer))).toMatchObject({ code: 'board_save_unconfirmed' });
  }
  // A stale answer stays stale even with an unreadable revision, which becomes null in the error.
  expect(await failureOf(save({ status: 'stale', server_revision: 'x', server_updated_at: at }))).toMatchObject({
    code: 'board_save_stale',
    serverRevision: null,
    serverUpdatedAt: at,
  });
});

it('rejects the response to a creation if it contains another board', async () => {
  expect(await failureOf(insertBoardRow(answering({ board_id: 'b2' }), row))).toMatchObject({
    code: 'board_write_unconfirmed',
    boardId: 'b1',
  });
  const client = answering([{ board_id: 'b1', server_revision: 0 }]);
  expect(await insertBoardRow(client, row, { recoveryCopy: true })).toMatchObject({ revision: 0, project_id: 'p1' });
  expect(client.rpc).toHaveBeenCalledWith('create_private_board_recovery_snapshot', expect.anything());
  const duplicate = { message: 'duplicate key', code: '23505' };
  // toBe demands the same object, so an unknown error has to pass through without a wrapper.
  await expect(insertBoardRow(answering(null, duplicate), row)).rejects.toBe(duplicate);
});

it.each([
  ['not_live_assets=0', 0],
  ['not_live_assets=1234567890', null],
  [undefined, null],
])('reads %s as %s images that are being deleted', (details, notLiveAssetCount) => {
  expect(boardSaveRpcError({ message: 'board_save_asset_not_live', details }, 'b1')).toMatchObject({
    notLiveAssetCount,
  });
});

it('keeps only metadata fields in a metadata patch', () => {
  // The null in thumbnailAssetId gives way to thumbnail, the empty name becomes the default, and 0
  // is converted as a time.
  expect(buildBoardMetadataCasPatch({ name: '', thumbnailAssetId: null, thumbnail: 'a1', lastOpenedAt: 0 })).toEqual({
    name: 'Untitled',
    thumbnail_asset_id: 'a1',
    last_opened_at: '1970-01-01T00:00:00.000Z',
  });
  expect(buildBoardMetadataCasPatch({ thumbnailAssetId: '' })).toEqual({ thumbnail_asset_id: null });
  expect(() => buildBoardMetadataCasPatch({ nodeCount: 3 })).toThrow('Board metadata patch is empty');
  expect(() => buildBoardMetadataCasPatch({ lastOpenedAt: 'yesterday' })).toThrow('timestamp is invalid');
});

/**
 * Revision 5 follows the 4 that change and move expect; the cases below spoil single fields of
 * this answer.
 */
const saved = {
  status: 'saved',
  server_revision: 5,
  server_updated_at: NOW,
  current_project_id: 'p1',
  current_board_folder_id: 'p1',
  current_real_project_id: 'personal_u1',
  references_synced_revision: null as unknown,
};
/**
 * Leaves the key out altogether, which differs from the null above.
 */
const { references_synced_revision: _, ...withoutMarker } = saved;
const change = (answer: unknown, input: Record<string, unknown> = { name: 'New' }, expectedRevision: unknown = 4) =>
  updateBoardMetadataWithCas(answering(answer), {
    userId: 'u1',
    boardId: 'b1',
    projectId: 'p1',
    expectedRevision,
    input,
  });
const move = (answer: unknown) =>
  moveBoardWithCas(answering(answer), {
    userId: 'u1',
    boardId: 'b1',
    fromProjectId: 'p0',
    targetProjectId: 'p1',
    expectedRevision: 4,
  });

// The calls are wrapped in functions so that each one runs inside its own test. A marker of 3 is
// refused after a new thumbnail, though the last test accepts it after a new name. A scope
// mismatch ends as board_move_stale here, while a snapshot save reports board_scope_mismatch.
it.each<[string, () => Promise<unknown>, string]>([
  ['an unchanged revision', () => change({ ...saved, server_revision: 4 }), 'board_save_unconfirmed'],
  ['a missing marker', () => change(withoutMarker), 'board_save_unconfirmed'],
  ['an invalid marker', () => change({ ...saved, references_synced_revision: 'abc' }), 'board_save_unconfirmed'],
  [
    'a marker after a new thumbnail',
    () => change({ ...saved, references_synced_revision: 3 }, { thumbnail: 'a' }),
    'board_save_unconfirmed',
  ],
  ['another folder after a move', () => move({ ...saved, current_board_folder_id: 'p0' }), 'board_save_unconfirmed'],
  ['an old marker after a move', () => move({ ...saved, references_synced_revision: 4 }), 'board_save_unconfirmed'],
  ["another user's folder after a move", () => move({ status: 'scope_mismatch' }), 'board_move_stale'],
  ['a missing expected revision', () => change(saved, { name: 'x' }, 1.5), 'board_expected_revision_invalid'],
])('rejects %s', async (_case, call, code) => {
  expect(await failureOf(call())).toMatchObject({ code });
});

it('returns only confirmed values for the cache', async () => {
  // thumbnail_x is not a metadata field and must not reach the cache.
  const receipt = await change({ ...saved, references_synced_revision: 3 }, { name: 'New', thumbnail_x: 1 });
  expect(buildConfirmedBoardMetadataCacheInput('b1', receipt)).toEqual({
    boardId: 'b1',
    projectId: 'p1',
    boardFolderId: 'p1',
    realProjectId: 'personal_u1',
    revision: 5,
    referencesSyncedRevision: 3,
    updatedAt: NOW,
    name: 'New',
  });
  // After a move the marker 5, equal to the new revision, is accepted, while 4 was refused above.
  // The patch added to this receipt must not bring a name into the cache.
  const moved = await move({ ...saved, references_synced_revision: 5 });
  expect(buildConfirmedBoardMetadataCacheInput('b1', { ...moved, patch: { name: 'x' } })).not.toHaveProperty('name');
});
