/** Board rows as the screens hold them: with a body, or as the metadata that lists bring. */

import { cloneBoardList, cloneBoardRecord } from '../../../shared/board/content/plainValues.ts';
import type { BoardEdge, BoardNode } from '../../../shared/board/model.ts';
import { collectThumbnailAssets } from '../../../shared/board/nodes/mediaKinds.ts';
import { healParents } from '../../../shared/board/nodes/nodeTree.ts';
import type { BoardRecord, ProjectRecord } from '../../../shared/board/records.ts';
import {
  hasBoardBodyFields,
  isBoardBodyLoaded,
  stripBoardBodyFields,
} from '../../../shared/board/rows/boardBodyLoadState.ts';
import { normalizeBoardRevision } from '../../../shared/board/rows/boardRevision.ts';
import { isRecord, type LooseRecord } from '../../../shared/records/looseValues.ts';

const UNTITLED = 'Untitled';
const ASSET_ID = /^[0-9a-f]{64}$/;

/** Characters that are safe in every id rule of the server. */
export function createBoardId(): string {
  return `board_${crypto.randomUUID().replaceAll('-', '')}`;
}

export function normalizeBoardRecord(input: LooseRecord = {}): BoardRecord {
  const identity = {
    id: String(input.id || createBoardId()),
    name: String(input.name || UNTITLED),
    unsaved: Boolean(input.unsaved),
    updatedAt: timeOf(input.updatedAt),
  };
  if (!isBoardBodyLoaded(input)) return { ...stripBoardBodyFields(input), ...identity, bodyLoaded: false };
  return pruneBoardNodes({
    ...input,
    ...identity,
    bodyLoaded: true,
    nodes: listOf(input.nodes),
    edges: listOf(input.edges),
    flowStrokes: cloneBoardList(input.flowStrokes),
    globalReferences: cloneBoardList(input.globalReferences),
    drawStrokesMap: cloneBoardRecord(input.drawStrokesMap),
    objectAnalysis: cloneBoardRecord(input.objectAnalysis),
    planning: cloneBoardRecord(input.planning),
  });
}

/** Takes out what no canvas could show: nodes without a kind, edges that lost an end, parents that are gone. */
export function pruneBoardNodes<Board extends BoardRecord>(board: Board): Board {
  if (!isBoardBodyLoaded(board)) return board;
  const nodes = listOf(board.nodes) as BoardNode[];
  const edges = listOf(board.edges) as unknown as BoardEdge[];
  const sound = nodes.filter(({ id, type }) => Boolean(id && type));
  const kept = healParents(sound);
  const ids = new Set(kept.map(({ id }) => id));
  const keptEdges = edges.filter(({ source, target }) => ids.has(source) && ids.has(target));
  const isWhole =
    kept.length === nodes.length &&
    keptEdges.length === edges.length &&
    kept.every((node, position) => node === nodes[position]);
  return isWhole ? board : { ...board, nodes: kept, edges: keptEdges, updatedAt: Date.now() };
}

/** A list brings only metadata; a body that this window holds stays with the row that it belongs to. */
export function restoreCachedBoardBody(
  record: BoardRecord,
  cache: ReadonlyMap<string, BoardRecord>,
  { excludeBoardIds = [] }: { excludeBoardIds?: readonly string[] } = {},
): BoardRecord {
  if (isBoardBodyLoaded(record)) return record;
  const metadata = { ...stripBoardBodyFields(record), bodyLoaded: false };
  if (record.bodyAuthority === 'remote' || excludeBoardIds.includes(record.id)) return metadata;
  const cached = cache.get(record.id);
  if (!cached || !isBodyOf(cached, metadata)) return metadata;
  const lifecycleVersion = cached.lifecycleVersion ?? (cached.lifecycle_version as number | undefined) ?? null;
  return { ...cached, ...metadata, lifecycleVersion, bodyLoaded: true };
}

/** Only a body of the very revision: with a newer one it would be saved over newer work. */
function isBodyOf(cached: BoardRecord, metadata: BoardRecord): boolean {
  if (!isBoardBodyLoaded(cached) || !hasBoardBodyFields(cached)) return false;
  const revision = normalizeBoardRevision(cached.revision);
  return revision !== null && revision === normalizeBoardRevision(metadata.revision);
}

export interface ReplacedBoard {
  projects: readonly ProjectRecord[];
  board: BoardRecord | null;
  found: boolean;
}

export function replaceBoardInProjects(
  projects: readonly ProjectRecord[],
  board: Partial<BoardRecord> | null | undefined,
): ReplacedBoard {
  const boardId = board?.id;
  if (!boardId) return { projects, board: null, found: false };
  let merged: BoardRecord | null = null;
  const next = projects.map((project) => {
    if (!project.boards.some(({ id }) => id === boardId)) return project;
    const boards = project.boards.map((stored) => {
      if (stored.id !== boardId) return stored;
      merged = mergeBoardRecords(stored, board);
      return merged;
    });
    return { ...project, boards };
  });
  return { projects: merged ? next : projects, board: merged, found: merged !== null };
}

/** News without a body leaves the body alone. */
function mergeBoardRecords(stored: BoardRecord, news: Partial<BoardRecord>): BoardRecord {
  if (hasBoardBodyFields(news) && isBoardBodyLoaded(news)) return { ...stored, ...news, bodyLoaded: true };
  const { bodyLoaded: _, ...metadata } = stripBoardBodyFields(news);
  return { ...stored, ...metadata };
}

/** The picture of a row in lists: the chosen one, else the first that its board shows. */
export function resolveBoardThumbnailAssetId(board: BoardRecord): string | null {
  const chosen = [board.thumbnailAssetId, board.thumbnail_asset_id, board.thumbnail].find(isAssetId);
  if (chosen) return chosen;
  if (!isBoardBodyLoaded(board)) return isAssetId(board.catalogThumbnailAssetId) ? board.catalogThumbnailAssetId : null;
  return collectThumbnailAssets(listOf(board.nodes)).assetIds.find(isAssetId) ?? null;
}

function isAssetId(value: unknown): value is string {
  return typeof value === 'string' && ASSET_ID.test(value);
}

function listOf(value: unknown): LooseRecord[] {
  return Array.isArray(value) ? value.filter(isRecord) : [];
}

/** Times come as text or as milliseconds, and stay as they came where they can be read. */
function timeOf(value: unknown): string | number | null {
  if (typeof value === 'number') return Number.isFinite(value) ? value : null;
  return typeof value === 'string' && !Number.isNaN(Date.parse(value)) ? value : null;
}
