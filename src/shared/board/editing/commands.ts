/**
 * All changes to a board go through these commands: content and commands in, new content out. An envelope is applied
 * completely or not at all. Records that aren't changed stay the same objects.
 */
import type { ProjectId } from '../../ids.ts';
import { isRecord } from '../../records/looseValues.ts';
import { cloneBoardList, cloneBoardRecord, isPlainRecord, isSameValue } from '../content/plainValues.ts';
import { isBoundedId, isOwnDocument, refersOnlyToBoard } from '../content/recordRules.ts';
import { normalizeBoardEdge, normalizeBoardNode, normalizeFlowStroke } from '../content/storedForm.ts';
import type {
  BoardCommand,
  BoardContent,
  BoardEdge,
  BoardNode,
  CommitRefusal,
  PlainRecord,
  PlainValue,
  RecordPatch,
} from '../model.ts';
import { NESTED_FIELDS } from '../nodes/nodeKinds.ts';
import { boardPositionOf, isInsideItself, parentsOf } from '../nodes/nodeTree.ts';
import { idsOf, keepsOrder, type StoredRecord } from './changes.ts';

/**
 * `commandId` is set if a single command was refused. It is missing if the list itself is invalid
 * or the envelope as a whole would reorder records.
 */
export type CommandOutcome =
  { ok: true; content: BoardContent } | { ok: false; reason: CommitRefusal; commandId?: string };

/**
 * Each command works on the result of the one before. The content passed in isn't modified, so a
 * refusal just drops `next` and needs no rollback. An empty list is accepted and returns the same
 * content.
 */
export function applyBoardCommands(
  content: BoardContent,
  commands: readonly BoardCommand[],
  boardId: ProjectId,
): CommandOutcome {
  if (!areValidCommands(commands)) return { ok: false, reason: 'board-mutation-invalid' };
  let next = content;
  for (const command of commands) {
    try {
      next = applyBoardCommand(next, command, boardId);
    } catch (error) {
      // Only a deliberate refusal becomes an outcome. Other errors are passed on to the caller.
      if (!(error instanceof CommandRefused)) throw error;
      return { ok: false, reason: error.reason, commandId: command.commandId };
    }
  }
  // Removing and adding a record again would change its position, which shared documents don't support.
  const isReordered = ([list]: (typeof ORDERED_LISTS)[number]) =>
    content[list] !== next[list] && !keepsOrder(idsOf(content[list]), idsOf(next[list]));
  // Compares the start and the end of the whole envelope, not single commands. If several lists
  // are reordered, the first one in `ORDERED_LISTS` gives the reason, such as
  // "unsupported-node-reorder".
  const [, label] = ORDERED_LISTS.find(isReordered) ?? [];
  return label ? { ok: false, reason: `unsupported-${label}-reorder` } : { ok: true, content: next };
}

/** Removes nodes and their edges. The content of a removed frame stays in place on the board. */
export function removeNodes(content: BoardContent, ids: Iterable<string>): BoardContent {
  // Contains the removed nodes too, because positions inside a removed frame can only be worked
  // out with that frame.
  const nodesById = new Map(content.nodes.map((node) => [node.id, node]));
  // Unknown ids drop out here. If none is left, the caller gets the same content object back.
  const removed = new Set([...ids].filter((id) => nodesById.has(id)));
  if (!removed.size) return content;
  const kept = content.nodes.filter(({ id }) => !removed.has(id));
  const edges = content.edges.filter(({ source, target }) => !removed.has(source) && !removed.has(target));
  return {
    ...content,
    nodes: kept.map((node) => {
      // Only direct content of a removed frame needs a new position. Nodes deeper inside keep
      // theirs, as their own frame stays and is moved for them.
      if (!node.parentId || !removed.has(node.parentId)) return node;
      const { parentId: _, ...fields } = node;
      // The node goes to a frame further up if one stays. With an outer frame at 100, 100, a
      // removed frame at 20, 20 in it and the node at 5, 5, the node is at 125, 125 on the board
      // and gets 25, 25 in the outer frame.
      const home = parentsOf(node, nodesById).find((parent) => !removed.has(parent.id));
      const { x, y } = boardPositionOf(node, nodesById);
      const origin = home ? boardPositionOf(home, nodesById) : { x: 0, y: 0 };
      const position = { x: x - origin.x, y: y - origin.y };
      return normalizeBoardNode({ ...fields, position, ...(home && { parentId: home.id }) });
    }),
    edges: edges.length === content.edges.length ? content.edges : edges,
  };
}

/**
 * The field of the content and the word for it in the reason of a refusal.
 */
const ORDERED_LISTS = [
  ['nodes', 'node'],
  ['edges', 'edge'],
  ['flowStrokes', 'stroke'],
] as const;

/**
 * Carries a refusal from the helpers up to `applyBoardCommands`, which turns it into an outcome.
 * This way the helpers can return plain lists.
 */
class CommandRefused extends Error {
  readonly reason: CommitRefusal;

  constructor(reason: CommitRefusal) {
    super(reason);
    this.reason = reason;
  }
}

/**
 * Takes `unknown` because the check must also hold for values that don't match their type. Ids
 * must be unique, as otherwise the id in a refusal could mean two commands.
 */
function areValidCommands(commands: unknown): boolean {
  return (
    Array.isArray(commands) &&
    commands.every((command) => isRecord(command) && isBoundedId(command.commandId)) &&
    new Set(commands.map(({ commandId }) => commandId)).size === commands.length
  );
}

/**
 * New and changed nodes and edges pass through `withNodes` and `withEdges`, which check their
 * references. Strokes and removed edges need no such check and use `withList`.
 */
function applyBoardCommand(content: BoardContent, command: BoardCommand, boardId: ProjectId): BoardContent {
  switch (command.type) {
    case 'nodes.add':
      return withNodes(content, addNodes(content.nodes, command.nodes, boardId));
    case 'nodes.patch':
      return withNodes(content, patchNodes(content.nodes, command.patches, boardId));
    case 'nodes.remove':
      return removeNodes(content, command.ids);
    case 'edges.add':
      return withEdges(content, addEdges(content.edges, command.edges, boardId));
    case 'edges.patch':
      return withEdges(content, patchEdges(content.edges, command.patches, boardId));
    case 'edges.remove':
      return withList(content, 'edges', removeRecords(content.edges, command.ids));
    case 'strokes.add':
      return withList(
        content,
        'flowStrokes',
        addRecords(content.flowStrokes, command.strokes.map(normalizeFlowStroke)),
      );
    case 'strokes.patch':
      return withList(content, 'flowStrokes', patchRecords(content.flowStrokes, command.patches, normalizeFlowStroke));
    case 'strokes.remove':
      return withList(content, 'flowStrokes', removeRecords(content.flowStrokes, command.ids));
    case 'planning.set':
      // The schedule is replaced as a whole, so a key that the command leaves out is gone
      // afterwards.
      refuseUnless(isPlainRecord(command.planning) && Object.keys(command.planning).every(isBoundedId));
      return withValue(content, 'planning', cloneBoardRecord(command.planning));
    case 'shared.set':
      return setShared(content, command.field, command.value);
    // Reached at run time by a type that the union doesn't know.
    default:
      throw new CommandRefused('board-mutation-invalid');
  }
}

function addNodes(nodes: readonly BoardNode[], added: readonly BoardNode[], boardId: ProjectId): readonly BoardNode[] {
  // A new node needs both coordinates, whereas a patch may contain just one of them. The check
  // comes before the nodes are normalized.
  const areValid = added.every(
    (node) => node.type && hasPlace(node.position) && refersOnlyToBoard(node, boardId) && isOwnDocument(node),
  );
  refuseUnless(areValid);
  return addRecords(nodes, added.map(normalizeBoardNode));
}

function patchNodes(
  nodes: readonly BoardNode[],
  patches: readonly RecordPatch[],
  boardId: ProjectId,
): readonly BoardNode[] {
  refuseUnless(patches.every(({ set }) => !set || (isValidMove(set.position) && refersOnlyToBoard(set, boardId))));
  return patchRecords(nodes, patches, (patched, current) => {
    // The rules for a document apply to the normalized result, not to the patch, since a patch may
    // hold only a part of it.
    const node = normalizeBoardNode(patched);
    // A document that was already invalid can still be moved.
    refuseUnless(node.type !== '' && (isOwnDocument(node) || !isOwnDocument(current)));
    return node;
  });
}

/**
 * Checks the frames of nodes that are new objects. That is enough because adding and patching
 * remove no nodes, and a new circle needs at least one changed node. Unchanged nodes must
 * therefore stay the same objects.
 */
function withNodes(content: BoardContent, nodes: readonly BoardNode[]): BoardContent {
  if (nodes === content.nodes) return content;
  const before = new Set(content.nodes.filter(({ parentId }) => parentId));
  const inFrames = nodes.filter((node) => node.parentId && !before.has(node));
  if (inFrames.length) {
    // Built from the new list, so a frame and its content can be added by one command in either
    // order.
    const nodesById = new Map(nodes.map((node) => [node.id, node]));
    refuseUnless(inFrames.every((node) => nodesById.has(String(node.parentId)) && !isInsideItself(node, nodesById)));
  }
  return { ...content, nodes };
}

function addEdges(edges: readonly BoardEdge[], added: readonly BoardEdge[], boardId: ProjectId): readonly BoardEdge[] {
  refuseUnless(added.every((edge) => refersOnlyToBoard(edge, boardId)));
  return addRecords(edges, added.map(normalizeBoardEdge));
}

function patchEdges(
  edges: readonly BoardEdge[],
  patches: readonly RecordPatch[],
  boardId: ProjectId,
): readonly BoardEdge[] {
  refuseUnless(patches.every(({ set }) => refersOnlyToBoard(set, boardId)));
  return patchRecords(edges, patches, normalizeBoardEdge);
}

function withEdges(content: BoardContent, edges: readonly BoardEdge[]): BoardContent {
  if (edges === content.edges) return content;
  const before = new Set(content.edges);
  // These are the nodes at this point of the envelope. A command that adds nodes must come before
  // the one that connects them.
  const nodeIds = new Set(content.nodes.map(({ id }) => id));
  const orphaned = edges.some((edge) => !before.has(edge) && !(nodeIds.has(edge.source) && nodeIds.has(edge.target)));
  if (orphaned) throw new CommandRefused('edge-orphan');
  return { ...content, edges };
}

/**
 * The field is checked at run time. `globalReferences` must be a list, the other two fields must
 * be plain records, and any other name is refused.
 */
function setShared(content: BoardContent, field: string, value: unknown): BoardContent {
  if (field === 'globalReferences') {
    refuseUnless(Array.isArray(value));
    return withValue(content, field, cloneBoardList(value));
  }
  refuseUnless(field === 'drawStrokesMap' || field === 'objectAnalysis');
  refuseUnless(isPlainRecord(value));
  return withValue(content, field as 'drawStrokesMap' | 'objectAnalysis', cloneBoardRecord(value));
}

type ListField = 'nodes' | 'edges' | 'flowStrokes';

/**
 * Comparing by identity is enough here, because the helpers for lists return the same array if
 * nothing has changed.
 */
function withList<Field extends ListField>(content: BoardContent, field: Field, list: BoardContent[Field]) {
  return list === content[field] ? content : { ...content, [field]: list };
}

function withValue<Field extends Exclude<keyof BoardContent, ListField>>(
  content: BoardContent,
  field: Field,
  value: BoardContent[Field],
): BoardContent {
  // Compares by value, since a copied value is a new object even if its content is the same.
  return isSameValue(value, content[field]) ? content : { ...content, [field]: value };
}

function addRecords<Item extends StoredRecord>(records: readonly Item[], added: readonly Item[]): readonly Item[] {
  if (!added.length) return records;
  const ids = new Set(records.map(({ id }) => id));
  for (const { id } of added) {
    refuseUnless(isBoundedId(id));
    if (ids.has(id)) throw new CommandRefused('record-exists');
    // Also catches an id that occurs twice among the added records.
    ids.add(id);
  }
  return [...records, ...added];
}

/**
 * Ids that aren't in the list are ignored, unlike in `patchRecords`, which refuses them.
 */
function removeRecords<Item extends StoredRecord>(records: readonly Item[], ids: readonly string[]): readonly Item[] {
  const removed = new Set(ids);
  const kept = records.filter(({ id }) => !removed.has(id));
  return kept.length === records.length ? records : kept;
}

function patchRecords<Item extends StoredRecord>(
  records: readonly Item[],
  patches: readonly RecordPatch[],
  normalize: (patched: unknown, current: Item) => Item,
): readonly Item[] {
  // One pass over the records finds the places of all patched ids. The places stay valid, because
  // patching neither moves nor removes records.
  const ids = new Set(idsOf(patches));
  const positions = new Map<string, number>();
  for (const [index, { id }] of records.entries()) if (ids.has(id)) positions.set(id, index);
  let next: Item[] | null = null;
  for (const patch of patches) {
    const position = positions.get(patch.id);
    // Reads from the copy once there is one, so a second patch for the same id builds on the
    // first.
    const current = position === undefined ? undefined : (next ?? records)[position];
    if (position === undefined || !current) throw new CommandRefused('record-missing');
    // A patch may repeat the id of its record, but not change or remove it. Otherwise `positions`
    // would no longer match.
    refuseUnless((patch.set?.id ?? patch.id) === patch.id && !patch.remove?.includes('id'));
    const patched = normalize(applyRecordPatch(current, patch), current);
    // Compares after normalizing, so a patch whose fields are all dropped counts as no change. The
    // list is copied at the first real change.
    if (isSameValue(patched, current)) continue;
    next ??= [...records];
    next[position] = patched;
  }
  return next ?? records;
}

/** Patches a record. Nested fields are changed key by key; "data.label" in `remove` refers to a single key. */
export function applyRecordPatch(record: StoredRecord, { set = {}, remove = [] }: RecordPatch): PlainRecord {
  // The copy keeps the old record intact. `remove` runs after `set`, so a key that is in both ends
  // up removed.
  const patched = { ...record } as PlainRecord;
  for (const [field, value] of Object.entries(set)) {
    const before = patched[field];
    // With `data` of label "A" and color "red", setting `data` to color "blue" keeps the label.
    // Without a record on both sides, the new value replaces the old one.
    patched[field] =
      NESTED_FIELDS.has(field) && isPlainRecord(before) && isPlainRecord(value)
        ? { ...before, ...cloneBoardRecord(value) }
        : value;
  }
  for (const name of remove) {
    // Only the first dot separates: "data.a.b" means the key "a.b" in `data`. If the field has no
    // nested keys, the whole name is taken as a field.
    const dot = name.indexOf('.');
    const field = dot < 0 ? name : name.slice(0, dot);
    const nested = patched[field];
    if (dot < 0 || !NESTED_FIELDS.has(field)) delete patched[name];
    else if (isPlainRecord(nested)) patched[field] = withoutKey(nested, name.slice(dot + 1));
  }
  return patched;
}

function withoutKey(record: { [key: string]: PlainValue }, key: string): PlainRecord {
  const { [key]: _, ...rest } = record;
  return rest;
}

/**
 * A missing position means that the patch doesn't move the node. Numbers in strings are refused,
 * as `Number.isFinite` doesn't convert.
 */
function isValidMove(position: unknown): boolean {
  return position === undefined || (isPlainRecord(position) && Object.values(position).every(Number.isFinite));
}

function hasPlace(position: unknown): boolean {
  return isPlainRecord(position) && Number.isFinite(position.x) && Number.isFinite(position.y);
}

/**
 * The `asserts` type lets the code after a call use the checked value without a cast, such as the
 * list in `setShared`.
 */
function refuseUnless(condition: boolean): asserts condition {
  if (!condition) throw new CommandRefused('board-mutation-invalid');
}
