/**
 * Starts, retries and cancels AI runs in the same way for all tools. First, a placeholder is saved on the board, then
 * the job is submitted. `results.ts` replaces the placeholder with the result.
 */
import type { BoardNode, PlainRecord } from '../../../shared/board/model.ts';
import { messageOf } from '../../../shared/errors/codedError.ts';
import type { BoardAssets } from '../../board/assets/boardAssets.ts';
import { type PendingAddition, startAddition } from '../../board/clipboard/pendingAdditions.ts';
import { createBoardEdge } from '../../board/edges/boardEdges.ts';
import type { ReadableAssets } from '../../board/nodes/picture/readPicture.ts';
import type { BoardEdit, OpenBoard } from '../../board/store/openBoard.ts';
import { currentExpectedUserId, invokeMain } from '../../bridge/index.ts';
import { type TextKey, textOf } from '../../locales/index.ts';
import { openBoards } from '../../project/index.ts';
import { addToast, dismissToast } from '../../ui/index.ts';
import { placeAgain, placeUnseen } from '../board/places.ts';
import { isRunShown, repeatedJobOf } from '../kit/page/toolState.ts';
import { keepBoardOpen } from '../kit/page/useResultBoard.ts';
import { aiToolOf } from '../tools/registry.ts';
import { type NodeDestination, type RunDestination, destinationOf as registeredDestination } from './destinations.ts';
import { canRetry, failureText } from './failures.ts';
import { findItemRun, removeItemRun, saveRunInItem } from './itemRuns.ts';
import { aiJobs, FINISHED_STATUSES } from './jobs.ts';
import { boardOfRun, readSavedRun, type SavedRun, savedRuns } from './savedRuns.ts';
import { submitRun, withdrawUnsentRun } from './submitRun.ts';
import {
  type Generation,
  type JobIds,
  newJobIds,
  newWaitingNode,
  readWaiting,
  requestKeyOf,
  type Waiting,
} from './waitingNode.ts';

export interface AiRun {
  /** The id of the tool. */
  tool: string;
  /** Saved with the result, so that the run can be repeated. It must be plain data, with pictures as asset ids. */
  settings: PlainRecord;
  source?: Generation['source'];
  /** Reads the pictures that the run needs. */
  assets: ReadableAssets;
  destination: RunDestination;
  /** The failed item that is started again in its place. */
  failedItem?: FailedItem | undefined;
}

interface FailedItem {
  nodeId: string;
  failure: string;
}

/** Every run is paid for, but many people double-click buttons. A held Enter key also presses a button repeatedly. */
const REPEATED_PRESS_MS = 500;
let latestPress = { request: '', at: Number.NEGATIVE_INFINITY };

/**
 * Returns the job id, or null if the run could not be started or was just started by the same double-click.
 * `useRunState` returns its progress.
 */
export async function startRun(run: AiRun): Promise<string | null> {
  const press = { request: requestKeyOf(run), at: performance.now() };
  const isRepeated = press.request === latestPress.request && press.at - latestPress.at < REPEATED_PRESS_MS;
  latestPress = press;
  return isRepeated ? null : start(run);
}

async function start(run: AiRun): Promise<string | null> {
  const { tool, settings, source = null, assets, destination } = run;
  const generation = { tool, settings, source };
  // If the same run was refused before, its toast still offers a retry. The user would pay for the run twice.
  dismissToast(requestKeyOf(generation));
  if (destination.kind === 'node') return startOnBoard(run, generation, destination);
  if (!currentExpectedUserId()) return null;
  const ids = newJobIds('elsewhere');
  const saved: SavedRun = { ...ids, generation, destination };
  registerPending(saved);
  const submission = Promise.withResolvers<void>();
  const addition = letUndoCancelEdit(saved, submission.promise);
  // Saved first: without these records, the result could not be placed after a crash.
  await savedRuns.of(ids.jobId).write(saved);
  await saveRunInItem(saved);
  if (addition?.isCanceled()) {
    await discardRun(ids.jobId);
    submission.resolve();
    return null;
  }
  void submitElsewhere(saved, assets, { isRetry: false }).finally(submission.resolve);
  return ids.jobId;
}

/**
 * Does the same as `letUndoCancel` for a run that changes an item of a board, for example a new layer. Call it before the
 * run is saved. Otherwise, a quick undo would revert the edit before.
 */
function letUndoCancelEdit({ jobId, destination }: SavedRun, submitted: Promise<void>): PendingAddition | undefined {
  if (destination.kind !== 'feature' || destination.isUnseen) return;
  const board = openBoards.get(destination.boardId ?? '')?.board;
  // The project may have opened another of its boards. Undo there must not cancel a run that the user doesn't see.
  if (!board?.store.getState().content.nodes.some(({ id }) => id === destination.nodeId)) return;
  let wasAdded = false;
  /** Adding a finished layer takes seconds. */
  const isAdding = () => {
    wasAdded ||= board.history().undoEntries.some(({ mergeKey }) => mergeKey === jobId);
    return !wasAdded && aiJobs.get(jobId)?.status === 'success';
  };
  const addition = startAddition(board, {
    merge: jobId,
    isPending: () => isAdding() || !FINISHED_STATUSES.includes(aiJobs.get(jobId)?.status ?? 'cancelled'),
    async onCancel() {
      if (isAdding()) {
        const release = board.store.subscribe(() => {
          if (isAdding()) return;
          release();
          // The current edit must end first.
          queueMicrotask(addition.undoLatePart);
        });
        return;
      }
      if (withdrawUnsentRun(jobId)) return discardRun(jobId);
      await submitted;
      // The result is then only added to the history.
      if (aiJobs.get(jobId) && !(await cancelJob(jobId, 'activity:undoneTooLate'))) await discardRun(jobId);
    },
  });
  return addition;
}

async function submitElsewhere(
  run: SavedRun,
  assets: ReadableAssets,
  { isRetry }: { isRetry: boolean },
): Promise<void> {
  const { jobId, generation, destination } = run;
  const answer = await submitRun({ ...run, assets, boardId: boardOfRun(run), isRetry });
  if (answer.success) return aiJobs.noteAccepted(jobId);
  const reason = answer.code ?? answer.error;
  if (!answer.notAccepted || isRetry) return aiJobs.noteUnconfirmed(jobId, reason);
  const job = aiJobs.get(jobId);
  aiJobs.noteRefused(jobId, reason);
  await savedRuns.of(jobId).remove();
  removeItemRun(jobId);
  if (destination.kind === 'window') showRefusal(jobId, reason, { ...generation, assets, destination });
  if (!job || destination.kind !== 'feature') return;
  // The progress disappears together with the job, so the user would not learn that the quota is used up, for example.
  const { name, target } = destination;
  await registeredDestination(name)?.fail?.({ job: { ...job, status: 'failed', error: reason }, generation, target });
}

function registerPending(run: SavedRun): void {
  aiJobs.registerPendingJob({ id: run.jobId, tempTaskId: run.tempTaskId, boardId: boardOfRun(run) });
}

async function startOnBoard(run: AiRun, generation: Generation, destination: NodeDestination): Promise<string | null> {
  const { board, rect, parentId, isUnseen } = destination;
  const ownerUserId = currentExpectedUserId();
  if (!ownerUserId) return null;
  const ids = newJobIds();
  const tool = aiToolOf(run.tool);
  const fileName = tool && textOf(tool.label);
  const node = newWaitingNode({ ...ids, ownerUserId, generation, fileName, rect, parentId });
  const failedItem = run.failedItem ?? (isUnseen ? findRepeatedItem(board, run.tool) : undefined);
  const nodeId = failedItem?.nodeId ?? node.id;
  const placed = board.edit(
    failedItem
      ? [{ type: 'nodes.patch', patches: [{ id: nodeId, set: { data: node.data }, remove: ['data.failure'] }] }]
      : editsToAdd(board, node, generation.source),
    'none',
  );
  if (!placed.ok) {
    showRefusal(ids.jobId, 'board_read_only', run);
    return null;
  }
  aiJobs.registerPendingJob({ id: ids.jobId, tempTaskId: ids.tempTaskId, boardId: board.boardId });
  const submission = Promise.withResolvers<void>();
  // The user may return to the board later and undo the last edit there. That must not cancel a run they don't see.
  if (!isUnseen) letUndoCancel({ board, nodeId, failedItem, jobId: ids.jobId, submitted: submission.promise });
  // Wait until the placeholder is saved. Otherwise, the result could not be placed after a crash. If this computer has
  // no space left, only the server can save it.
  const { savedLocally, savedRemotely } = placed.receipt;
  await Promise.race([savedLocally, savedRemotely]).catch((error) => {
    console.warn('[ai] the placeholder is not saved yet:', messageOf(error));
  });
  if (!findWaiting(board, nodeId)) {
    aiJobs.noteDiscarded(ids.jobId);
    submission.resolve();
    return null;
  }
  const submitted = submitFor(nodeId, { ...ids, generation }, { ...run, failedItem, board }, { isRetry: false });
  void submitted.finally(submission.resolve);
  return ids.jobId;
}

/**
 * Returns the failed item of the run that the page of the tool repeats. Otherwise, the item would stay beside the new
 * result, and offer to pay for the same run once more.
 */
function findRepeatedItem(board: OpenBoard, tool: string): FailedItem | undefined {
  const jobId = repeatedJobOf(tool);
  for (const node of jobId ? board.store.getState().content.nodes : []) {
    const waiting = readWaiting(node);
    if (waiting?.failure && waiting.jobId === jobId) return { nodeId: node.id, failure: waiting.failure };
  }
  return undefined;
}

/** Removes a placeholder. A failed item that was started again gets its error back, because it has the only copy of the prompt. */
function takeBack(board: OpenBoard, nodeId: string, failure: string | undefined): void {
  const data = { failure: failure ?? '' };
  const edit: BoardEdit = failure
    ? { type: 'nodes.patch', patches: [{ id: nodeId, set: { data } }] }
    : { type: 'nodes.remove', ids: [nodeId] };
  if (findWaiting(board, nodeId)) board.edit([edit], 'none');
}

/** Also connects the placeholder to its source. */
function editsToAdd(board: OpenBoard, node: BoardNode, source: Generation['source']): BoardEdit[] {
  const edits: BoardEdit[] = [{ type: 'nodes.add', nodes: [node] }];
  const isSourceThere = board.store.getState().content.nodes.some(({ id }) => id === source?.nodeId);
  if (source && isSourceThere) edits.push({ type: 'edges.add', edges: [createBoardEdge(source.nodeId, node.id)] });
  return edits;
}

interface PlacedRun extends Pick<AiRun, 'failedItem'> {
  board: OpenBoard;
  nodeId: string;
  jobId: string;
  submitted: Promise<void>;
}

/** Otherwise, undo would revert the edit before the run, and the user would still get and pay for the picture. */
function letUndoCancel({ board, nodeId, failedItem, jobId, submitted }: PlacedRun): void {
  startAddition(board, {
    // The result has the same key.
    merge: jobId,
    isPending: () => findWaiting(board, nodeId)?.failure === null,
    onCancel() {
      takeBack(board, nodeId, failedItem?.failure);
      if (withdrawUnsentRun(jobId)) aiJobs.noteDiscarded(jobId);
      // Without a job, the run was not submitted or was refused.
      else void submitted.then(() => aiJobs.get(jobId) && cancelJob(jobId, 'activity:undoneTooLate'));
    },
  });
}

function findWaiting(board: OpenBoard, nodeId: string): Waiting | null {
  const node = board.store.getState().content.nodes.find(({ id }) => id === nodeId);
  return node ? readWaiting(node) : null;
}

async function submitFor(
  nodeId: string,
  submitted: JobIds & { generation: Generation },
  { board, assets, failedItem }: Pick<AiRun, 'assets' | 'failedItem'> & { board: OpenBoard },
  { isRetry }: { isRetry: boolean },
): Promise<void> {
  const { jobId, generation } = submitted;
  const answer = await submitRun({ ...submitted, assets, boardId: board.boardId, isRetry });
  const noteUnsent = (isUnsent: boolean) => {
    if ((findWaiting(board, nodeId)?.isUnsent ?? isUnsent) !== isUnsent)
      board.edit([{ type: 'nodes.patch', patches: [{ id: nodeId, set: { data: { isUnsent } } }] }], 'none');
  };
  if (answer.success) {
    noteUnsent(false);
    return aiJobs.noteAccepted(jobId);
  }
  const reason = answer.code ?? answer.error;
  // The server may have the job from the first request, so a refused retry must not remove the placeholder.
  if (!answer.notAccepted || isRetry) {
    noteUnsent(true);
    aiJobs.noteUnconfirmed(jobId, reason);
    // Only the answer was lost, and the server has the job after all.
    const stop = aiJobs.store.subscribe(() => {
      const job = aiJobs.get(jobId);
      if (job?.meta.isUnconfirmed && !job.meta.serverBacked) return;
      stop();
      if (job?.meta.serverBacked) noteUnsent(false);
    });
    return;
  }
  aiJobs.noteRefused(jobId, reason);
  const node = board.store.getState().content.nodes.find(({ id }) => id === nodeId);
  if (!node) return;
  takeBack(board, nodeId, failedItem && reason);
  if (!failedItem) showRefusal(jobId, reason, { ...generation, assets, destination: destinationOf(board, node) });
}

/** The server does not have the job, so the run can be started again. */
function showRefusal(jobId: string, code: string, run: AiRun): void {
  // The page shows the error itself, unless the user has left it or opened another picture there.
  if (isRunShown(run.tool, jobId)) return;
  addToast({
    type: 'error',
    title: textOf('activity:refused'),
    message: failureText(code),
    duration: 0,
    // Without a retry, one toast says it all. Otherwise, they would pile up over the board.
    ...(canRetry(code)
      ? {
          actions: [{ label: textOf('common:actions.retry'), onClick: () => void retryRefused(run) }],
          replaceKey: requestKeyOf(run),
        }
      : { replaceKey: `ai-refused-${code}` }),
  });
}

/**
 * The user may have closed the board since. Its placeholder would not be saved there, and the result would be missing. If
 * somebody has deleted the frame of the placeholder, the board would refuse it at every attempt.
 */
async function retryRefused(run: AiRun): Promise<void> {
  const { destination } = run;
  if (destination.kind !== 'node' || (!destination.board.isClosed() && hasFrame(destination))) {
    await start(destination.kind === 'node' ? { ...run, destination: placeAgain(destination) } : run);
    return;
  }
  const { board: closed, rect } = destination;
  await keepBoardOpen(closed.boardId, async () => {
    const answer = await openBoards.open(closed.boardId);
    if (!answer.ok) {
      showRefusal('', answer.reason === 'unreachable' ? 'network_unavailable' : 'board_read_only', run);
      return;
    }
    const { board, assets } = answer.session;
    // The project may have opened another of its boards, which lacks the source and the frame.
    await start({ ...run, assets, destination: placeUnseen(board, run.source?.nodeId ?? null, rect) });
  });
}

function hasFrame({ board, parentId }: NodeDestination): boolean {
  return !parentId || board.store.getState().content.nodes.some(({ id }) => id === parentId);
}

/** The board of a placeholder, and the reader for its pictures. */
export interface RunPlace {
  board: OpenBoard;
  assets: BoardAssets;
}

/** Submits the same job again if it is unknown whether the server has received it. The job id prevents a duplicate. */
export async function retrySubmit(place: RunPlace, nodeId: string): Promise<void> {
  const node = place.board.store.getState().content.nodes.find(({ id }) => id === nodeId);
  const waiting = node && readWaiting(node);
  if (!waiting) return;
  const { jobId, tempTaskId } = waiting;
  aiJobs.registerPendingJob({ id: jobId, tempTaskId, boardId: place.board.boardId });
  await submitFor(nodeId, waiting, place, { isRetry: true });
}

/** Does the same for a run that is shown on a page. `board` is the open board for the result. */
export async function resubmit(jobId: string, board: RunPlace | null, assets: ReadableAssets): Promise<void> {
  const node = board?.board.store.getState().content.nodes.find((each) => readWaiting(each)?.jobId === jobId);
  if (board && node) return retrySubmit(board, node.id);
  const run = readSavedRun(await savedRuns.of(jobId).read()) ?? findItemRun(jobId);
  if (!run) return;
  registerPending(run);
  await submitElsewhere(run, assets, { isRetry: true });
}

/** Forgets a run that was never sent, or whose user no longer wants its result on the board. */
export async function discardRun(jobId: string): Promise<void> {
  removeItemRun(jobId);
  await savedRuns.of(jobId).remove();
  aiJobs.noteDiscarded(jobId);
}

/** Starts a new job at the same position after a failure. */
export async function runAgain({ board, assets }: RunPlace, nodeId: string): Promise<void> {
  const node = board.store.getState().content.nodes.find(({ id }) => id === nodeId);
  const waiting = node && readWaiting(node);
  if (!waiting) return;
  const failedItem = { nodeId, failure: waiting.failure ?? 'failed' };
  await start({ ...waiting.generation, assets, failedItem, destination: destinationOf(board, node) });
}

/** The server decides whether the job can still be cancelled. If so, its placeholder is removed. */
export async function cancelJob(jobId: string, lateText: TextKey = 'activity:notCancelled'): Promise<boolean> {
  const expectedUserId = currentExpectedUserId();
  if (!expectedUserId) return false;
  const answer = await invokeMain('job:cancel', { expectedUserId, jobId }).catch(() => null);
  if (answer?.cancelled) return true;
  if (answer && !('error' in answer)) addToast({ type: 'warning', message: textOf(lateText) });
  else addToast({ type: 'warning', message: failureText(answer?.error ?? '') });
  return false;
}

export async function cancelRun({ board }: RunPlace, nodeId: string): Promise<void> {
  const node = board.store.getState().content.nodes.find(({ id }) => id === nodeId);
  const waiting = node && readWaiting(node);
  if (waiting && (await cancelJob(waiting.jobId))) board.edit([{ type: 'nodes.remove', ids: [nodeId] }], 'none');
}

/** Returns the current position of the placeholder. */
function destinationOf(board: OpenBoard, { position, style, parentId }: BoardNode): NodeDestination {
  const rect = { ...position, width: Number(style?.width), height: Number(style?.height) };
  return { kind: 'node', board, rect, ...(parentId && { parentId }) };
}
