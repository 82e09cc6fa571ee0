/**
 * Starts, retries and cancels AI runs, the same way for every tool: first a placeholder is saved on the board, then the job
 * is submitted. `results.ts` replaces the placeholder with the result.
 */
import type { Rect } from '../../../shared/board/geometry/rects.ts';
import type { PlainRecord } from '../../../shared/board/model.ts';
import type { AiSubmitResult } from '../../../shared/channels/ai.ts';
import { codedError, codeOf, messageOf } from '../../../shared/errors/codedError.ts';
import type { BoardAssets } from '../../board/assets/boardAssets.ts';
import { createBoardEdge } from '../../board/edges/boardEdges.ts';
import type { BoardEdit, OpenBoard } from '../../board/store/openBoard.ts';
import { currentExpectedUserId, invokeMain } from '../../bridge/index.ts';
import { textOf } from '../../locales/index.ts';
import { addToast } from '../../ui/index.ts';
import { SOURCE_MISSING } from '../tools/tool.ts';
import { type AiToolId, aiToolOf } from '../tools/tools.ts';
import { failureText } from './failures.ts';
import { aiJobs } from './jobs.ts';
import { teamScopeOf } from './teamScope.ts';
import { type Generation, type JobIds, newJobIds, newWaitingNode, readWaiting } from './waitingNode.ts';

export interface RunPlace {
  board: OpenBoard;
  assets: BoardAssets;
}

export interface AiRun extends RunPlace {
  tool: AiToolId;
  settings: PlainRecord;
  source?: Generation['source'];
  /** The position of the result, and its frame. */
  rect: Rect;
  parentId?: string | undefined;
}

/** Returns the id of the job, or null if the board is read-only. */
export async function startRun(run: AiRun): Promise<string | null> {
  const { board, tool, settings, source = null, rect, parentId } = run;
  const ownerUserId = currentExpectedUserId();
  if (!ownerUserId) return null;
  const ids = newJobIds();
  const generation = { tool, settings, source };
  const node = newWaitingNode({ ...ids, ownerUserId, generation, rect, parentId });
  const edits: BoardEdit[] = [{ type: 'nodes.add', nodes: [node] }];
  const isSourceThere = board.store.getState().content.nodes.some(({ id }) => id === source?.nodeId);
  if (source && isSourceThere) edits.push({ type: 'edges.add', edges: [createBoardEdge(source.nodeId, node.id)] });
  const placed = board.edit(edits, 'none');
  if (!placed.ok) {
    showRefusal('board_read_only', run);
    return null;
  }
  aiJobs.registerPendingJob({ id: ids.jobId, tempTaskId: ids.tempTaskId, boardId: board.boardId });
  // Wait for the local save: after a crash, a result without a placeholder could not be placed.
  await placed.receipt.savedLocally.catch((error) => console.warn('[ai] not kept here yet:', messageOf(error)));
  void submit(run, ids, generation, node.id, { isRetry: false });
  return ids.jobId;
}

async function submit(
  place: RunPlace,
  ids: JobIds,
  generation: Generation,
  nodeId: string,
  { isRetry }: { isRetry: boolean },
): Promise<void> {
  const { board, assets } = place;
  const { settings, source } = generation;
  let answer: AiSubmitResult;
  try {
    const expectedUserId = currentExpectedUserId() ?? '';
    const teamScope = teamScopeOf(board.boardId) ?? undefined;
    const request = { ...ids, boardId: board.boardId, expectedUserId, teamScope };
    const tool = aiToolOf(generation.tool);
    if (!tool) throw codedError('ai_tool_unknown');
    answer = await tool.submit({ request, settings, source, assets, invoke: invokeMain });
  } catch (error) {
    // If the source picture is missing, nothing was sent. After any other error, the server may have the job.
    const code = codeOf(error);
    answer = { success: false, error: code ?? messageOf(error), notAccepted: code === SOURCE_MISSING };
  }
  if (answer.success) return aiJobs.noteAccepted(ids.jobId);
  const reason = answer.code ?? answer.error;
  // The server may have the job from the first request, so a refused retry must not remove the placeholder.
  if (!answer.notAccepted || isRetry) return aiJobs.noteUnconfirmed(ids.jobId, reason);
  aiJobs.forget(ids.jobId);
  const node = board.store.getState().content.nodes.find(({ id }) => id === nodeId);
  if (!node) return;
  board.edit([{ type: 'nodes.remove', ids: [nodeId] }], 'none');
  showRefusal(reason, { ...place, ...runOf(node, generation) });
}

/** The server does not have the job, so it can be started again. */
function showRefusal(code: string, run: AiRun): void {
  addToast({
    type: 'error',
    title: textOf('activity:refused'),
    message: failureText(code),
    duration: 0,
    actions: [{ label: textOf('common:actions.retry'), onClick: () => void startRun(run) }],
  });
}

/** Submits the same job again if it is unknown whether the server has it. The job id prevents a second one. */
export async function retrySubmit(place: RunPlace, nodeId: string): Promise<void> {
  const node = place.board.store.getState().content.nodes.find(({ id }) => id === nodeId);
  const waiting = node && readWaiting(node);
  if (!waiting) return;
  const { jobId, tempTaskId, generation } = waiting;
  aiJobs.registerPendingJob({ id: jobId, tempTaskId, boardId: place.board.boardId });
  await submit(place, { jobId, tempTaskId }, generation, nodeId, { isRetry: true });
}

/** Starts a new job in the same place after a failure. */
export async function runAgain(place: RunPlace, nodeId: string): Promise<void> {
  const node = place.board.store.getState().content.nodes.find(({ id }) => id === nodeId);
  const waiting = node && readWaiting(node);
  if (!waiting) return;
  const run = { ...place, ...runOf(node, waiting.generation) };
  place.board.edit([{ type: 'nodes.remove', ids: [nodeId] }], 'none');
  await startRun(run);
}

/** The server decides whether the job can still be cancelled. */
export async function cancelRun({ board }: RunPlace, nodeId: string): Promise<void> {
  const node = board.store.getState().content.nodes.find(({ id }) => id === nodeId);
  const waiting = node && readWaiting(node);
  const expectedUserId = currentExpectedUserId();
  if (!waiting || !expectedUserId) return;
  const answer = await invokeMain('job:cancel', { expectedUserId, jobId: waiting.jobId }).catch(() => null);
  if (answer?.cancelled) board.edit([{ type: 'nodes.remove', ids: [nodeId] }], 'none');
  else if (answer && !('error' in answer)) addToast({ type: 'warning', message: textOf('activity:notCancelled') });
  else addToast({ type: 'warning', message: failureText(answer?.error ?? '') });
}

function runOf(
  { position, style, parentId }: { position: { x: number; y: number }; style?: PlainRecord; parentId?: string },
  { tool, settings, source }: Generation,
): Omit<AiRun, keyof RunPlace> {
  const rect = { ...position, width: Number(style?.width), height: Number(style?.height) };
  return { tool: tool as AiToolId, settings, source, rect, parentId };
}
