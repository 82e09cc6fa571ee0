/** The placeholder on the board for a running job, and the node that replaces it. */

import { cloneBoardRecord } from '../../../shared/board/content/plainValues.ts';
import type { Rect } from '../../../shared/board/geometry/rects.ts';
import type { BoardNode, PlainRecord, Size } from '../../../shared/board/model.ts';
import { fitAspectSize } from '../../../shared/board/nodes/placement.ts';
import { centerInPlaceholder } from '../../../shared/board/nodes/replacedPlaceholders.ts';
import type { RendererJob } from '../../../shared/channels/job.ts';
import { isRecord, recordOf, textOf } from '../../../shared/records/looseValues.ts';

/** The saved request. It contains everything that is needed to repeat it, also on another computer. */
export interface Generation {
  tool: string;
  settings: PlainRecord;
  source: { nodeId: string; assetId: string } | null;
}

/** Returns the same key for all runs with the same tool, settings and source. */
export function requestKeyOf({ tool, settings, source }: Partial<Generation>): string {
  return JSON.stringify([tool, settings, source]);
}

export interface JobIds {
  jobId: string;
  tempTaskId: string;
}

const TASK = 'task_';
const ELSEWHERE = 'run_';

export function newJobIds(kind: 'node' | 'elsewhere' = 'node'): JobIds {
  return { jobId: crypto.randomUUID(), tempTaskId: `${kind === 'node' ? TASK : ELSEWHERE}${crypto.randomUUID()}` };
}

/** Returns true if the job was started with a placeholder on a board. */
export function hadPlaceholder({ tempTaskId }: Pick<RendererJob, 'tempTaskId'>): boolean {
  return tempTaskId?.startsWith(TASK) === true;
}

/** Returns true if the result is not a new node on a board. */
export function isResultOffBoard({ tempTaskId }: Pick<RendererJob, 'tempTaskId'>): boolean {
  return tempTaskId?.startsWith(ELSEWHERE) === true;
}

export interface Waiting extends JobIds {
  ownerUserId: string;
  generation: Generation;
  /** The error of a failed job. */
  failure: string | null;
  /** True if the request could not be sent. Other people would otherwise wait for a result. */
  isUnsent: boolean;
  /** An ISO date; empty for placeholders of older versions. */
  startedAt: string;
}

export interface NewWaiting extends JobIds {
  ownerUserId: string;
  generation: Generation;
  /** The name of the result. Without it, users would see the server's name of the feature. */
  fileName?: string | null | undefined;
  rect: Rect;
  parentId?: string | undefined;
}

export function newWaitingNode(waiting: NewWaiting): BoardNode {
  const { jobId, tempTaskId, ownerUserId, generation, fileName, rect, parentId } = waiting;
  const { tool, settings, source } = generation;
  return {
    id: `media_${crypto.randomUUID()}`,
    type: 'mediaNode',
    position: { x: Math.round(rect.x), y: Math.round(rect.y) },
    style: { width: Math.round(rect.width), height: Math.round(rect.height) },
    data: {
      isGhost: true,
      taskId: tempTaskId,
      jobId,
      ownerUserId,
      startedAt: new Date().toISOString(),
      generation: { tool, settings },
      ...(fileName && { fileName }),
      ...(source && { sourceNodeId: source.nodeId, sourceAssetId: source.assetId }),
      locked: false,
    },
    ...(parentId && { parentId }),
  };
}

/** Returns null for all other nodes. */
export function readWaiting({ type, data }: BoardNode): Waiting | null {
  const [jobId, tempTaskId, generation] = [textOf(data.jobId), textOf(data.taskId), readGeneration(data)];
  if (type !== 'mediaNode' || data.isGhost !== true || !jobId || !tempTaskId || !generation) return null;
  return {
    jobId,
    tempTaskId,
    ownerUserId: textOf(data.ownerUserId),
    generation,
    failure: textOf(data.failure) || null,
    isUnsent: data.isUnsent === true,
    startedAt: textOf(data.startedAt),
  };
}

/** Also works for finished pictures. */
export function readGeneration(data: PlainRecord): Generation | null {
  const { tool, settings } = recordOf(data.generation);
  if (typeof tool !== 'string' || !isRecord(settings)) return null;
  const [nodeId, assetId] = [textOf(data.sourceNodeId), textOf(data.sourceAssetId)];
  return { tool, settings: settings as PlainRecord, source: assetId ? { nodeId, assetId } : null };
}

/** Creates the node of the result at the current position of the placeholder, with the aspect ratio of the picture. */
export function resultNode(waiting: BoardNode, job: RendererJob, natural: Size | null): BoardNode | null {
  const asked = readWaiting(waiting);
  const assetId = job.resultAssetId ?? job.assetId;
  if (!asked || !assetId) return null;
  const { taskId: _, failure: __, startedAt: ___, isUnsent: ____, ...data } = waiting.data;
  const { label, historyId, historyType, feature, resultMime, mimeType, modelId, assetType, thumbnailAssetId } = job;
  const { jobId, tempTaskId } = asked;
  return {
    ...waiting,
    // The id of the placeholder can't be reused, because shared boards reject ids that were removed. The new id is
    // derived from the job, so that two computers create the same node.
    id: `media_${jobId}`,
    ...(natural && placeFor(waiting, natural)),
    data: {
      ...data,
      ...cloneBoardRecord(filled({ label, historyId, historyType, feature, modelId, assetType, thumbnailAssetId })),
      ...(natural && { width: natural.width, height: natural.height }),
      isGhost: false,
      placeholderId: waiting.id,
      assetId,
      mimeType: resultMime ?? mimeType ?? 'image/png',
      // The main process checks this before it allows the window to acknowledge the job.
      materializationCompletion: { version: 1, jobId, tempTaskId, resultAssetId: assetId },
    },
  };
}

function placeFor({ position, style }: BoardNode, natural: Size): Pick<BoardNode, 'position' | 'style'> {
  const [width, height] = [Number(style?.width), Number(style?.height)];
  const fitted = fitAspectSize({ width, height }, natural.width, natural.height);
  if (!fitted) return { position, ...(style && { style }) };
  // The node must stay within the placeholder, so that it doesn't overlap other nodes.
  const scale = Math.min(1, width / fitted.width, height / fitted.height);
  const size = { width: Math.round(fitted.width * scale), height: Math.round(fitted.height * scale) };
  return { position: centerInPlaceholder({ position, ...(style && { style }) }, size), style: { ...style, ...size } };
}

/** Returns the job that created the node; null if it is not an AI result. */
export function completedJobOf({ type, data }: BoardNode): string | null {
  const { version, jobId, tempTaskId, resultAssetId, ...others } = recordOf(data.materializationCompletion);
  const isFilled = textOf(jobId) && textOf(tempTaskId) && resultAssetId === data.assetId;
  // The main process accepts exactly these fields. With any other field, the job could never be acknowledged.
  const isSound = version === 1 && isFilled && Object.keys(others).length === 0;
  return type === 'mediaNode' && data.isGhost === false && isSound ? textOf(jobId) : null;
}

function filled(fields: Record<string, unknown>): Record<string, unknown> {
  return Object.fromEntries(Object.entries(fields).filter(([, value]) => value));
}
