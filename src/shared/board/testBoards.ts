/** Boards and random edits for tests. They use only a few ids, so that edits often affect the same records. */
import * as fc from 'fast-check';
import { toBoardContent } from './content/storedForm.ts';
import type { BoardCommand, BoardContent, BoardEdge, BoardNode, PlainRecord } from './model.ts';

export const BOARD_ID = 'board_1';

/**
 * Fields in `more` replace the defaults whole, so passing `data` drops the empty record instead of
 * merging into it.
 */
export function node(id: string, more: Partial<BoardNode> = {}): BoardNode {
  return { id, type: 'textNode', position: { x: 0, y: 0 }, data: {}, ...more };
}

/**
 * The ends are plain ids that nothing here checks, so an edge may name a node that the board
 * lacks.
 */
export function edge(id: string, source: string, target: string): BoardEdge {
  return { id, source, target };
}

export function board(parts: Partial<BoardContent> = {}): BoardContent {
  return toBoardContent(parts);
}

/** Contains enough records that most random edits change something. */
export const fullBoard = board({
  nodes: [
    node('n1', { type: 'frameNode', position: { x: 7, y: 3 } }),
    node('n2', { parentId: 'n1', data: { label: 'a' } }),
    node('n3', { data: { label: 'b', color: 'red' } }),
    node('n4', { style: { color: 'a' } }),
  ],
  edges: [edge('e1', 'n2', 'n3'), edge('e2', 'n3', 'n4')],
  flowStrokes: [{ id: 's1' }, { id: 's2' }],
  planning: { label: 1 },
});

/**
 * The full board has no n5, so a command can add a new node, collide with an existing one, or name
 * one that is missing.
 */
const nodeId = fc.constantFrom('n1', 'n2', 'n3', 'n4', 'n5');
/**
 * The full board lacks e3 for the same reason.
 */
const edgeId = fc.constantFrom('e1', 'e2', 'e3');
const value: fc.Arbitrary<PlainRecord[string]> = fc.constantFrom('a', 'b', 1, null, true, { deep: [1] });
const fields = fc.dictionary(fc.constantFrom('label', 'color', 'locked'), value, { maxKeys: 2 });
const position = fc.record({ x: fc.integer({ min: -9, max: 9 }), y: fc.integer({ min: -9, max: 9 }) });
/**
 * Without required keys, a patch can hold any subset of these fields, even none. The parent is
 * drawn freely: n1 may be put under n2, which is already inside n1, or under itself.
 */
const patch = fc.record(
  { position, style: fields, data: fields, parentId: nodeId, zIndex: fc.integer({ min: 0, max: 3 }) },
  { requiredKeys: [] },
);
/**
 * Paths with a dot reach into `data` or `style`. The same patch may set `data.label` and also
 * remove it.
 */
const removal = fc.subarray(['data.label', 'data.color', 'style.color', 'zIndex', 'parentId'], { maxLength: 2 });
/**
 * Both ids are in the full board, so adding a stroke to it repeats an id unless an earlier command
 * removed that stroke.
 */
const stroke = fc.record({ id: fc.constantFrom('s1', 's2'), width: fc.integer({ min: 1, max: 4 }) });

/**
 * The conditional type applies `Omit` to each command of the union separately. Applied to the
 * union as a whole, it would keep only the fields that all commands share and lose those such as
 * `nodes` or `patches`.
 */
type Body<Command> = Command extends unknown ? Omit<Command, 'commandId'> : never;

/**
 * An added node gets the `parentId` key only if a parent was drawn, so the key is never present
 * with the value undefined. `shared.set` appears twice because `globalReferences` is given a list,
 * while the other two fields are given records.
 */
const command = fc.oneof<fc.Arbitrary<Body<BoardCommand>>[]>(
  fc.record({
    type: fc.constant('nodes.add' as const),
    nodes: fc
      .record({ id: nodeId, position, data: fields, parentId: fc.option(nodeId, { nil: undefined }) })
      .map(({ parentId, ...rest }) => [node(rest.id, { ...rest, ...(parentId && { parentId }) })]),
  }),
  fc.record({
    type: fc.constant('nodes.patch' as const),
    patches: fc.array(fc.record({ id: nodeId, set: patch as fc.Arbitrary<PlainRecord>, remove: removal }), {
      maxLength: 2,
    }),
  }),
  fc.record({ type: fc.constant('nodes.remove' as const), ids: fc.uniqueArray(nodeId, { maxLength: 3 }) }),
  fc.record({
    type: fc.constant('edges.add' as const),
    edges: fc.tuple(edgeId, nodeId, nodeId).map(([id, source, target]) => [edge(id, source, target)]),
  }),
  fc.record({
    type: fc.constant('edges.patch' as const),
    patches: fc.record({ id: edgeId, set: fc.record({ target: nodeId, data: fields }) }).map((one) => [one]),
  }),
  fc.record({ type: fc.constant('edges.remove' as const), ids: fc.tuple(edgeId) }),
  fc.record({ type: fc.constant('strokes.add' as const), strokes: fc.tuple(stroke) }),
  fc.record({ type: fc.constant('strokes.remove' as const), ids: fc.constant(['s1']) }),
  fc.record({ type: fc.constant('planning.set' as const), planning: fields }),
  fc.record({
    type: fc.constant('shared.set' as const),
    field: fc.constantFrom('drawStrokesMap' as const, 'objectAnalysis' as const),
    value: fields,
  }),
  fc.record({
    type: fc.constant('shared.set' as const),
    field: fc.constant('globalReferences' as const),
    value: fc.array(value, { maxLength: 2 }),
  }),
);

/** Random commands. Some of them are invalid on purpose. */
export const commands: fc.Arbitrary<BoardCommand[]> = fc
  .array(command, { minLength: 1, maxLength: 4 })
  .map((bodies) => bodies.map((body, index) => ({ commandId: `c${index}`, ...body }) as BoardCommand));
