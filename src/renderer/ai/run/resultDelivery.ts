/**
 * Handles runs whose results are not new nodes on a board. The destination of such a run is saved on this computer
 * before its job is submitted. When the job has finished, the result is passed to its destination, and the job is
 * acknowledged once the result is saved there.
 */
import { pause } from '../../../shared/async/pause.ts';
import type { LifecycleUpdate, RendererJob } from '../../../shared/channels/job.ts';
import { codedError, messageOf } from '../../../shared/errors/codedError.ts';
import { captureAccountScope, type InvokeMain, invokeMain, isAccountScopeCurrent } from '../../bridge/index.ts';
import type { Drafts } from '../../platform/drafts/drafts.ts';
import { destinationOf, type ResultDestination } from './destinations.ts';
import { findItemRun, removeItemRun } from './itemRuns.ts';
import { FINISHED_STATUSES, type Jobs, NO_ACCESS } from './jobs.ts';
import { readSavedRun, type SavedRun, savedRuns } from './savedRuns.ts';
import { isResultOffBoard } from './waitingNode.ts';

const RETRY_DELAYS_MS = [2_000, 10_000, 60_000, 600_000];
/** After this time, jobs that another computer has started are acknowledged here. Their results stay in the history. */
const ABANDONED_AFTER_MS = 7 * 24 * 60 * 60 * 1_000;

const WINDOW: ResultDestination = { name: 'window', place: async () => 'placed' };

export interface ResultDeliveryOptions {
  jobs: Jobs;
  drafts?: Drafts;
  onPlaced?: (run: SavedRun, job: RendererJob) => void;
  /** Called if the target of the result was gone, so that only the history has the result. */
  onGone?: (run: SavedRun) => void;
  /** Called once for each failed job whose result was to go to the history only. */
  onFailed?: (run: SavedRun, job: RendererJob) => void;
  invoke?: InvokeMain;
  wait?: (ms: number) => Promise<void>;
  now?: () => number;
}

export function createResultDelivery(options: ResultDeliveryOptions) {
  const { jobs, drafts = savedRuns, onPlaced, onGone, onFailed } = options;
  const { invoke = invokeMain, wait = pause, now = Date.now } = options;
  /** Jobs that are being handled, or that wait for a retry. */
  const busy = new Set<string>();
  /** Failed jobs that were reported to the user, but not acknowledged yet. Each retry would report them again. */
  const reported = new Set<string>();

  /** Call it whenever the jobs or the destinations have changed. */
  function settle(): void {
    for (const job of jobs.store.getState().jobs.values()) {
      if (!isResultOffBoard(job) || !FINISHED_STATUSES.includes(job.status) || busy.has(job.id)) continue;
      // The project may be in the trash. If it is restored, the result must still reach its picture.
      if (job.error === NO_ACCESS) continue;
      busy.add(job.id);
      void finish(job).finally(() => busy.delete(job.id));
    }
  }

  async function finish(job: RendererJob): Promise<void> {
    for (const delay of [...RETRY_DELAYS_MS, null]) {
      const scope = captureAccountScope();
      try {
        return await finishOnce(job, scope.userId);
      } catch (error) {
        console.warn('[ai] a result could not be placed:', job.id, messageOf(error));
        // Without a delay, the job is handled again after the next change of the jobs or the next start.
        if (delay === null) return;
        await wait(delay);
        if (!isAccountScopeCurrent(scope)) return;
      }
    }
  }

  async function finishOnce(job: RendererJob, expectedUserId: string | null): Promise<void> {
    if (!expectedUserId || job.ownerUserId !== expectedUserId) return;
    const draft = drafts.of(job.id);
    const run = readSavedRun(await draft.read()) ?? findItemRun(job.id);
    if (!run) {
      // Another computer started this run and will place its result, unless its board is opened here before.
      if (now() - Date.parse(job.createdAt) > ABANDONED_AFTER_MS) await acknowledge(job, expectedUserId);
      // Otherwise, the picture would show its progress forever. If its board still waits for the result, `find` returns it.
      else jobs.forget(job.id);
      return;
    }
    const { destination, generation } = run;
    const place = destination.kind === 'window' ? WINDOW : destinationOf(destination.name);
    // Its feature is not loaded yet. `settle` is called again when it registers.
    if (!place) return;
    const finished = { job, generation, target: destination.kind === 'feature' ? destination.target : {} };
    let isGone = false;
    if (job.status !== 'success') {
      if (!reported.has(job.id)) await place.fail?.(finished);
      if (!reported.has(job.id) && destination.kind === 'window' && job.status === 'failed') onFailed?.(run, job);
      reported.add(job.id);
    } else if (!run.isPlaced) {
      const outcome = await place.place(finished);
      isGone = outcome === 'gone';
      // The server refuses the acknowledgement while a team project is in the trash. If the project is restored, the result
      // must still reach its picture.
      await draft.write({ ...run, isPlaced: !isGone });
      if (!isGone) onPlaced?.(run, job);
    }
    removeItemRun(job.id);
    await acknowledge(job, expectedUserId);
    if (isGone) onGone?.(run);
    reported.delete(job.id);
    await draft.remove();
  }

  async function acknowledge({ id: jobId, status }: RendererJob, expectedUserId: string): Promise<void> {
    // The result is on no board, so there is no proof to send. The server keeps it in the history.
    const reason: Pick<LifecycleUpdate, 'discarded'> = status === 'success' ? { discarded: true } : {};
    const answer = await invoke('job:update-lifecycle', { expectedUserId, jobId, ack: true, ...reason });
    if (!answer.success) throw codedError(String(answer.reason ?? answer.error));
    jobs.forget(jobId);
  }

  return { settle };
}
