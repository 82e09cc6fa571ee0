/** Board rows in the project list, with their content or only with the metadata that the server lists. */

import { cloneBoardList, cloneBoardRecord } from '../../../shared/board/content/plainValues.ts';
import type { BoardEdge, BoardNode } from '../../../shared/board/model.ts';
import { collectThumbnailAssets } from '../../../shared/board/nodes/mediaKinds.ts';
import { repairParents } from '../../../shared/board/nodes/nodeTree.ts';
import type { BoardRecord, ProjectRecord } from '../../../shared/board/records.ts';
import {
  hasBoardBodyFields,
  isBoardBodyLoaded,
  stripBoardBodyFields,
} from '../../../shared/board/rows/boardBodyLoadState.ts';
import { normalizeBoardRevision } from '../../../shared/board/rows/boardRevision.ts';
import { isRecord, type LooseRecord, recordOf } from '../../../shared/records/looseValues.ts';
import { UNTITLED } from '../../../shared/records/untitled.ts';

const ASSET_ID = /^[0-9a-f]{64}$/;

/** Uses only characters that all id checks of the server accept. */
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

/** Removes broken entries: nodes without a type, edges without both ends, and references to missing parents. */
export function pruneBoardNodes<Board extends BoardRecord>(board: Board): Board {
  if (!isBoardBodyLoaded(board)) return board;
  const nodes = listOf(board.nodes) as BoardNode[];
  const edges = listOf(board.edges) as unknown as BoardEdge[];
  const sound = nodes.filter(({ id, type }) => Boolean(id && type));
  const kept = repairParents(sound);
  const ids = new Set(kept.map(({ id }) => id));
  const keptEdges = edges.filter(({ source, target }) => ids.has(source) && ids.has(target));
  const isWhole =
    kept.length === nodes.length &&
    keptEdges.length === edges.length &&
    kept.every((node, position) => node === nodes[position]);
  return isWhole ? board : { ...board, nodes: kept, edges: keptEdges, updatedAt: Date.now() };
}

/** Adds the loaded content of a board to a listed record, which has only metadata. */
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

/** The revisions must be equal. With a newer revision, outdated content could overwrite the server's version. */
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

/** Keeps the content if the update has only metadata. */
function mergeBoardRecords(stored: BoardRecord, news: Partial<BoardRecord>): BoardRecord {
  if (hasBoardBodyFields(news) && isBoardBodyLoaded(news)) return { ...stored, ...news, bodyLoaded: true };
  const { bodyLoaded: _, ...metadata } = stripBoardBodyFields(news);
  return { ...stored, ...metadata };
}

/** Returns the thumbnail for lists: the chosen image, otherwise the first one on the board. */
export function resolveBoardThumbnailAssetId(board: BoardRecord): string | null {
  const chosen = [board.thumbnailAssetId, board.thumbnail_asset_id, board.thumbnail].find(isAssetId);
  if (chosen) return chosen;
  if (!isBoardBodyLoaded(board)) return isAssetId(board.catalogThumbnailAssetId) ? board.catalogThumbnailAssetId : null;
  const nodes = listOf(board.nodes);
  // Lists show images without the rotation on the board. The server also prefers one that isn't rotated.
  const upright = nodes.filter(({ data }) => !recordOf(data).rotation);
  return collectThumbnailAssets([...upright, ...nodes]).assetIds.find(isAssetId) ?? null;
}

function isAssetId(value: unknown): value is string {
  return typeof value === 'string' && ASSET_ID.test(value);
}

function listOf(value: unknown): LooseRecord[] {
  return Array.isArray(value) ? value.filter(isRecord) : [];
}

/** Accepts text or milliseconds and returns the value unchanged, or null if it is invalid. */
function timeOf(value: unknown): string | number | null {
  if (typeof value === 'number') return Number.isFinite(value) ? value : null;
  return typeof value === 'string' && !Number.isNaN(Date.parse(value)) ? value : null;
}
