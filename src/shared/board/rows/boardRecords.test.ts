/*
 * Exercises the row helpers with small literal records, along with the schema version of the
 * content and the folder quota. The tests share no state and need no setup, so they can run in any
 * order. Several of them pin down the difference between a field that is missing, one that is null
 * and one that is invalid, because saving depends on it: a list entry without content must be
 * refused, while content that is null may be written.
 */
import { expect, it } from 'vitest';
import { codeOf } from '../../errors/codedError.ts';
import { isBoardSchemaFromFuture, migrateBoardSchema } from '../content/boardSnapshotSchema.ts';
import { evaluateProjectWriteQuota, normalizeProjectQuotaLimits } from '../saving/projectQuotaPolicy.ts';
import {
  assertBoardBodyLoadedForWrite,
  findFirstUnloadedBoard,
  isBoardBodyLoaded,
  stripBoardBodyFields,
} from './boardBodyLoadState.ts';
import { isCreatedBoardCanvasId, openBoardCanvasId } from './boardCanvasIds.ts';
import { normalizeBoardRevision } from './boardRevision.ts';

// The upper limit itself is accepted and the next integer gives null, so large values are not
// clamped. Zero has to come back as 0 and not as null.
it.each([
  [0, 0],
  [2147483647, 2147483647],
  [2147483648, null],
  [-1, null],
  [1.5, null],
  [null, null],
  [undefined, null],
])('reads %s as revision %s', (value, revision) => {
  expect(normalizeBoardRevision(value)).toBe(revision);
});

it('never treats a record without content as an empty board', () => {
  // Only the exact value false marks a record as not loaded. A null flag therefore counts as
  // loaded.
  expect(isBoardBodyLoaded({ bodyLoaded: null })).toBe(true);
  const refusal = (board: Record<string, unknown>) => {
    try {
      assertBoardBodyLoadedForWrite(board, 'save');
    } catch (error) {
      return [codeOf(error), (error as Error).message];
    }
    return null;
  };
  const refused = ['board_body_not_loaded', 'save: board body is not loaded (b1)'];
  expect(refusal({ id: 'b1', bodyLoaded: false, nodes: [] })).toEqual(refused);
  // A true flag is not enough: the schema version and the canvas id only accompany content, so
  // this record still has nothing to save.
  expect(refusal({ id: 'b1', bodyLoaded: true, schemaVersion: 1, canvasId: 'cv1_b1' })).toEqual(refused);
  // The presence of the key decides, not its value, so null content passes the check.
  expect(refusal({ id: 'b1', nodes: null })).toBeNull();
  expect(
    stripBoardBodyFields({ nodes: [], nodes_json: [], schemaVersion: 1, canvases: [], name: 'a', bodyLoaded: false }),
  ).toEqual({ name: 'a', bodyLoaded: false });
  const unloaded = { id: 'b2', bodyLoaded: false };
  // The first folder has no list of boards and is skipped. Board `b1` has no flag and counts as
  // loaded, which makes `b2` the first match.
  expect(findFirstUnloadedBoard([{ id: 'p0' }, { id: 'p1', boards: [{ id: 'b1' }, unloaded] }])).toEqual({
    projectId: 'p1',
    boardId: 'b2',
    board: unloaded,
  });
  expect(findFirstUnloadedBoard('none')).toBeNull();
});

it('sets the version of content without one and keeps newer versions', () => {
  const current = { nodes: [], schemaVersion: 1 };
  // `toBe` compares identity: content that already has the current version is returned as the same
  // object, not as a copy.
  expect(migrateBoardSchema(current)).toBe(current);
  expect(migrateBoardSchema({ nodes: [] })).toEqual({ nodes: [], schemaVersion: 1 });
  expect(migrateBoardSchema({ nodes: [], schemaVersion: '1' })).toEqual({ nodes: [], schemaVersion: 1 });
  expect(migrateBoardSchema({ nodes: [], schemaVersion: 3 })).toEqual({ nodes: [], schemaVersion: 3 });
  // A record without content gets no version, since it would otherwise look as if it described
  // some.
  expect(migrateBoardSchema({ bodyLoaded: false })).toEqual({ bodyLoaded: false });
  expect([1, 0, null, 'abc', 2, '2'].map((schemaVersion) => isBoardSchemaFromFuture({ schemaVersion }))).toEqual([
    false,
    false,
    false,
    false,
    true,
    true,
  ]);
});

// An empty `canvasId` is still a string, so it takes precedence over `canvas_id`, fails the check
// and leads to the derived id `cv1_b1`. The column is read only if `canvasId` is not a string.
it.each([
  ['its own canvas', { id: 'b1', canvasId: 'cv_abcdefgh' }, 'cv_abcdefgh'],
  ["another row's first canvas", { id: 'b1', canvasId: 'cv1_b2' }, 'cv1_b1'],
  ['an empty field and a valid column', { id: 'b1', canvasId: '', canvas_id: 'cv_abcdefgh' }, 'cv1_b1'],
  ['only the column', { id: 'b1', canvas_id: 'cv_abcdefgh' }, 'cv_abcdefgh'],
  ['an id that is too short', { id: 'b1', canvasId: 'cv_abc' }, 'cv1_b1'],
])('finds the open canvas of a record with %s', (_case, board, canvasId) => {
  expect(openBoardCanvasId(board)).toBe(canvasId);
});

it('accepts generated canvas ids of 11 to 80 characters', () => {
  // The prefix `cv_` has 3 characters and 8 to 77 more may follow, which gives the total of 11 to
  // 80.
  const accepted = [7, 8, 77, 78].map((length) => isCreatedBoardCanvasId(`cv_${'a'.repeat(length)}`));
  expect(accepted).toEqual([false, true, true, false]);
  expect(isCreatedBoardCanvasId('cv_abc.efgh')).toBe(false);
});

it('checks a folder against the configured limits', () => {
  const loaded = (id: string, count: number) => ({ id, nodes: Array.from({ length: count }, () => ({})) });
  const project = {
    id: 'p',
    boards: [loaded('a', 3), loaded('b', 3), { ...loaded('gone', 9), deletedAt: 'x' }, { id: 'c', bodyLoaded: false }],
  };
  expect(evaluateProjectWriteQuota(project)).toMatchObject({ ok: true, usage: { maxBoardPayloadBytes: null } });
  const verdict = evaluateProjectWriteQuota(project, {
    limits: { maxBoardsPerProject: 3, maxNodesPerBoard: '2', maxBoardPayloadBytes: 1000 },
    previousProject: { id: 'p', boards: [] },
  });
  // Boards `a` and `b` both have 3 nodes, but only `a` is reported for the limit of 2. The size of
  // the unloaded board `c` can't be measured, so it is reported as 1001, one above the limit. The
  // deleted board is ignored, which keeps the folder at its limit of 3 boards.
  expect(verdict.violations).toEqual([
    { code: 'board_node_limit_exceeded', metric: 'maxNodesInBoard', actual: 3, limit: 2, boardId: 'a' },
    { code: 'board_payload_limit_exceeded', metric: 'maxBoardPayloadBytes', actual: 1001, limit: 1000, boardId: 'c' },
  ]);
  // Compared with an empty folder, `a`, `b` and `c` are new. The 6 nodes come from `a` and `b`.
  expect(verdict.delta).toEqual({ boardCount: 3, nodeCount: 6 });
  const limits = ['10', 2.7, '-1', ''].map((value) => normalizeProjectQuotaLimits({ maxNodesPerBoard: value }));
  expect(limits.map(({ maxNodesPerBoard }) => maxNodesPerBoard)).toEqual([10, 2, null, null]);
});
