/** Finds all assets that a board uses, and where it uses them. */

import { listFrom, recordFrom, referencePath, visitFields } from '../../assets/assetFields.ts';
import type { BoardRefType } from '../../assets/assetReferenceTypes.ts';
import { firstPresent, isRecord, type LooseRecord, recordOf, textOf } from '../../records/looseValues.ts';
import { assetIdKeys, assetIdListKeys } from './boardAssetReferenceKeys.ts';

export interface BoardAssetReferenceEntry {
  source: 'thumbnail' | 'node' | 'global_reference' | 'object_analysis';
  refType: BoardRefType;
  refId: string;
  /** Missing for assets of the thumbnail and the object analysis. */
  nodeId?: string | null;
  assetId: string;
  /** The path of the field within the node, the global reference or the analysis. */
  path: string;
}

type Holder = Pick<BoardAssetReferenceEntry, 'source' | 'refType' | 'refId' | 'nodeId'>;

export const ASSET_ID_KEYS: ReadonlySet<string> = new Set(assetIdKeys);
export const ASSET_ID_LIST_KEYS: ReadonlySet<string> = new Set(assetIdListKeys);

/**
 * The paths of the main asset of a node or global reference. For these, the reference id is just the id of the node or
 * entry.
 */
const OWN_ASSET_PATHS: Readonly<Record<string, readonly string[]>> = {
  node: ['assetId', 'data.assetId'],
  global_reference: ['assetId', 'asset_id', 'data.assetId'],
};
const MAX_REF_PATH_LENGTH = 160;

/** Accepts a board record or a row of the local table. Returns asset ids, or with `withEntries` also their places. */
export function collectBoardAssetIds(board: unknown, options: { withEntries: true }): BoardAssetReferenceEntry[];
export function collectBoardAssetIds(board: unknown, options?: { withEntries?: false }): string[];
export function collectBoardAssetIds(board: unknown, { withEntries = false } = {}) {
  const entries = entriesOf(recordOf(board));
  return withEntries ? entries : [...new Set(entries.map(({ assetId }) => assetId))];
}

/** Adds all asset ids in the value to the set. Returns how many of them are new. */
export function collectAssetIdsDeep(value: unknown, usedSet: Set<string>): number {
  const before = usedSet.size;
  visitAssetIds(value, (assetId) => usedSet.add(assetId));
  return usedSet.size - before;
}

function entriesOf(board: LooseRecord): BoardAssetReferenceEntry[] {
  const boardId = textOf(firstPresent(board.id, board.boardId, board.board_id)) || 'unknown';
  const entries: BoardAssetReferenceEntry[] = [];
  const seen = new Set<string>();

  const collect = (holder: Holder, value: unknown): void =>
    visitAssetIds(value, (assetId, path) => {
      const key = JSON.stringify([assetId, holder.refType, holder.refId, path]);
      if (seen.has(key)) return;
      seen.add(key);
      entries.push({ ...holder, refId: refIdAt(holder, path), assetId, path });
    });

  const thumbnail = textOf(firstPresent(board.thumbnailAssetId, board.thumbnail_asset_id, board.thumbnail));
  if (thumbnail) {
    const refId = `board:${boardId}:thumbnail`;
    entries.push({
      source: 'thumbnail',
      refType: 'board_thumbnail',
      refId,
      assetId: thumbnail,
      path: 'thumbnail_asset_id',
    });
  }
  for (const [index, node] of listFrom(firstPresent(board.nodes, board.nodes_json)).entries()) {
    const nodeId = idIn(node, ['id', 'nodeId', 'data.id', 'data.nodeId']) || `node-${index}`;
    collect({ source: 'node', refType: 'board_node', refId: `board:${boardId}:node:${nodeId}`, nodeId }, node);
  }
  for (const [index, entry] of listFrom(firstPresent(board.globalReferences, board.global_references_json)).entries()) {
    const key = idIn(entry, ['id', 'nodeId', 'node_id', 'assetId', 'asset_id', 'data.assetId']) || `global-${index}`;
    const nodeId = idIn(entry, ['nodeId', 'node_id', 'id']) || null;
    const refId = `board:${boardId}:global:${key}`;
    collect({ source: 'global_reference', refType: 'board_global_reference', refId, nodeId }, entry);
  }
  collect(
    { source: 'object_analysis', refType: 'board_object_analysis', refId: `board:${boardId}:objectAnalysis` },
    recordFrom(firstPresent(board.objectAnalysis, board.object_analysis_json)),
  );
  return entries;
}

function visitAssetIds(value: unknown, found: (assetId: string, path: string) => void): void {
  visitFields(value, (key, field, path) => {
    if (!ASSET_ID_KEYS.has(key) && !ASSET_ID_LIST_KEYS.has(key)) return;
    const candidates = Array.isArray(field) ? field.map((item, index) => [item, `${path}.${index}`]) : [[field, path]];
    for (const [candidate, at] of candidates) {
      const assetId = textOf(candidate);
      if (assetId) found(assetId, at);
    }
  });
}

function refIdAt({ source, refId }: Holder, path: string): string {
  if (OWN_ASSET_PATHS[source]?.includes(path)) return refId;
  return `${refId}:${referencePath(path).slice(0, MAX_REF_PATH_LENGTH)}`;
}

function idIn(value: unknown, fields: readonly string[]): string {
  if (!isRecord(value)) return '';
  const data = recordOf(value.data);
  const read = (field: string) => (field.startsWith('data.') ? data[field.slice('data.'.length)] : value[field]);
  return textOf(firstPresent(...fields.map(read)));
}
