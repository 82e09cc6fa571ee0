/** Converts boards from the canvas or an older version to the stored form. */
import { isRecord, type LooseRecord, recordOf } from '../../records/looseValues.ts';
import type { BoardContent, BoardEdge, BoardNode, FlowStroke, Point } from '../model.ts';
import { CANVAS_ONLY_DATA_FIELDS, CANVAS_ONLY_EDGE_FIELDS, CANVAS_ONLY_NODE_FIELDS } from '../nodes/nodeKinds.ts';
import { repairParents } from '../nodes/nodeTree.ts';
import { cloneBoardList, cloneBoardRecord, cloneBoardValue, isPlainRecord } from './plainValues.ts';
import { withoutVersions } from './planningFields.ts';

/** Without the planning and the version, which are stored in the board record. */
export type BoardBodySaveForm = Omit<BoardContent, 'planning'>;

/** Returns valid content: ids are unique, edges have both ends, and parents exist and contain no cycles. */
export function toBoardContent(body: unknown): BoardContent {
  const source = recordOf(body);
  // Duplicates are removed first, so that the parents are repaired on a list with one node per id.
  const nodes = repairParents(uniqueRecords(source.nodes, normalizeBoardNode));
  // Edges are checked against the nodes that remain. An edge to a duplicated id stays valid,
  // because the first node with that id is kept.
  const nodeIds = new Set(nodes.map(({ id }) => id));
  return Object.freeze({
    nodes,
    edges: uniqueRecords(source.edges, normalizeBoardEdge).filter(
      (edge) => nodeIds.has(edge.source) && nodeIds.has(edge.target),
    ),
    flowStrokes: uniqueRecords(source.flowStrokes, normalizeFlowStroke),
    drawStrokesMap: cloneBoardRecord(source.drawStrokesMap),
    globalReferences: cloneBoardList(source.globalReferences),
    objectAnalysis: cloneBoardRecord(source.objectAnalysis),
    planning: withoutVersions(cloneBoardRecord(source.planning)),
  });
}

/**
 * Brings stored and live content to the same form for comparison. Unlike `toBoardContent`, it
 * keeps duplicates, dangling edges and broken parents, and it only copies the strokes. Missing or
 * invalid fields get empty values, so null and an empty list count as equal.
 */
export function toBoardBodySaveForm(body: unknown): BoardBodySaveForm {
  const { nodes, edges, flowStrokes, drawStrokesMap, globalReferences, objectAnalysis } = recordOf(body);
  return {
    nodes: Array.isArray(nodes) ? nodes.map(normalizeBoardNode) : [],
    edges: Array.isArray(edges) ? edges.map(normalizeBoardEdge) : [],
    drawStrokesMap: cloneBoardRecord(drawStrokesMap),
    flowStrokes: cloneBoardList(flowStrokes) as FlowStroke[],
    globalReferences: cloneBoardList(globalReferences),
    objectAnalysis: cloneBoardRecord(objectAnalysis),
  };
}

/** Returns whether the board has any content. An empty board may be deleted or replaced without asking. */
export function hasBoardContent(body: unknown): boolean {
  const { nodes, edges, flowStrokes, globalReferences, drawStrokesMap, objectAnalysis, planning } = recordOf(body);
  return (
    [nodes, edges, flowStrokes, globalReferences, drawStrokesMap, objectAnalysis].some(isFilled) ||
    Object.values(recordOf(planning)).some(isFilled)
  );
}

/**
 * The checked fields come after the spread, so they replace whatever the node contained. An
 * invalid style or an empty parentId is left out instead of being stored as an empty value. The
 * clone is frozen, so a cached node can't change later.
 */
export const normalizeBoardNode = cacheNormalized((node): BoardNode => {
  const { position, data, style, parentId, ...fields } = stripNodeCanvasState(node);
  return cloneBoardValue({
    ...fields,
    id: textOf(fields.id),
    type: textOf(fields.type),
    position: pointOf(position),
    ...(isPlainRecord(style) && { style }),
    data: isPlainRecord(data) ? data : {},
    ...(typeof parentId === 'string' && parentId && { parentId }),
  }) as BoardNode;
});

/**
 * Guarantees only that the ids are text. Whether both ends exist can't be seen from one edge, so
 * `toBoardContent` checks that.
 */
export const normalizeBoardEdge = cacheNormalized((edge): BoardEdge => {
  const fields = withoutKeys(recordOf(edge), CANVAS_ONLY_EDGE_FIELDS);
  const { id, source, target } = fields;
  return cloneBoardValue({
    ...fields,
    id: textOf(id),
    source: textOf(source),
    target: textOf(target),
  }) as BoardEdge;
});

export const normalizeFlowStroke = cacheNormalized((stroke): FlowStroke => {
  const fields = recordOf(stroke);
  return cloneBoardValue({ ...fields, id: textOf(fields.id) }) as FlowStroke;
});

/** Removes the fields that only the canvas uses. Everything else stays unchanged. */
export function stripNodeCanvasState(node: unknown): LooseRecord {
  // Works on copies and never changes the node passed in, which the canvas may still be using.
  const fields = withoutKeys(recordOf(node), CANVAS_ONLY_NODE_FIELDS);
  return isRecord(fields.data) ? { ...fields, data: withoutKeys(fields.data, CANVAS_ONLY_DATA_FIELDS) } : fields;
}

/** Caches normalized records, so that a change to one node doesn't process thousands of others. */
function cacheNormalized<Normal extends object>(normalize: (value: unknown) => Normal): (value: unknown) => Normal {
  // Contains results, not inputs: results are frozen, but an input could be changed later and must
  // be processed again. Callers therefore benefit only if they pass the returned records back in.
  // Each normalizer has its own set, so a normalized edge isn't accepted as a node. The references
  // are weak and don't keep deleted records in memory.
  const normal = new WeakSet<object>();
  return (value) => {
    if (typeof value === 'object' && value !== null && normal.has(value)) return value as Normal;
    const result = normalize(value);
    normal.add(result);
    return result;
  };
}

/** If several records have the same id, the first one is kept. */
function uniqueRecords<Item extends { id: string }>(values: unknown, normalize: (value: unknown) => Item): Item[] {
  // A Map keeps the order of insertion, so the records stay in the order of their first
  // occurrence.
  const records = new Map<string, Item>();
  for (const value of Array.isArray(values) ? values : []) {
    // Normalizing comes before the id check, because it removes null characters and can make two
    // different ids equal.
    const record = normalize(value);
    if (record.id && !records.has(record.id)) records.set(record.id, record);
  }
  return [...records.values()];
}

/**
 * Returns the same record if no key has to be removed, which avoids a copy.
 */
function withoutKeys(record: LooseRecord, keys: ReadonlySet<string>): LooseRecord {
  const entries = Object.entries(record);
  const kept = entries.filter(([key]) => !keys.has(key));
  return kept.length === entries.length ? record : Object.fromEntries(kept);
}

/**
 * Numbers and text don't count as content, only lists and records with at least one entry: [] is
 * empty, but [{}] is filled.
 */
function isFilled(value: unknown): boolean {
  return typeof value === 'object' && value !== null && Object.keys(value).length > 0;
}

function textOf(value: unknown): string {
  return typeof value === 'string' ? value : '';
}

function pointOf(value: unknown): Point {
  const { x, y } = recordOf(value);
  return { x: coordinateOf(x), y: coordinateOf(y) };
}

/**
 * Numeric text such as "5" isn't converted and also becomes 0. Without this, the clone would omit
 * NaN and leave a point without a coordinate.
 */
function coordinateOf(value: unknown): number {
  return typeof value === 'number' && Number.isFinite(value) ? value : 0;
}
