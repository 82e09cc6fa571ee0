/**
 * Puts the results of finished jobs on their boards. A result always replaces its placeholder, which was saved before the
 * job was submitted. That is why every result is placed exactly once, also after a crash or on another computer.
 */

import { RECEIPT_KIND } from '../../../shared/ai/jobMaterializationReceipt.ts';
import { pause } from '../../../shared/async/pause.ts';
import type { BoardEnvelope, BoardNode, Size } from '../../../shared/board/model.ts';
import type { LifecycleUpdate, RendererJob } from '../../../shared/channels/job.ts';
import { messageOf } from '../../../shared/errors/codedError.ts';
import type { ProjectId } from '../../../shared/ids.ts';
import { namesTeamBoard } from '../../../shared/teams/teamValues.ts';
import type { BoardEdit, OpenBoard } from '../../board/store/openBoard.ts';
import {
  captureAccountScope,
  currentAccount,
  type InvokeMain,
  invokeMain,
  isAccountScopeCurrent,
} from '../../bridge/index.ts';
import { FINISHED_STATUSES, type Jobs, NO_ACCESS } from './jobs.ts';
import { completedJobOf, hadPlaceholder, readWaiting, resultNode } from './waitingNode.ts';

export interface WaitingBoard {
  board: OpenBoard;
  /** Other people may edit the board. */
  isShared: boolean;
  /** Edits the board without the user; see `editAutomatically`. Returns false if the board can't be changed. */
  edit(edits: readonly BoardEdit[], undo?: BoardEnvelope['undo']): boolean;
  /** Returns false if the board was closed or reopened. */
  isOpen(): boolean;
  /** Resolves with true when the server has saved the current content, or with false if the board is closed before. */
  saved(): Promise<boolean>;
  /** Returns the same board after it was reopened, or null if it is closed. */
  current(): WaitingBoard | null;
}

export interface ResultsOptions {
  jobs: Jobs;
  /** Returns the size of a picture. It is read through the board, because pictures of a team require this. */
  measure: (assetId: string, boardId: ProjectId) => Promise<Size | null>;
  /** Creates a thumbnail for results that are not pictures. */
  createThumbnail?: (job: RendererJob) => Promise<string | null>;
  onPlaced?: (boardId: ProjectId, job: RendererJob) => void;
  /** Called if only the history has the result, because the account can't open the board any more. */
  onBoardLost?: () => void;
  invoke?: InvokeMain;
  wait?: (ms: number) => Promise<void>;
}

/** The main process may receive the saved board slightly later than this window, so the proof is sent several times. */
const PROOF_DELAYS_MS = [0, 2_000, 10_000, 60_000];
const RETRY_DELAYS_MS = [5_000, 30_000, 120_000, 600_000];
const MOST_MEASURE_RETRIES = 2;

export function createResults(options: ResultsOptions) {
  const { jobs, measure, createThumbnail, onPlaced, onBoardLost, invoke = invokeMain } = options;
  const { wait = pause } = options;
  /** Jobs that are being handled, or that wait for a retry. */
  const busy = new Set<string>();
  const failures = new Map<string, number>();
  /** Jobs whose last attempt has failed. They stay busy until the connection is back. */
  const stopped = new Set<string>();
  /** Jobs whose board is in the trash. If the board is restored, it gets their results. */
  const expected = new Set<string>();

  /** Call this whenever the board or the jobs have changed. */
  function settle(target: WaitingBoard): void {
    const known = jobs.store.getState().jobs;
    const { content, editable } = target.board.store.getState();
    // On a read-only board, a placeholder stays after its job was acknowledged, and would ask for the job endlessly.
    if (editable) findUnknown(target, known);
    if (!known.size || !editable) return;
    const shown = new Set<string>();
    for (const node of content.nodes) {
      const job = known.get(jobOf(node));
      if (!job || !isExpectedOn(target, job)) continue;
      shown.add(job.id);
      if (busy.has(job.id)) continue;
      const isPlaced = node.data.isGhost === false;
      if (job.status === 'failed' && job.error === NO_ACCESS) continue;
      if (isPlaced && job.status === 'success') handleOnce(job, () => acknowledgeResult(target, node, job), target);
      else if (!isPlaced && job.status === 'success') handleOnce(job, () => place(target, node.id, job), target);
      else if (!isPlaced && job.status === 'failed') handleOnce(job, () => showFailure(target, node.id, job), target);
      else if (!isPlaced && job.status === 'cancelled')
        handleOnce(job, () => removeCancelled(target, node.id, job), target);
    }
    for (const job of known.values()) {
      if (job.boardId !== target.board.boardId || shown.has(job.id)) continue;
      if (job.error !== NO_ACCESS) discard(job, target);
    }
  }

  /** Looks for the jobs of placeholders that the server's list did not contain, for example on a team board. */
  function findUnknown({ board }: WaitingBoard, known: ReadonlyMap<string, RendererJob>): void {
    const { userId } = currentAccount();
    for (const node of board.store.getState().content.nodes) {
      const waiting = node.data.isGhost === true ? readWaiting(node) : null;
      if (!waiting || waiting.failure || waiting.ownerUserId !== userId || known.has(waiting.jobId)) continue;
      jobs.find({ jobId: waiting.jobId, boardId: board.boardId });
    }
  }

  /** Acknowledges a job whose placeholder or board was deleted. Its result stays in the history. */
  function discard(job: RendererJob, target?: WaitingBoard): void {
    const { id, ownerUserId, boardId } = job;
    const isRunning = !FINISHED_STATUSES.includes(job.status);
    if (!target && boardId && namesTeamBoard(boardId)) {
      // Otherwise, the page of the tool would show the last progress forever.
      if (isRunning) return void jobs.noteLostAccess(id);
      // The user may get access again, and the project still expects the result.
      if (job.error === NO_ACCESS) return;
    }
    if (!ownerUserId || busy.has(id) || expected.has(id) || isRunning || !hadPlaceholder(job)) return;
    handleOnce(job, async () => {
      if (target && (!(await target.saved()) || isShown(target, id))) return settleAgain(target, id);
      try {
        await acknowledge(job, ownerUserId, { discarded: true });
        if (!target && job.status === 'success') onBoardLost?.();
      } catch (error) {
        expected.add(id);
        busy.delete(id);
        throw error;
      }
    });
  }

  /** The board has changed while the job was being handled, so it is handled again. */
  function settleAgain(target: WaitingBoard, jobId: string): void {
    busy.delete(jobId);
    const current = target.current();
    if (current) settle(current);
  }

  function handleOnce(job: RendererJob, work: () => Promise<void>, target?: WaitingBoard): void {
    busy.add(job.id);
    work().catch((error) => {
      console.warn('[ai] a job could not be completed:', job.id, messageOf(error));
      return retryLater(job.id, target);
    });
  }

  async function retryLater(jobId: string, target: WaitingBoard | undefined): Promise<void> {
    const attempt = failures.get(jobId) ?? 0;
    const delay = RETRY_DELAYS_MS[attempt];
    if (!target || !busy.has(jobId)) return;
    if (delay === undefined) return void stopped.add(jobId);
    failures.set(jobId, attempt + 1);
    await wait(delay);
    settleAgain(target, jobId);
  }

  async function place(target: WaitingBoard, nodeId: string, job: RendererJob): Promise<void> {
    const { board } = target;
    const assetId = job.resultAssetId ?? job.assetId;
    const thumbnailAssetId = (await createThumbnail?.(job)) ?? null;
    const shownId = thumbnailAssetId ?? assetId;
    const natural = shownId ? await measure(shownId, board.boardId).catch((error) => giveUp(job.id, error)) : null;
    const { nodes, edges } = board.store.getState().content;
    const waiting = nodes.find(({ id }) => id === nodeId);
    const result = waiting?.data.isGhost === true ? resultNode(waiting, { ...job, thumbnailAssetId }, natural) : null;
    if (!target.isOpen()) return settleAgain(target, job.id);
    // The placeholder was deleted. The next `settle` handles it.
    if (!waiting || !result) return void busy.delete(job.id);
    // A separate undo step: undoing it removes the whole picture. The user may have undone other edits while waiting.
    const end = (id: string) => (id === nodeId ? result.id : id);
    const tied = edges
      .filter(({ source, target }) => source === nodeId || target === nodeId)
      .map((edge, index) => {
        const [source, target] = [end(edge.source), end(edge.target)];
        return { ...edge, id: `edge_${job.id}_${index}`, source, target };
      });
    const edits: BoardEdit[] = [{ type: 'nodes.add', nodes: [result] }];
    if (tied.length) edits.push({ type: 'edges.add', edges: tied });
    target.edit(edits, { merge: job.id, keepsRedo: true });
    // Remove the placeholder last, so that the canvas can select the result instead.
    // If the window is closing, nothing can be edited. The next `settle` handles it.
    if (!target.edit([{ type: 'nodes.remove', ids: [nodeId] }], 'none')) return void busy.delete(job.id);
    onPlaced?.(board.boardId, job);
    await acknowledgeResult(target, result, job);
  }

  /**
   * Without its size, the picture would keep the shape of the placeholder and be cropped. So it is read again before it is
   * placed, unless that fails repeatedly.
   */
  function giveUp(jobId: string, error: unknown): null {
    if ((failures.get(jobId) ?? 0) < MOST_MEASURE_RETRIES) throw error;
    return null;
  }

  async function acknowledgeResult(target: WaitingBoard, node: BoardNode, job: RendererJob): Promise<void> {
    const scope = captureAccountScope();
    const { userId } = scope;
    const assetId = String(node.data.assetId);
    if (!userId) return;
    const { boardId } = target.board;
    const identity = { accountUserId: userId, jobId: job.id, boardId, nodeId: node.id, assetId };
    for (const delay of PROOF_DELAYS_MS) {
      await wait(delay);
      const isSaved = await target.saved();
      if (!isAccountScopeCurrent(scope)) return void busy.delete(job.id);
      // The result is also missing if another computer has saved the board with its placeholder.
      const isPlaced = target.board.store.getState().content.nodes.some(({ id }) => id === node.id);
      if (!isSaved || !isPlaced) return settleAgain(target, job.id);
      const proof = await invoke('job:issue-materialization-proof', {
        expectedUserId: userId,
        jobId: job.id,
        materializationReceipt: {
          ...identity,
          kind: RECEIPT_KIND,
          persistenceKind: 'local',
          snapshotStatus: 'local_durable',
          acceptedSequence: null,
          durableSequence: null,
          documentId: null,
          connectionId: null,
          connectionGeneration: null,
          documentGeneration: null,
          references: [{ nodeId: node.id, path: 'data.assetId', assetId }],
        },
      });
      if (proof.success) {
        const { materializationProofToken } = proof;
        return acknowledge(job, userId, { materializationProofToken });
      }
      if (proof.reason !== 'materialization_main_durable_authority_missing') throw new Error(String(proof.reason));
    }
  }

  async function acknowledge(
    { id: jobId }: RendererJob,
    expectedUserId: string,
    reason: Pick<LifecycleUpdate, 'materializationProofToken' | 'discarded'> = {},
  ): Promise<void> {
    const answer = await invoke('job:update-lifecycle', { expectedUserId, jobId, ack: true, ...reason });
    if (!answer.success) throw new Error(String(answer.reason ?? answer.error));
    jobs.forget(jobId);
    busy.delete(jobId);
  }

  /** Saves the error on the board, so that the job can be acknowledged. */
  async function showFailure(target: WaitingBoard, nodeId: string, job: RendererJob): Promise<void> {
    const failure = job.error || 'failed';
    const patches = [{ id: nodeId, set: { data: { failure } } }];
    if (target.edit([{ type: 'nodes.patch', patches }], 'none')) await acknowledgeOnceSaved(target, job);
  }

  async function removeCancelled(target: WaitingBoard, nodeId: string, job: RendererJob): Promise<void> {
    if (target.edit([{ type: 'nodes.remove', ids: [nodeId] }], 'none')) await acknowledgeOnceSaved(target, job);
  }

  async function acknowledgeOnceSaved(target: WaitingBoard, job: RendererJob): Promise<void> {
    const isSaved = await target.saved();
    // If another computer has saved the board with its placeholder, that still waits for the job.
    const isWaiting = target.board.store.getState().content.nodes.some((node) => {
      const waiting = readWaiting(node);
      return waiting?.jobId === job.id && !waiting.failure;
    });
    if (!isSaved || isWaiting) return settleAgain(target, job.id);
    if (job.ownerUserId) await acknowledge(job, job.ownerUserId);
  }

  return {
    settle,
    discard,
    /** Call it when the connection is back, and then `settle`. Otherwise, results could be missing until a restart. */
    allowRetries(): void {
      for (const jobId of stopped) {
        busy.delete(jobId);
        failures.delete(jobId);
      }
      stopped.clear();
    },
  };
}

/**
 * Somebody else may have added a placeholder to a shared board with the id of a job from a private project, whose result
 * everybody on the shared board would see.
 */
function isExpectedOn({ board, isShared }: WaitingBoard, { boardId }: RendererJob): boolean {
  return !isShared || boardId === board.boardId;
}

function isShown({ board }: WaitingBoard, jobId: string): boolean {
  return board.store.getState().content.nodes.some((node) => jobOf(node) === jobId);
}

function jobOf(node: BoardNode): string {
  return readWaiting(node)?.jobId ?? completedJobOf(node) ?? '';
}
