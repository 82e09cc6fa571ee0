/** The AI jobs of the account: running jobs, and finished jobs that are not acknowledged yet. */
import { createStore } from 'zustand/vanilla';
import { createRetries } from '../../../shared/async/retries.ts';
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

/** The steps of jobs that the window processes without the server. */
export type WindowStage = 'modelDownload' | 'working';

export interface JobsState {
  jobs: ReadonlyMap<string, RendererJob>;
  /** The latest acknowledged jobs of this window, for pages that still show their results. */
  past: ReadonlyMap<string, RendererJob>;
  /** True once the server's list has been loaded. After that, a job that is missing here does not exist. */
  isListed: boolean;
}

export interface JobsOptions {
  invoke?: InvokeMain;
  onEvent?: OnMainEvent;
}

export type Jobs = ReturnType<typeof createJobs>;

type JobNews = Partial<Omit<RendererJob, 'meta'>> & { id: string; meta?: LooseRecord | undefined };

/** The statuses of finished jobs. */
export const FINISHED_STATUSES: readonly unknown[] = ['success', 'failed', 'cancelled'];
const MOST_PAST_JOBS = 100;
const RETRY_DELAYS_MS = [2_000, 5_000, 15_000, 30_000];
const ACCEPTED = { serverBacked: true, isUnconfirmed: false };

export function createJobs({ invoke = invokeMain, onEvent = onMainEvent }: JobsOptions = {}) {
  const store = createStore<JobsState>(() => ({ jobs: new Map(), past: new Map(), isListed: false }));
  let listOwner: string | null = null;
  const retries = createRetries(() => void readList(), RETRY_DELAYS_MS);

  function change({ id, meta, ...fields }: JobNews): void {
    const { jobs } = store.getState();
    const before = jobs.get(id) ?? newJob(id);
    store.setState({ jobs: new Map(jobs).set(id, { ...before, ...fields, meta: { ...before.meta, ...meta } }) });
  }

  /** Ignores events of other accounts, and late events of finished jobs. */
  function applyEvent(news: JobNews): void {
    if (news.ownerUserId !== currentAccount().userId) return;
    const { jobs, past } = store.getState();
    // The answer to a submit can arrive after the result was acknowledged. The job would then seem to run forever.
    if (!jobs.has(news.id) && past.has(news.id)) return;
    const isOver = FINISHED_STATUSES.includes(jobs.get(news.id)?.status);
    if (!isOver || FINISHED_STATUSES.includes(news.status)) change(news);
  }

  /** Repeats the request until the server has answered. Otherwise, finished pictures would seem to be missing. */
  async function readList(): Promise<void> {
    retries.cancel();
    const scope = captureAccountScope();
    const { userId: expectedUserId } = scope;
    forgetOthersJobs(expectedUserId);
    if (!expectedUserId) return;
    try {
      const listed = await invoke('job:list', { expectedUserId, requireServer: true });
      if (!isAccountScopeCurrent(scope)) return;
      addListed(listed);
      store.setState({ isListed: true });
      retries.forget();
    } catch (error) {
      if (!isAccountScopeCurrent(scope)) return;
      console.warn('[ai] the jobs could not be read:', messageOf(error));
      const isFirstFailure = !retries.hasFailed;
      retries.later();
      if (!isFirstFailure) return;
      const known = await invoke('job:list', { expectedUserId }).catch(() => []);
      if (isAccountScopeCurrent(scope)) addListed(known);
    }
  }

  function forgetOthersJobs(userId: string | null): void {
    if (userId === listOwner) return;
    listOwner = userId;
    retries.forget();
    const own = [...store.getState().jobs].filter(([, job]) => job.ownerUserId === userId);
    store.setState({ jobs: new Map(own), past: new Map(), isListed: false });
  }

  function moveToPast(id: string, news: Partial<RendererJob> = {}): void {
    const state = store.getState();
    const job = state.jobs.get(id);
    if (!job) return;
    const jobs = new Map(state.jobs);
    jobs.delete(id);
    const past = [...state.past, [id, { ...job, ...news }] as const].slice(-MOST_PAST_JOBS);
    store.setState({ jobs, past: new Map(past) });
  }

  function addListed(listed: readonly RendererJob[]): void {
    const { past, ...state } = store.getState();
    const jobs = new Map(state.jobs);
    for (const job of listed) {
      // Events are newer than the list: a job that was acknowledged while it was being read would seem to run forever.
      const isNews = jobs.has(job.id) ? FINISHED_STATUSES.includes(job.status) : !past.has(job.id);
      if (isNews) jobs.set(job.id, { ...job, meta: { ...job.meta, serverBacked: true } });
    }
    store.setState({ jobs });
  }

  return {
    store,
    readList,
    get: (id: string): RendererJob | null => store.getState().jobs.get(id) ?? null,
    /** Adds a job before its first event arrives. */
    registerPendingJob(job: Pick<RendererJob, 'id' | 'tempTaskId' | 'boardId'>): void {
      change({ ...job, ownerUserId: currentAccount().userId, meta: { taskId: job.tempTaskId, isUnconfirmed: false } });
    },
    noteAccepted: (id: string) => applyEvent({ id, ownerUserId: currentAccount().userId, meta: ACCEPTED }),
    /** The request failed, but the server may still have received the job. */
    noteUnconfirmed(id: string, reason: string): void {
      applyEvent({ id, ownerUserId: currentAccount().userId, error: reason, meta: { isUnconfirmed: true } });
      // If the server has the job, this makes the main process watch it again.
      void readList();
    },
    /** Reports the progress of a job that the window processes itself. */
    noteWindowWork: (id: string, windowStage: WindowStage, progress = 0) =>
      applyEvent({ id, ownerUserId: currentAccount().userId, progress, meta: { windowStage } }),
    /** The server has refused the job. Pages that show the job display the reason. */
    noteRefused: (id: string, error: string) => moveToPast(id, { status: 'failed', error }),
    /** The job was acknowledged. */
    forget: (id: string) => moveToPast(id),
    /** Subscribes to job events. Returns the function that unsubscribes. */
    begin(): () => void {
      const releases = [
        onEvent('job:created', (_event, job) => applyEvent(job)),
        onEvent('job:updated', (_event, { meta, queueWaiting = false, ...job }) =>
          applyEvent({ ...job, meta: { ...meta, ...ACCEPTED, queueWaiting } }),
        ),
        onEvent('job:completed', (_event, job) =>
          applyEvent({ ...job, status: 'success', progress: 100, meta: ACCEPTED }),
        ),
        onEvent('job:failed', (_event, job) => applyEvent({ ...job, status: 'failed' })),
        onEvent('job:cancelled', (_event, { id, ownerUserId }) => applyEvent({ id, ownerUserId, status: 'cancelled' })),
      ];
      return () => {
        for (const release of releases) release();
      };
    },
  };
}

function newJob(id: string): RendererJob {
  return {
    id,
    ownerUserId: null,
    type: '',
    label: '',
    status: 'pending',
    progress: 0,
    error: null,
    tempTaskId: null,
    taskId: null,
    boardId: null,
    assetId: null,
    finalPath: null,
    historyId: null,
    sourceAssetId: null,
    sourceNodeId: null,
    createdAt: new Date().toISOString(),
    updatedAt: null,
    meta: { taskId: null },
  };
}

export const aiJobs = createJobs();
