/*
 * Checks the board commands and undo, partly on fixed boards and partly on random ones from
 * fast-check. The fixed tests send envelopes through `edited` and compare the result with expected
 * nodes and edges. The random tests turn two states of a board into a step with `describeStep` and
 * check what `revertStep` makes of it. The history tests record such pairs of states and then call
 * undo and redo. A change yields new content and leaves the old content as it was, so a test can
 * hold several states of one board side by side.
 */
import * as fc from 'fast-check';
import { expect, it } from 'vitest';
import { toBoardContent } from '../content/storedForm.ts';
import type { BoardCommand, BoardContent } from '../model.ts';
import { reparentPatches } from '../nodes/nodeTree.ts';
import { normalizeTable } from '../table/tableModel.ts';
import { BOARD_ID, board, commands, edge, fullBoard, node } from '../testBoards.ts';
import { applyBoardCommands } from './commands.ts';
import { createBoardHistory } from './history.ts';
import { describeStep, joinSteps, revertStep } from './steps.ts';

/** Applies the envelopes. Rejected ones leave the board unchanged. */
function edited(content: BoardContent, ...envelopes: readonly (readonly BoardCommand[])[]): BoardContent {
  // A refused envelope hands on the same object, so random sequences may contain refused commands
  // and a random "edit" may turn out to change nothing.
  return envelopes.reduce((current, envelope) => {
    const outcome = applyBoardCommands(current, envelope, BOARD_ID);
    return outcome.ok ? outcome.content : current;
  }, content);
}

/**
 * The position of `inner` is relative to its frame: 100 + 5 puts it at 105, 105 on the board.
 * Later tests rely on these numbers and on `a` being at index 2.
 */
const frame = node('frame', { type: 'frameNode', position: { x: 100, y: 100 } });
const inner = node('inner', { parentId: 'frame', position: { x: 5, y: 5 } });
const start = board({ nodes: [frame, inner, node('a'), node('b')], edges: [edge('ab', 'a', 'b')] });

// The second column is the command that must be refused. Its id is `c` in each row, because the
// expected outcome names the refused command.
it.each<[string, BoardCommand, string]>([
  ['a second node with the same id', { commandId: 'c', type: 'nodes.add', nodes: [node('a')] }, 'record-exists'],
  ['a patch for a missing node', { commandId: 'c', type: 'nodes.patch', patches: [{ id: 'x' }] }, 'record-missing'],
  ['an edge without a target', { commandId: 'c', type: 'edges.add', edges: [edge('e', 'a', 'x')] }, 'edge-orphan'],
  [
    'an invalid position',
    { commandId: 'c', type: 'nodes.patch', patches: [{ id: 'a', set: { position: { x: Number.NaN } } }] },
    'board-mutation-invalid',
  ],
  [
    'a frame inside its own node',
    { commandId: 'c', type: 'nodes.patch', patches: [{ id: 'frame', set: { parentId: 'inner' } }] },
    'board-mutation-invalid',
  ],
  [
    'a frame inside itself',
    { commandId: 'c', type: 'nodes.patch', patches: [{ id: 'frame', set: { parentId: 'frame' } }] },
    'board-mutation-invalid',
  ],
  [
    'a node of another board',
    { commandId: 'c', type: 'nodes.add', nodes: [node('x', { data: { boardId: 'board_2' } })] },
    'board-mutation-invalid',
  ],
])('rejects %s together with the whole envelope', (_case, command, reason) => {
  // This removal would succeed alone. It comes first so that there is already changed content to
  // discard when the second command is refused.
  const move: BoardCommand = { commandId: 'first', type: 'nodes.remove', ids: ['b'] };
  expect(applyBoardCommands(start, [move, command], BOARD_ID)).toEqual({ ok: false, reason, commandId: 'c' });
});

it('changes one node and keeps all other objects', () => {
  const label: BoardCommand = {
    commandId: 'c',
    type: 'nodes.patch',
    patches: [{ id: 'a', set: { data: { label: 'A' }, selected: true } }],
  };
  // The expected node has no `selected`, so the patch must lose that field on its way into the
  // board.
  const next = edited(start, [label]);
  expect(next.nodes[2]).toEqual(node('a', { data: { label: 'A' } }));
  // Counts the nodes that are new objects. A change that copied the other nodes as well would give
  // equal content but fail here.
  expect(next.nodes.filter((item) => !start.nodes.includes(item))).toHaveLength(1);
  expect(next.edges).toBe(start.edges);
  // Applying the same patch again must return the very same content object, not just an equal one.
  expect(edited(next, [label])).toBe(next);
});

it('removes characters that the server cannot store', () => {
  // Covers a NUL character and halves of surrogate pairs, in values, in a key and inside a list.
  // The three envelopes below take them in through three different commands.
  const [text, added] = ['a\0b \ud83d', node('new', { data: { label: 'a\0b', 'k\0': ['\udc00 '] } })];
  const next = edited(
    start,
    [{ commandId: 'add', type: 'nodes.add', nodes: [added] }],
    [{ commandId: 'patch', type: 'nodes.patch', patches: [{ id: 'a', set: { data: { text } } }] }],
    [{ commandId: 'plan', type: 'planning.set', planning: { notes: [{ text }] } }],
  );
  expect(next.nodes.find(({ id }) => id === 'new')?.data).toEqual({ label: 'ab', k: [' '] });
  expect(next.nodes.find(({ id }) => id === 'a')?.data).toEqual({ text: 'ab ' });
  expect(next.planning).toEqual({ notes: [{ text: 'ab ' }] });
});

it('keeps the content of a removed frame in place and removes edges with their nodes', () => {
  // `gone` isn't on the board and must be ignored, not refused. `inner` loses its frame and gets
  // its board position, and the edge `ab` goes with `a`.
  const next = edited(start, [{ commandId: 'c', type: 'nodes.remove', ids: ['frame', 'a', 'gone'] }]);
  expect(next.nodes).toEqual([node('inner', { position: { x: 105, y: 105 } }), node('b')]);
  expect(next.edges).toEqual([]);
});

it('moves nodes into and out of a frame without moving them on screen', () => {
  const into = edited(start, [
    { commandId: 'c', type: 'nodes.patch', patches: reparentPatches(start.nodes, ['a'], 'frame') },
  ]);
  // Node `a` was at 0, 0 on the board. Relative to the frame at 100, 100 this is -100, -100.
  expect(into.nodes[2]).toMatchObject({ parentId: 'frame', position: { x: -100, y: -100 } });
  const patches = reparentPatches(into.nodes, ['a', 'inner'], null);
  const out = edited(into, [{ commandId: 'c', type: 'nodes.patch', patches }]);
  expect(out.nodes[2]).toEqual(node('a'));
  // `inner` lies in `frame`, so putting the frame into it would close a circle. No patches are
  // expected for such a move.
  expect(reparentPatches(start.nodes, ['frame'], 'inner')).toEqual([]);
});

it('restores the same board after undo and redo', async () => {
  await fc.assert(
    fc.property(fc.array(commands, { maxLength: 6 }), commands, (past, envelope) => {
      const before = edited(fullBoard, ...past);
      const after = edited(before, envelope);
      // Nobody else has edited the board here, so undo must restore everything and skip nothing.
      // Redo is the same operation with the step from `after` to `undone`.
      const undone = revertStep(after, describeStep(before, after));
      expect(undone).toEqual({ content: before, skipped: [] });
      expect(revertStep(undone.content, describeStep(after, undone.content)).content).toEqual(after);
    }),
    { numRuns: 1000 },
  );
});

it('undoes two joined steps at once', async () => {
  await fc.assert(
    fc.property(commands, commands, (first, second) => {
      const between = edited(fullBoard, first);
      const after = edited(between, second);
      const joined = joinSteps(describeStep(fullBoard, between), describeStep(between, after));
      // `joinSteps` may return null, for example if the second envelope adds a record again that
      // the first one removed. There is nothing to compare then.
      if (joined) expect(revertStep(after, joined)).toEqual({ content: fullBoard, skipped: [] });
    }),
    { numRuns: 1000 },
  );
});

/**
 * Edges are left out, as the test below only uses pairs of steps that leave the edges unchanged.
 */
const idsOf = ({ nodes, flowStrokes }: BoardContent) => new Set([...nodes, ...flowStrokes].map(({ id }) => id));

it('undoes joined steps like single ones if others have edited the board in between', async () => {
  await fc.assert(
    fc.property(commands, commands, commands, (first, theirs, second) => {
      const mine = edited(fullBoard, first);
      const between = edited(mine, theirs);
      const after = edited(between, second);
      // The change from `mine` to `between` is in neither step, because it belongs to somebody
      // else. Joining therefore has to bridge a gap between the two.
      const steps = [describeStep(fullBoard, mine), describeStep(between, after)] as const;
      // Only typing, moving and adding are joined, and no new record has the id of an old one.
      const isJoined = steps[1].every(({ id, before, after }) => after && (before || !idsOf(fullBoard).has(id)));
      // A colleague's edge keeps a new node, and undo then treats its last changes differently.
      const joined = isJoined && between.edges === after.edges && mine.edges === between.edges && joinSteps(...steps);
      // Undoing the later step first and then the earlier one gives the result that the joined
      // step has to match.
      const single = revertStep(revertStep(after, steps[1]).content, steps[0]).content;
      if (joined) expect(revertStep(after, joined).content).toEqual(single);
    }),
    { numRuns: 1000 },
  );
});

it('always leaves a valid board after undo, whatever others have changed', async () => {
  await fc.assert(
    fc.property(
      fc.array(commands, { maxLength: 6 }),
      commands,
      fc.array(commands, { maxLength: 4 }),
      (past, mine, theirs) => {
        const before = edited(fullBoard, ...past);
        const after = edited(before, mine);
        // The step is described before the others' edits and reverted after them, so its records
        // may be changed or gone by then.
        const { content } = revertStep(edited(after, ...theirs), describeStep(before, after));
        // A board counts as valid if bringing it into its stored form changes nothing.
        expect(toBoardContent(content)).toEqual(content);
      },
    ),
    { numRuns: 1000 },
  );
});

const undo = (content: BoardContent, before: BoardContent, after: BoardContent) =>
  revertStep(content, describeStep(before, after));

it('undoes the size of an image only if nobody has cropped it since', () => {
  const withImage = (x: number, width: number, height: number) =>
    board({ nodes: [node('photo', { type: 'referenceNode', position: { x, y: 0 }, style: { width, height } })] });
  // The edit moves the image from x 300 to 0 and enlarges it from 300 by 200 to 600 by 400.
  // Somebody then cuts the height to 100, which matches neither size of the step.
  const [before, after, cropped] = [withImage(300, 300, 200), withImage(0, 600, 400), withImage(0, 600, 100)];
  expect(undo(after, before, after)).toEqual({ content: before, skipped: [] });
  // x stays 0 although nobody else has moved the image: its place belongs to its size, and only
  // `style` is reported.
  expect(undo(cropped, before, after)).toEqual({ content: cropped, skipped: [['nodes', 'photo', 'style']] });
});

it("keeps other people's edits and reports what was not undone", () => {
  const mine = edited(start, [
    {
      commandId: 'c',
      type: 'nodes.patch',
      patches: [{ id: 'a', set: { position: { x: 50, y: 0 }, data: { label: 'mine', color: 'red' } } }],
    },
    { commandId: 'd', type: 'nodes.add', nodes: [node('new'), node('tied')] },
  ]);
  // These edits meet the step in three ways: y and `color` are changed again, `label` is left
  // alone, and an edge now needs the node `tied`.
  const theirs = edited(mine, [
    {
      commandId: 'c',
      type: 'nodes.patch',
      patches: [{ id: 'a', set: { position: { x: 50, y: 9 }, data: { color: 'blue' } } }],
    },
    { commandId: 'd', type: 'edges.add', edges: [edge('theirs', 'b', 'tied')] },
  ]);
  const { content, skipped } = undo(theirs, start, mine);
  // `label` disappears, as only the step has set it. x stays 50, because a position is restored as
  // a whole or not at all. `new` is removed, but `tied` stays for its edge.
  expect(content.nodes.slice(2)).toEqual([
    node('a', { position: { x: 50, y: 9 }, data: { color: 'blue' } }),
    node('b'),
    node('tied'),
  ]);
  // The order is part of the check. `position` comes after `data` because merging a node moves it
  // behind the other fields, and added nodes are handled last.
  expect(skipped).toEqual([
    ['nodes', 'a', 'data', 'color'],
    ['nodes', 'a', 'position'],
    ['nodes', 'tied'],
  ]);
});

it('restores a deleted table row and deleted words after others have edited the same table and text', () => {
  const tableOf = (...texts: string[]) =>
    normalizeTable({ rows: texts.length, columns: 1, cells: texts.map((text) => text && { text }) });
  const withContent = (textHtml: string, ...texts: string[]) =>
    board({ nodes: [node('a', { data: { textHtml, table: tableOf(...texts) } })] });
  const before = withContent('Oak floor', 'Sofa', 'Lamp', 'Rug', '');
  const mine = withContent('', 'Sofa', 'Rug', '');
  // `Chair` goes into the third row here. It must be in the fourth after undo, when `Lamp` is back
  // above it.
  const theirs = withContent(' ok', 'Sofa', 'Rug', 'Chair');
  const undone = undo(theirs, before, mine).content;
  expect(undone).toEqual(withContent(' okOak floor', 'Sofa', 'Lamp', 'Rug', 'Chair'));
  // Undoing the undo is what redo does, and it must lead back to the others' version.
  expect(undo(undone, theirs, undone).content).toEqual(theirs);
});

it('restores a node to the board if its frame no longer exists', () => {
  const mine = edited(start, [{ commandId: 'c', type: 'nodes.remove', ids: ['inner'] }]);
  const theirs = edited(mine, [{ commandId: 'c', type: 'nodes.remove', ids: ['frame'] }]);
  // The step was described while the frame still existed, so it holds the board position 105, 105
  // that `inner` needs without it.
  expect(undo(theirs, start, mine).content.nodes).toContainEqual(node('inner', { position: { x: 105, y: 105 } }));
});

it('undoes the last edit, and not the images that have arrived since', () => {
  const history = createBoardHistory();
  const add = (id: string): BoardCommand[] => [{ commandId: id, type: 'nodes.add', nodes: [node(id)] }];
  const first = edited(start, add('first'));
  history.record(start, first, { merge: 'import' });
  const named = edited(first, [
    { commandId: 'c', type: 'nodes.patch', patches: [{ id: 'a', set: { data: { label: 'x' } } }] },
  ]);
  history.record(first, named);
  const all = edited(named, add('second'));
  // `second` joins the older entry of `first` instead of becoming the newest one. The label is
  // thus still the next change to undo.
  history.record(named, all, { merge: 'import', keepsRedo: true });
  // If undo returned null, the fallback would still have the label and fail the next check.
  const undone = history.undo(all, () => {})?.content ?? all;
  expect(undone).toEqual(edited(first, add('second')));
  // One more undo removes both imported nodes, because they share an entry.
  expect(history.undo(undone, () => {})?.content).toEqual(start);
});

it('undoes a whole word while others type in the same table or schedule, and keeps their words', () => {
  // Each word is both in a table cell and in a task, so one board checks the merging of node data
  // and of the schedule.
  const boardOf = (mine: string, theirs: string) =>
    board({
      nodes: [
        node('a', {
          data: { table: normalizeTable({ rows: 1, columns: 2, cells: [mine && { text: mine }, { text: theirs }] }) },
        }),
      ],
      planning: {
        ganttTasks: [
          { id: 'tiles', text: mine },
          { id: 'lamps', text: theirs },
        ],
      },
    });
  const history = createBoardHistory();
  const word = 'Sofa';
  for (let length = 1; length <= word.length; length += 1) {
    // The colleague's next letter is already in `before` and `after`. The second round starts from
    // "S" and "La" although the first ended with "S" and "L", so the steps don't follow on
    // directly but must still be joined.
    const theirs = 'Lamp'.slice(0, length);
    const [before, after] = [boardOf(word.slice(0, length - 1), theirs), boardOf(word.slice(0, length), theirs)];
    history.record(before, after, { merge: 'cell' });
  }
  // The colleague has typed on since the last recorded step. One undo must remove the four letters
  // of "Sofa" and nothing else.
  const undone = history.undo(boardOf('Sofa', 'Lamp and rug'), () => {});
  expect(undone?.content).toEqual(boardOf('', 'Lamp and rug'));
  expect(history.redo(boardOf('', 'Lamp and rug'), () => {})?.content).toEqual(boardOf('Sofa', 'Lamp and rug'));
});

it('joins steps with the same key and keeps the entry if writing fails', () => {
  const history = createBoardHistory();
  const typed = ['H', 'Hi', 'Hi!'].reduce((content, label) => {
    const set = { data: { label } };
    const next = edited(content, [{ commandId: 'c', type: 'nodes.patch', patches: [{ id: 'a', set }] }]);
    history.record(content, next, { merge: 'text:a' });
    return next;
  }, start);
  expect(history.undoEntries).toHaveLength(1);
  const failing = () => {
    throw new Error('full');
  };
  // The error must reach the caller, and the entry must survive it: the next undo still finds the
  // step.
  expect(() => history.undo(typed, failing)).toThrow('full');
  const undone = history.undo(typed, () => {});
  expect(undone?.content).toEqual(start);
  // The three changes were a single entry, so nothing is left to undo.
  expect(history.undo(start, () => {})).toBeNull();
  expect(history.redo(start, () => {})?.content).toEqual(typed);
});
