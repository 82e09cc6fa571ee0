/*
 * Tests how two diverged versions of a board are reconciled. Each case derives two versions from a
 * common base, passes the fingerprint of that base as the only ancestor, and checks whether
 * `reconcileBody` joins them or reports a conflict. Fixed examples cover planning tasks, images
 * and tables, and a property test then compares random edits item by item with the side that made
 * them.
 */
import * as fc from 'fast-check';
import { expect, it } from 'vitest';
import { valueFingerprint } from '../../../shared/board/content/fingerprint.ts';
import { toBoardContent } from '../../../shared/board/content/storedForm.ts';
import { applyBoardCommands } from '../../../shared/board/editing/commands.ts';
import type { BoardCommand, BoardContent } from '../../../shared/board/model.ts';
import { createTable, EMPTY_CELL, normalizeTable } from '../../../shared/board/table/tableModel.ts';
import { BOARD_ID, board, commands, fullBoard, node } from '../../../shared/board/testBoards.ts';
import { fingerprintOf, preferEdits, reconcileBody } from './bodyFingerprints.ts';

/**
 * Applies the commands one at a time, so a refused command leaves the board as it was and the
 * later ones still run.
 */
function edited(content: BoardContent, edits: readonly BoardCommand[]): BoardContent {
  return edits.reduce((board, edit) => {
    const outcome = applyBoardCommands(board, [edit], BOARD_ID);
    return outcome.ok ? outcome.content : board;
  }, content);
}

const recordsOf = ({ nodes, edges, flowStrokes }: BoardContent) => [...nodes, ...edges, ...flowStrokes];
/**
 * Returns null for a missing item, so that a deletion can be compared like any other change.
 */
const recordIn = (content: BoardContent, id: string) => recordsOf(content).find((record) => record.id === id) ?? null;

// The columns are the edits of this side, those of the other side, and the task ids after the
// merge, where null stands for a conflict.
it.each([
  ['merges new tasks', { lamp: {} }, { desk: {} }, ['desk', 'lamp', 'sofa']],
  ['merges different fields of a task', { sofa: { duration: 2 } }, { sofa: { assignee: 'Kim' } }, ['sofa']],
  ['asks about the start and the duration of a task', { sofa: { duration: 2 } }, { sofa: { start: '5' } }, null],
  ['asks about a deleted task', { sofa: null }, { sofa: { assignee: 'Kim' } }, null],
])('%s that two computers have changed', (_, own, other, ids) => {
  const plan = (edits: Record<string, object | null>, updatedAt: string) => {
    // Every version starts with `sofa`. An edit of null replaces it and is then filtered out,
    // which is how a task gets deleted.
    const tasks = Object.entries({ sofa: {}, ...edits }).filter(([, fields]) => fields);
    const list = tasks.map(([id, fields]) => ({ id, start: '1', duration: 1, assignee: '', ...fields, updatedAt }));
    // The same list is used for tasks and calendar events, so both lists have to merge for the
    // result to be joined.
    return toBoardContent({ planning: { ganttTasks: list, calendarEvents: list } });
  };
  // Even an untouched `sofa` has a different `updatedAt` in each version. `reconcileBody` ignores
  // that time when it compares the two merge orders.
  const [base, mine, theirs] = [plan({}, '9:00'), plan(own, '9:05'), plan(other, '9:10')];
  const ancestors = [fingerprintOf(BOARD_ID, base)];
  const result = reconcileBody({ boardId: BOARD_ID, mine, theirs, ancestors, base });
  const tasks = result.kind === 'joined' ? (result.content.planning.ganttTasks as { id: string }[]) : null;
  // The ids are sorted because the position of new tasks is not what is tested.
  expect(tasks?.map(({ id }) => id).toSorted() ?? null).toEqual(ids);
  // Applies to the second case only: the one remaining task must have the duration from one side
  // and the assignee from the other.
  if (ids?.length === 1) expect(tasks).toMatchObject([{ duration: 2, assignee: 'Kim' }]);
});

it('asks about an image that was cropped on one computer and enlarged on the other', () => {
  const image = (assetId: string, width: number, height: number) =>
    toBoardContent({
      nodes: [
        { id: 'photo', type: 'referenceNode', position: { x: 0, y: 0 }, style: { width, height }, data: { assetId } },
      ],
    });
  // Cropping changes the asset and the height (200 to 100), enlarging changes the width and the
  // height (200 to 400). So both sides have changed the height.
  const [base, cropped, enlarged] = [
    image('room', 300, 200),
    image('room without floor', 300, 100),
    image('room', 600, 400),
  ];
  const ancestors = [fingerprintOf(BOARD_ID, base)];
  // Swaps the sides, because the answer must not depend on which computer reconciles.
  for (const [mine, theirs] of [
    [cropped, enlarged],
    [enlarged, cropped],
  ] as const)
    expect(reconcileBody({ boardId: BOARD_ID, mine, theirs, ancestors, base }).kind).toBe('conflict');
});

// The pair holds the row that each side fills in. With [1, 1], both write into the second cell,
// and `sofa` has to win because it is this side's edit.
it.each([
  ['merges different rows of a table', [1, 2], 'joined', ['item', 'sofa', 'desk'], 160],
  [
    'asks about the same cell of a table, and then keeps the other cells',
    [1, 1],
    'conflict',
    ['item', 'sofa', ''],
    160,
  ],
])('%s that two computers have filled in', (_, [own = 0, other = 0], kind, texts, height) => {
  // Long texts make their row higher.
  const written = (rows: Record<number, string>) => {
    const cells = ['item', '', ''].map((text, row) => ({ ...EMPTY_CELL, text: rows[row] ?? text }));
    // A filled-in row counts twice. The base is 40 * 3 = 120 high and each edited version 40 * 4 =
    // 160, so both sides arrive at the same height.
    const rowHeights = cells.map((_cell, row) => (rows[row] ? 2 : 1));
    const table = { ...createTable(3, 1), cells, rowHeights };
    const size = { width: 120, height: 40 * rowHeights.reduce((sum, rowHeight) => sum + rowHeight, 0) };
    return board({ nodes: [node('list', { type: 'tableNode', style: size, data: { table } })] });
  };
  const [base, mine, theirs] = [written({}), written({ [own]: 'sofa' }), written({ [other]: 'desk' })];
  const result = reconcileBody({ boardId: BOARD_ID, mine, theirs, ancestors: [fingerprintOf(BOARD_ID, base)], base });
  expect(result.kind).toBe(kind);
  // After a conflict there is no joined content, so the result of `preferEdits` is checked
  // instead.
  const [list] = (result.kind === 'joined' ? result.content : preferEdits({ base, mine, theirs })).nodes;
  expect(normalizeTable(list?.data.table).cells.map((cell) => cell?.text ?? '')).toEqual(texts);
  expect(list?.style).toEqual({ width: 120, height });
});

/** Returns whether two computers have moved frames into each other. One of them then stays where it was. */
function haveLoop(...versions: readonly BoardContent[]): boolean {
  // Collects the parents from all versions. A version where the item is missing or has no parent
  // adds nothing.
  const parentsOf = (id: string) =>
    versions.flatMap(({ nodes }) => nodes.find((node) => node.id === id)?.parentId ?? []);
  // Follows the parents upwards. If one version puts A into B and the other puts B into A, the
  // path from A leads through B back to A. `seen` ends the recursion in loops that don't contain
  // the frame.
  const isInside = (id: string, frameId: string, seen = new Set<string>()): boolean =>
    parentsOf(id).some(
      (parent) => parent === frameId || (!seen.has(parent) && isInside(parent, frameId, seen.add(parent))),
    );
  return versions.some(({ nodes }) => nodes.some(({ id }) => isInside(id, id)));
}

it('merges two versions of a board only if every item keeps the edits of the side that changed it', async () => {
  // Counts the runs that reach the checks, since runs that return early pass without testing
  // anything.
  let merges = 0;
  await fc.assert(
    fc.property(commands, commands, (myEdits, theirEdits) => {
      const [mine, theirs] = [edited(fullBoard, myEdits), edited(fullBoard, theirEdits)];
      const ancestors = [fingerprintOf(BOARD_ID, fullBoard)];
      const result = reconcileBody({ boardId: BOARD_ID, mine, theirs, ancestors, base: fullBoard });
      // Conflicts are valid results with nothing to compare. Loops are left out because one of the
      // frames can't keep its edit.
      if (result.kind !== 'joined' || haveLoop(mine, theirs)) return;
      merges += 1;
      const records = recordsOf(result.content);
      const ids = new Set(records.map(({ id }) => id));
      expect(ids.size).toBe(records.length);
      // Tells whether a record refers to a parent or a connector end that is not in the merged
      // board. Null has no references and gives false.
      const hasLostNode = (record: object | null) =>
        ['parentId', 'source', 'target'].some((end) => {
          const id = (record as Record<string, unknown> | null)?.[end];
          return typeof id === 'string' && !ids.has(id);
        });
      expect(records.filter(hasLostNode)).toEqual([]);
      for (const { id } of [fullBoard, mine, theirs].flatMap(recordsOf)) {
        // Fingerprints compare by content, and a missing item counts as null. So adding and
        // deleting are changes too.
        const [was, my, their] = [fullBoard, mine, theirs].map((board) => valueFingerprint(recordIn(board, id)));
        // If both sides changed the item, its merged value is not checked here, just that it
        // wasn't deleted on one side alone.
        if (my !== was && their !== was) {
          // If one side has deleted what the other has edited, the user has to choose.
          expect(recordIn(mine, id) === null).toBe(recordIn(theirs, id) === null);
          continue;
        }
        // If this side left the item alone, the other version is expected, which equals the base
        // if nobody changed it.
        const expected = recordIn(my === was ? theirs : mine, id);
        // If one side deletes a frame, the items that the other side has moved into it stay on the board.
        if (!hasLostNode(expected))
          expect(valueFingerprint(recordIn(result.content, id))).toBe(valueFingerprint(expected));
      }
    }),
    { numRuns: 500 },
  );
  // Guards against a test that passes because nearly all of the 500 runs ended in a conflict or a
  // loop.
  expect(merges).toBeGreaterThan(20);
});
