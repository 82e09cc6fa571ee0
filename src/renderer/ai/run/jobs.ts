/** The account's AI jobs in this window: what runs, and what has ended without anybody having let go of it. */
import { createStore } from 'zustand/vanilla';
import type { RendererJob } from '../../../shared/channels/job.ts';
import { messageOf } from '../../../shared/errors/codedError.ts';
import type { LooseRecord } from '../../../shared/records/looseValues.ts';
import {
  captureAccountScope,
  currentAccount,
  type InvokeMain,
  invokeMain,
  isAccountScopeCurrent,
  type OnMainEvent,
  onMainEvent,
} from '../../bridge/index.ts';

export interface JobsState {
  jobs: ReadonlyMap<string, RendererJob>;
  /** The jobs of earlier windows are among them. */
  isListed: boolean;
}

export interface JobsOptions {
  invoke?: InvokeMain;
  onEvent?: OnMainEvent;
}

export type Jobs = ReturnType<typeof createJobs>;

type JobNews = Partial<Omit<RendererJob, 'meta'>> & { id: string; meta?: LooseRecord | undefined };

/** The statuses of jobs that are over. */
export const ENDS: readonly unknown[] = ['success', 'failed', 'cancelled'];
const ACCEPTED = { serverBacked: true, isUnconfirmed: false };

export function createJobs({ invoke = invokeMain, onEvent = onMainEvent }: JobsOptions = {}) {
  const store = createStore<JobsState>(() => ({ jobs: new Map(), isListed: false }));

  function change({ id, meta, ...fields }: JobNews): void {
    const { jobs } = store.getState();
    const before = jobs.get(id) ?? newJob(id);
    store.setState({ jobs: new Map(jobs).set(id, { ...before, ...fields, meta: { ...before.meta, ...meta } }) });
  }

  /** Events of an account that has left, and late words about a job that has ended, change nothing. */
  function hear(news: JobNews): void {
    if (news.ownerUserId !== currentAccount().userId) return;
    const isOver = ENDS.includes(store.getState().jobs.get(news.id)?.status);
    if (!isOver || ENDS.includes(news.status)) change(news);
  }

  async function readList(): Promise<void> {
    const scope = captureAccountScope();
    const { userId } = scope;
    if (!userId) return;
    try {
      const listed = await invoke('job:list', { expectedUserId: userId });
      if (!isAccountScopeCurrent(scope)) return;
      const jobs = new Map(store.getState().jobs);
      for (const job of listed) {
        // What came with an event is newer.
        if (!jobs.has(job.id) || ENDS.includes(job.status)) {
          jobs.set(job.id, { ...job, meta: { ...job.meta, serverBacked: true } });
        }
      }
      store.setState({ jobs, isListed: true });
    } catch (error) {
      console.warn('[ai] the jobs could not be read:', messageOf(error));
    }
  }

  return {
    store,
    readList,
    get: (id: string): RendererJob | null => store.getState().jobs.get(id) ?? null,
    /** Before the main process tells of it. */
    registerPendingJob(job: Pick<RendererJob, 'id' | 'tempTaskId' | 'boardId'>): void {
      change({ ...job, ownerUserId: currentAccount().userId, meta: { taskId: job.tempTaskId, isUnconfirmed: false } });
    },
    noteAccepted: (id: string) => hear({ id, ownerUserId: currentAccount().userId, meta: ACCEPTED }),
    /** Nobody could tell whether the server has the job. */
    noteUnconfirmed(id: string, reason: string): void {
      hear({ id, ownerUserId: currentAccount().userId, error: reason, meta: { isUnconfirmed: true } });
    },
    forget(id: string): void {
      const jobs = new Map(store.getState().jobs);
      if (jobs.delete(id)) store.setState({ jobs });
    },
    /** Answers the function that ends it. */
    begin(): () => void {
      const releases = [
        onEvent('job:created', (_event, job) => hear(job)),
        onEvent('job:updated', (_event, { meta, queueWaiting = false, ...job }) =>
          hear({ ...job, meta: { ...meta, ...ACCEPTED, queueWaiting } }),
        ),
        onEvent('job:completed', (_event, job) => hear({ ...job, status: 'success', progress: 100, meta: ACCEPTED })),
        onEvent('job:failed', (_event, job) => hear({ ...job, status: 'failed' })),
        onEvent('job:cancelled', (_event, { id, ownerUserId }) => hear({ id, ownerUserId, status: 'cancelled' })),
      ];
      return () => {
        for (const release of releases) release();
      };
    },
  };
}

function newJob(id: string): RendererJob {
  return {
    ...{ id, ownerUserId: null, type: '', label: '', status: 'pending', progress: 0, error: null },
    ...{ tempTaskId: null, taskId: null, boardId: null, assetId: null, finalPath: null, historyId: null },
    ...{ sourceAssetId: null, sourceNodeId: null, createdAt: new Date().toISOString(), updatedAt: null },
    meta: { taskId: null },
  };
}

export const aiJobs = createJobs();
