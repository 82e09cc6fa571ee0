/*
 * Checks the records helpers and the saving modules against two shared fixtures: a row known from
 * a list without its content, and the same row with content. The cases follow a board through
 * normalizing, restoring from a cache, merging into projects, resolving conflicts and saving.
 * Server answers come from a mocked `invoke`, so no bridge is needed. Where a guard returns a
 * reason, the cases also fix which reason wins when several apply.
 */
import { describe, expect, it, vi } from 'vitest';
import type { BoardRecord, ProjectRecord } from '../../../shared/board/records.ts';
import { decideBoardShareBlocked } from '../access/boardShareGate.ts';
import { createBoardRows } from '../saving/boardRows.ts';
import { checkBoardSaveTarget, mergeBoardBodyIntoProjects } from '../saving/bodyPipeline.ts';
import {
  normalizeBoardRecord,
  pruneBoardNodes,
  replaceBoardInProjects,
  resolveBoardThumbnailAssetId,
  restoreCachedBoardBody,
} from './boardRecord.ts';
import { fetchServerBoard, requestProjectCatalogEntry } from './serverBoard.ts';

/**
 * Both fixtures share id `b` and revision 4, so a case that needs a mismatch overrides just that
 * field.
 */
const listed: BoardRecord = { id: 'b', name: 'B', revision: 4, bodyLoaded: false };
const whole: BoardRecord = { ...listed, bodyLoaded: true, nodes: [{ id: 'n', type: 'textNode' }], edges: [] };

describe('board records', () => {
  it('always have an id, a name and either complete content or none', () => {
    expect(normalizeBoardRecord()).toMatchObject({ name: 'Untitled', unsaved: false, bodyLoaded: true, nodes: [] });
    // Each call without an id has to make a new one, so the second record must not match the id of
    // the first.
    expect(normalizeBoardRecord()).not.toMatchObject({ id: normalizeBoardRecord().id });
    // Nodes that come with `bodyLoaded: false` are dropped, so a partial body can't pass for a
    // complete one.
    expect(normalizeBoardRecord({ id: 'b', bodyLoaded: false, nodes: [1] })).not.toHaveProperty('nodes');
  });

  it('get cached content back only if the revision is the same', () => {
    const restore = (record: BoardRecord, options?: object) =>
      restoreCachedBoardBody(record, new Map([['b', { ...whole, lifecycleVersion: 2 }]]), options).bodyLoaded;
    // The cached copy has revision 4 and `lifecycleVersion` 2. A different name and
    // `lifecycleVersion` don't matter as long as the revision is still 4.
    expect(restore({ ...listed, name: 'new', lifecycleVersion: 5 })).toBe(true);
    expect(restore({ ...listed, revision: 5 })).toBe(false);
    // The revision matches in this case and the next, so it is the remote authority and then the
    // exclusion that keep the cached content out.
    expect(restore({ ...listed, bodyAuthority: 'remote' })).toBe(false);
    expect(restore(listed, { excludeBoardIds: ['b'] })).toBe(false);
  });

  it('keep their content when only metadata is updated', () => {
    const projects: ProjectRecord[] = [{ id: 'p', name: '', boards: [whole] }];
    // The update says `bodyLoaded: false`, yet the result must still have the nodes and
    // `bodyLoaded: true` of the stored board.
    const { board, found } = replaceBoardInProjects(projects, { id: 'b', name: 'New', bodyLoaded: false });
    expect(board).toEqual({ ...whole, name: 'New' });
    expect([found, replaceBoardInProjects(projects, { id: 'x' }).projects]).toEqual([true, projects]);
  });

  it('lose nodes and edges that the canvas could not show', () => {
    // The second node has no type. It is removed, and the edge goes with it because its target no
    // longer exists.
    const nodes = [{ id: 'n', type: 'textNode' }, { id: 'dead' }];
    const edges = [{ id: 'e', source: 'n', target: 'dead' }];
    expect(pruneBoardNodes({ ...whole, nodes, edges })).toMatchObject({ nodes: [nodes[0]], edges: [] });
    // `toBe` compares identity: a board with nothing to prune is returned as the same object, not
    // as a copy.
    expect(pruneBoardNodes(whole)).toBe(whole);
  });

  it('show the chosen image, otherwise the first one', () => {
    const [chosen, first] = ['a'.repeat(64), 'b'.repeat(64)];
    // The first four nodes must be passed over: a malformed id, a document, a 3D model and a
    // rotated image. The last node is the first usable one.
    const nodes = [
      { data: { assetId: 'no id' } },
      { type: 'documentFileNode', data: { assetId: 'c'.repeat(64) } },
      { data: { assetId: 'd'.repeat(64), mimeType: 'model/gltf-binary' } },
      { data: { assetId: 'e'.repeat(64), rotation: 90 } },
      { data: { assetId: first } },
    ];
    // The chosen id is in none of the nodes and still wins.
    expect(resolveBoardThumbnailAssetId({ ...whole, nodes, thumbnailAssetId: chosen })).toBe(chosen);
    expect(resolveBoardThumbnailAssetId({ ...whole, nodes })).toBe(first);
    // A row without content has no nodes to search, so the image id from the catalog is used.
    expect(resolveBoardThumbnailAssetId({ ...listed, catalogThumbnailAssetId: first })).toBe(first);
  });
});

it('a revision older than the one that caused a conflict does not resolve the conflict', () => {
  // A separate instance keeps the conflict out of the shared `boardRows`.
  const rows = createBoardRows();
  rows.latch('b', { code: 'board_save_stale', serverRevision: 14 });
  const adopt = (revision: unknown) => rows.adoptBoardRevision({ ...whole, revision: revision as number });
  expect(adopt(12)).toEqual({ adopted: false, reason: 'revision_behind_conflict', serverRevision: 14 });
  // The value is 2 to the power of 31, one more than a signed 32-bit integer can hold. It is
  // refused as invalid although it is greater than 14.
  expect(adopt(2_147_483_648)).toEqual({ adopted: false, reason: 'revision_invalid' });
  // Revision 4 is also behind 14, but missing content is reported first.
  expect(rows.adoptBoardRevision(listed)).toEqual({ adopted: false, reason: 'body_not_loaded' });
  // Array elements are evaluated from left to right, so the latch is read after the adoption.
  // Revision 14 equals that of the conflict, which is enough to clear it.
  expect([adopt(14), rows.latchOf('b')]).toEqual([{ adopted: true, revision: 14 }, null]);
});

describe('the answer of the server', () => {
  it.each([
    ['a row with its body', whole, { ok: true, board: whole }],
    ['a row without it', listed, { ok: false, reason: 'server_body_missing' }],
    ['a refusal', { success: false, error: 'x' }, { ok: false, reason: 'server_board_unavailable' }],
    ['another row', { ...whole, id: 'x' }, { ok: false, reason: 'server_board_unavailable' }],
  ])('is recognized: %s', async (_case, answer, fetched) => {
    const invoke = vi.fn(async () => answer);
    expect(await fetchServerBoard('b', { invoke: invoke as never }, { userId: 'u', generation: 1 })).toEqual(fetched);
    // The user id of the scope is sent along, but its generation is not. Without `access`, the
    // question has no sharing keys.
    expect(invoke).toHaveBeenCalledWith('project:get-board-detail', {
      boardId: 'b',
      expectedUserId: 'u',
      forceRemote: true,
      canvasId: null,
    });
  });

  it('is not requested for a folder without a name', async () => {
    // The name is checked before the account and the bridge, so this case needs no mocks.
    expect(await requestProjectCatalogEntry({ projectId: 'p' })).toEqual({
      success: false,
      error: 'missing project name',
    });
  });
});

// The second value is the expected reason, and null means not blocked. Field names in snake case
// count too, and revision 0 is blocked while a missing revision is not.
it.each([
  [{ collaborationSharingMetadataStatus: 'confirmed', collaborationSharingMode: 'private' }, null],
  [{ collaborationSharingMetadataStatus: 'confirmed', collaborationSharingMode: 'solo' }, 'sharing-mode-not-private'],
  [{ collaborationSharingMetadataStatus: 'not_found' }, 'sharing-status-unrecognized'],
  [{ collaboration_sharing_metadata_status: 'unavailable' }, 'sharing-metadata-unavailable'],
  [{ revision: 0 }, 'server-board-unstamped'],
  [{}, null],
])('a row with %o is blocked because of %s', (row, reason) => {
  expect(decideBoardShareBlocked(row)).toMatchObject({ reason, blocked: reason !== null });
});

describe('saving content to the list', () => {
  const runtime = { boardId: 'b', runtimeAvailable: true };
  // The overrides are spread over a complete board, so each case breaks just what it names. The id
  // `b` is still looked for, so overriding the id makes the board impossible to find.
  const check = (board: object, canvas = runtime) =>
    checkBoardSaveTarget([{ id: 'p', name: '', boards: [{ ...whole, ...board }] }], 'b', canvas);

  // Two rows have two problems each and fix the order of the checks: read-only comes before
  // missing content, and missing content before a newer schema.
  it.each([
    [{ id: 'x' }, 'board-not-found'],
    [{ readOnly: true, bodyLoaded: false }, 'board_read_only'],
    [{ bodyLoaded: false, schemaVersion: 9 }, 'board-body-not-loaded'],
    [{ schemaVersion: 2 }, 'board-schema-from-future'],
  ])('is refused for %o: %s', (board, reason) => {
    expect(check(board)).toEqual({ ok: false, reason });
  });

  it('works for the board that is open on the canvas', () => {
    expect(check({}).ok).toBe(true);
    expect(check({}, { ...runtime, boardId: 'x' })).toEqual({ ok: false, reason: 'board-runtime-not-available' });
  });

  it('does not overwrite a board of a newer release, and logs a warning', () => {
    const warn = vi.spyOn(console, 'warn').mockImplementation(() => {});
    const projects = [{ id: 'p', name: '', boards: [{ ...whole, schemaVersion: 2 }] }];
    // The empty node list must not replace the stored node.
    expect(mergeBoardBodyIntoProjects(projects, 'b', { nodes: [] })).toEqual(projects);
    expect(warn).toHaveBeenCalledWith(expect.stringContaining('body schema v2 is newer than this app supports (v1)'));
    // Restores the real `console.warn`, so that later tests don't run with the silenced one.
    warn.mockRestore();
  });
});
