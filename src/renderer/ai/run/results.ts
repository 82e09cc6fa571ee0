/**
 * Brings finished jobs to the boards that wait for them. A result only ever takes the place of its waiting picture, which
 * is stored before its job is asked for: so it stands on the board exactly once, whenever and wherever that is opened.
 */

import { RECEIPT_KIND } from '../../../shared/ai/jobMaterializationReceipt.ts';
import { pause } from '../../../shared/async/pause.ts';
import type { BoardNode, Size } from '../../../shared/board/model.ts';
import type { LifecycleUpdate, RendererJob } from '../../../shared/channels/job.ts';
import { messageOf } from '../../../shared/errors/codedError.ts';
import type { BoardEdit, OpenBoard } from '../../board/store/openBoard.ts';
import { captureAccountScope, type InvokeMain, invokeMain, isAccountScopeCurrent } from '../../bridge/index.ts';
import { ENDS, type Jobs } from './jobs.ts';
import { completedJobOf, hasWaited, readWaiting, resultNode } from './waitingNode.ts';

export interface WaitingBoard {
  board: OpenBoard;
  /** False once the board is closed, or has got another session. */
  isOpen(): boolean;
  /** True when the server has the board as it is now; false when it was closed before that. */
  saved(): Promise<boolean>;
  /** The board as it is open now, maybe in another session. */
  current(): WaitingBoard | null;
}

export interface ResultsOptions {
  jobs: Jobs;
  measure: (assetId: string) => Promise<Size | null>;
  /** The picture that stands for a result which is none itself. */
  depict?: (job: RendererJob) => Promise<string | null>;
  onPlaced?: (boardId: string, job: RendererJob) => void;
  invoke?: InvokeMain;
  wait?: (ms: number) => Promise<void>;
}

/** The server may hold the board a moment later than it says so. */
const PROOF_DELAYS_MS = [0, 2_000, 10_000, 60_000];

export function createResults(options: ResultsOptions) {
  const { jobs, measure, depict, onPlaced, invoke = invokeMain } = options;
  const { wait = pause } = options;
  /** Whatever is being done for a job, or could not be done in this window. */
  const busy = new Set<string>();
  /** Their boards are still stored, for example in the trash: brought back, they get their pictures. */
  const expected = new Set<string>();

  /** To be called whenever the board or the jobs have changed. */
  function settle(target: WaitingBoard): void {
    const known = jobs.store.getState().jobs;
    const { content, editable } = target.board.store.getState();
    if (!known.size || !editable) return;
    const shown = new Set<string>();
    for (const node of content.nodes) {
      const job = known.get(jobOf(node));
      if (job) shown.add(job.id);
      if (!job || busy.has(job.id)) continue;
      const isPlaced = node.data.isGhost === false;
      if (isPlaced && job.status === 'success') take(job, () => letGoOfResult(target, node, job));
      else if (!isPlaced && job.status === 'success') take(job, () => place(target, node.id, job));
      else if (!isPlaced && job.status === 'failed') take(job, () => tellFailure(target.board, node.id, job));
      else if (!isPlaced && job.status === 'cancelled') take(job, () => withdraw(target.board, node.id, job));
    }
    for (const job of known.values()) {
      if (job.boardId === target.board.boardId && !shown.has(job.id)) discard(job, target);
    }
  }

  /** For a job whose picture was taken off its board, or whose board is gone: the result stays in the history. */
  function discard(job: RendererJob, target?: WaitingBoard): void {
    const { id, ownerUserId } = job;
    if (!ownerUserId || busy.has(id) || expected.has(id) || !ENDS.includes(job.status) || !hasWaited(job)) return;
    take(job, async () => {
      if (target && (!(await target.saved()) || isShown(target, id))) return lookAgain(target, id);
      try {
        await letGo(job, ownerUserId, { discarded: true });
      } catch (error) {
        expected.add(id);
        busy.delete(id);
        throw error;
      }
    });
  }

  /** Somebody has deleted or taken back a picture, or closed its board, while its job was busy. */
  function lookAgain(target: WaitingBoard, jobId: string): void {
    busy.delete(jobId);
    const current = target.current();
    if (current) settle(current);
  }

  function take(job: RendererJob, work: () => Promise<void>): void {
    busy.add(job.id);
    work().catch((error) => console.warn('[ai] a job waits for the next start:', job.id, messageOf(error)));
  }

  async function place(target: WaitingBoard, nodeId: string, job: RendererJob): Promise<void> {
    const { board } = target;
    const assetId = job.resultAssetId ?? job.assetId;
    const thumbnailAssetId = (await depict?.(job)) ?? null;
    const shownId = thumbnailAssetId ?? assetId;
    const natural = shownId ? await measure(shownId).catch(() => null) : null;
    const { nodes, edges } = board.store.getState().content;
    const waiting = nodes.find(({ id }) => id === nodeId);
    const result = waiting?.data.isGhost === true ? resultNode(waiting, { ...job, thumbnailAssetId }, natural) : null;
    if (!target.isOpen()) return lookAgain(target, job.id);
    if (!result || !board.edit([{ type: 'nodes.remove', ids: [nodeId] }], 'none').ok) {
      // Deleted meanwhile, or the window is closing: the next look finds it.
      busy.delete(job.id);
      return;
    }
    // A step of its own, which takes back the whole picture and not only its last change.
    const end = (id: string) => (id === nodeId ? result.id : id);
    const tied = edges
      .filter(({ source, target }) => source === nodeId || target === nodeId)
      .map((edge, index) => {
        const [source, target] = [end(edge.source), end(edge.target)];
        return { ...edge, id: `edge_${job.id}_${index}`, source, target };
      });
    const edits: BoardEdit[] = [{ type: 'nodes.add', nodes: [result] }];
    if (tied.length) edits.push({ type: 'edges.add', edges: tied });
    board.edit(edits);
    onPlaced?.(board.boardId, job);
    await letGoOfResult(target, result, job);
  }

  async function letGoOfResult(target: WaitingBoard, node: BoardNode, job: RendererJob): Promise<void> {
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
      if (!isSaved || !isShown(target, job.id)) return lookAgain(target, job.id);
      const proof = await invoke('job:issue-materialization-proof', {
        expectedUserId: userId,
        jobId: job.id,
        materializationReceipt: {
          ...identity,
          ...{ kind: RECEIPT_KIND, persistenceKind: 'local', snapshotStatus: 'local_durable' },
          ...{ acceptedSequence: null, durableSequence: null, documentId: null, connectionId: null },
          ...{ connectionGeneration: null, documentGeneration: null },
          references: [{ nodeId: node.id, path: 'data.assetId', assetId }],
        },
      });
      if (proof.success) {
        const { materializationProofToken } = proof;
        return letGo(job, userId, { materializationProofToken });
      }
      if (proof.reason !== 'materialization_main_durable_authority_missing') throw new Error(String(proof.reason));
    }
  }

  async function letGo(
    { id: jobId }: RendererJob,
    expectedUserId: string,
    reason: Pick<LifecycleUpdate, 'materializationProofToken' | 'discarded'> = {},
  ): Promise<void> {
    const answer = await invoke('job:update-lifecycle', { expectedUserId, jobId, ack: true, ...reason });
    if (!answer.success) throw new Error(String(answer.reason ?? answer.error));
    jobs.forget(jobId);
    busy.delete(jobId);
  }

  /** The board remembers it, so that the job can go. */
  async function tellFailure(board: OpenBoard, nodeId: string, job: RendererJob): Promise<void> {
    const failure = job.error || 'failed';
    const told = board.edit([{ type: 'nodes.patch', patches: [{ id: nodeId, set: { data: { failure } } }] }], 'none');
    if (told.ok && job.ownerUserId) await letGo(job, job.ownerUserId);
  }

  async function withdraw(board: OpenBoard, nodeId: string, job: RendererJob): Promise<void> {
    const gone = board.edit([{ type: 'nodes.remove', ids: [nodeId] }], 'none');
    if (gone.ok && job.ownerUserId) await letGo(job, job.ownerUserId);
  }

  return { settle, discard };
}

function isShown({ board }: WaitingBoard, jobId: string): boolean {
  return board.store.getState().content.nodes.some((node) => jobOf(node) === jobId);
}

function jobOf(node: BoardNode): string {
  return readWaiting(node)?.jobId ?? completedJobOf(node) ?? '';
}
