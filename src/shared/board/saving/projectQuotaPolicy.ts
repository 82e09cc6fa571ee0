/** Checks a folder of boards against optional limits. Without limits, every folder is valid. */
import { isRecord, type LooseRecord, recordOf } from '../../records/looseValues.ts';
import { isBoardBodyLoaded } from '../rows/boardBodyLoadState.ts';

/**
 * The type of the limits and their normalization both come from this list. A new limit also needs
 * an entry in CHECKS to have an effect.
 */
const LIMIT_KEYS = ['maxBoardsPerProject', 'maxNodesPerProject', 'maxNodesPerBoard', 'maxBoardPayloadBytes'] as const;

/** Null means that there is no limit. */
export type ProjectQuotaLimits = Readonly<Record<(typeof LIMIT_KEYS)[number], number | null>>;

export interface ProjectQuotaUsage {
  projectId: unknown;
  boardCount: number;
  nodeCount: number;
  maxNodesInBoard: number;
  maxNodesBoardId: unknown;
  /**
   * Null if the size wasn't measured because there is no limit for it.
   */
  maxBoardPayloadBytes: number | null;
  maxPayloadBoardId: unknown;
}

export interface ProjectQuotaViolation {
  code: string;
  metric: keyof ProjectQuotaUsage;
  actual: number;
  limit: number;
  boardId: unknown;
}

interface QuotaOptions {
  limits?: LooseRecord;
  previousProject?: LooseRecord | null;
  operation?: string;
  userId?: string | null;
}

export const DEFAULT_PROJECT_QUOTA_LIMITS: ProjectQuotaLimits = Object.freeze({
  maxBoardsPerProject: null,
  maxNodesPerProject: null,
  maxNodesPerBoard: null,
  maxBoardPayloadBytes: null,
});

/**
 * Each entry joins a number of the usage to its limit. board names the usage field that holds the
 * responsible board, or is null where the whole folder is counted.
 */
const CHECKS = [
  { code: 'project_board_limit_exceeded', metric: 'boardCount', limit: 'maxBoardsPerProject', board: null },
  { code: 'project_node_limit_exceeded', metric: 'nodeCount', limit: 'maxNodesPerProject', board: null },
  { code: 'board_node_limit_exceeded', metric: 'maxNodesInBoard', limit: 'maxNodesPerBoard', board: 'maxNodesBoardId' },
  {
    code: 'board_payload_limit_exceeded',
    metric: 'maxBoardPayloadBytes',
    limit: 'maxBoardPayloadBytes',
    board: 'maxPayloadBoardId',
  },
] as const;

/**
 * The order counts: the first field that is neither null nor undefined is used.
 */
const PAYLOAD_BYTES_FIELDS = [
  'payloadBytes',
  'payloadSizeBytes',
  'boardSizeBytes',
  'bodySizeBytes',
  'payload_bytes',
  'payload_size_bytes',
  'board_size_bytes',
  'body_size_bytes',
];

export function getDefaultProjectQuotaLimits(): ProjectQuotaLimits {
  return { ...DEFAULT_PROJECT_QUOTA_LIMITS };
}

export function normalizeProjectQuotaLimits(limits: LooseRecord = {}): ProjectQuotaLimits {
  return Object.fromEntries(LIMIT_KEYS.map((key) => [key, wholeSize(limits[key])])) as ProjectQuotaLimits;
}

/**
 * The new state alone decides about ok; previousProject just adds previousUsage and delta. With a
 * limit of 10 nodes per folder, a change from 12 to 11 is still a violation.
 */
export function evaluateProjectWriteQuota(project: LooseRecord, options: QuotaOptions = {}) {
  const limits = normalizeProjectQuotaLimits(options.limits);
  const usage = summarizeProjectQuotaUsage(project, limits);
  const diff = options.previousProject ? diffProjectQuotaUsage(options.previousProject, project, limits) : null;
  const violations = CHECKS.flatMap(({ code, metric, limit: limitKey, board }): ProjectQuotaViolation[] => {
    const limit = limits[limitKey];
    // The size is null only without a limit, and then the next line ignores this 0.
    const actual = usage[metric] ?? 0;
    // Reaching the limit is allowed: with a limit of 5, 5 boards pass and 6 don't.
    return limit !== null && actual > limit ? [{ code, metric, actual, limit, boardId: board && usage[board] }] : [];
  });
  return {
    ok: !violations.length,
    error: violations.length ? 'project_quota_exceeded' : null,
    operation: options.operation || 'writeProject',
    userId: options.userId || null,
    projectId: usage.projectId,
    limits,
    usage,
    previousUsage: diff?.previous ?? null,
    delta: diff?.delta ?? null,
    violations,
  };
}

export function diffProjectQuotaUsage(previousProject: LooseRecord, nextProject: LooseRecord, limits?: LooseRecord) {
  const previous = summarizeProjectQuotaUsage(previousProject, limits);
  const next = summarizeProjectQuotaUsage(nextProject, limits);
  const delta = {
    boardCount: next.boardCount - previous.boardCount,
    nodeCount: next.nodeCount - previous.nodeCount,
  };
  return { previous, next, delta };
}

export function summarizeProjectQuotaUsage(project: LooseRecord, limits?: LooseRecord): ProjectQuotaUsage {
  // The limits may arrive raw or already normalized; normalizing them a second time changes
  // nothing.
  const payloadLimit = normalizeProjectQuotaLimits(limits).maxBoardPayloadBytes;
  const boards = activeBoards(project);
  const nodes = largest(boards, countBoardNodes);
  // Measuring the size is slow, so it is only done if there is a limit.
  const payload =
    payloadLimit === null ? null : largest(boards, (board) => estimateBoardPayloadBytes(board, payloadLimit));
  return {
    projectId: recordOf(project).id ?? null,
    boardCount: boards.length,
    nodeCount: nodes.total,
    maxNodesInBoard: nodes.size,
    maxNodesBoardId: nodes.boardId,
    maxBoardPayloadBytes: payload?.size ?? null,
    maxPayloadBoardId: payload?.boardId ?? null,
  };
}

/**
 * Boards without an id or with a deletion time in either spelling don't count, and a project
 * without a list of boards has none.
 */
function activeBoards(project: LooseRecord): LooseRecord[] {
  const { boards } = recordOf(project);
  return (Array.isArray(boards) ? boards.filter(isRecord) : []).filter(
    (board) => board.id && !board.deleted_at && !board.deletedAt,
  );
}

/** Returns the first of the largest boards, or null if all of them are empty. */
function largest(boards: readonly LooseRecord[], sizeOf: (board: LooseRecord) => number) {
  const result: { size: number; boardId: unknown; total: number } = { size: 0, boardId: null, total: 0 };
  for (const board of boards) {
    const size = sizeOf(board);
    result.total += size;
    // The strict comparison keeps the first board on a tie: sizes 3, 5 and 5 give the second
    // board, with a total of 13.
    if (size > result.size) Object.assign(result, { size, boardId: board.id });
  }
  return result;
}

/**
 * The list itself is counted if the body is loaded. Otherwise the stored number is used, where
 * negative values and text that isn't a number become 0.
 */
function countBoardNodes(board: LooseRecord): number {
  if (isBoardBodyLoaded(board) && Array.isArray(board.nodes)) return board.nodes.length;
  return Math.max(Number(board.node_count ?? board.nodeCount) || 0, 0);
}

/** Returns slightly more than the limit if the content can't be measured. */
function estimateBoardPayloadBytes(board: LooseRecord, payloadLimit: number): number {
  // If the first declared size is unusable, such as 'abc', the later fields aren't tried and the
  // content is measured instead.
  const declared = wholeSize(
    PAYLOAD_BYTES_FIELDS.map((field) => board[field]).find((value) => (value ?? null) !== null),
  );
  if (declared !== null) return declared;
  // With a limit of 1000 this gives 1001, so a board whose size is unknown is reported as a
  // violation instead of passing as small.
  if (!isBoardBodyLoaded(board)) return payloadLimit + 1;
  const { nodes, edges, drawStrokesMap, flowStrokes, globalReferences, objectAnalysis } = board;
  try {
    const text = JSON.stringify({
      nodes: nodes || [],
      edges: edges || [],
      drawStrokesMap: drawStrokesMap || {},
      flowStrokes: flowStrokes || [],
      globalReferences: globalReferences || [],
      objectAnalysis: objectAnalysis || {},
    });
    // Counts UTF-8 bytes, not characters: 문 has length 1 but takes 3 bytes.
    return new TextEncoder().encode(text).length;
  } catch {
    // Content that isn't plain data can't be saved anyway, and the quota isn't the reason.
    return 0;
  }
}

function wholeSize(value: unknown): number | null {
  // The empty text has to be caught first, since Number('') is 0 and would turn a missing limit
  // into a limit of zero. A real 0 stays a valid limit, 12.7 becomes 12 and -1 becomes null.
  if (value === null || value === undefined || value === '') return null;
  const size = Math.floor(Number(value));
  return Number.isFinite(size) && size >= 0 ? size : null;
}
