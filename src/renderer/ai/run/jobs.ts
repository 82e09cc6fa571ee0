/** The AI jobs of the account: running jobs, and finished jobs that are not acknowledged yet. */
import { createStore } from 'zustand/vanilla';
import { createRetries } from '../../../shared/async/retries.ts';
import { type AwaitedJob, type RendererJob, UNREADABLE_JOB } from '../../../shared/channels/job.ts';
import { messageOf } from '../../../shared/errors/codedError.ts';
import type { LooseRecord } from '../../../shared/records/looseValues.ts';
import { namesTeamBoard } from '../../../shared/teams/teamValues.ts';
import {
  captureAccountScope,
  currentAccount,
  type InvokeMain,
  invokeMain,
  isAccountScopeCurrent,
  type OnMainEvent,
  onMainEvent,
} from '../../bridge/index.ts';
import { type FailedJob, failureReason } from './failures.ts';

/** The steps of jobs that the window processes without the server. */
export type WindowStage = 'modelDownload' | 'working';

export interface JobsState {
  jobs: ReadonlyMap<string, RendererJob>;
  /** The latest acknowledged jobs of this window, for pages that still show their results. */
  past: ReadonlyMap<string, RendererJob>;
  /** Jobs that a board waits for, but that the server has never received. They can be submitted again. */
  missing: ReadonlySet<string>;
}

export interface JobsOptions {
  invoke?: InvokeMain;
  onEvent?: OnMainEvent;
}

export type Jobs = ReturnType<typeof createJobs>;

type JobNews = Partial<Omit<RendererJob, 'meta'>> & { id: string; meta?: LooseRecord | undefined };

/** The statuses of finished jobs. */
export const FINISHED_STATUSES: readonly unknown[] = ['success', 'failed', 'cancelled'];
/** The error of jobs on a team project that the user can't open any more. The server may still finish them. */
export const NO_ACCESS = 'team_ai_job_unavailable';
/** The server was asked and has no such job. */
export const NEVER_SENT = 'ai_request_never_sent';
const MOST_PAST_JOBS = 100;
const RETRY_DELAYS_MS = [2_000, 5_000, 15_000, 30_000];
const ACCEPTED = { serverBacked: true, isUnconfirmed: false };

export function createJobs({ invoke = invokeMain, onEvent = onMainEvent }: JobsOptions = {}) {
  const store = createStore<JobsState>(() => ({ jobs: new Map(), past: new Map(), missing: new Set() }));
  let listOwner: string | null = null;
  /** Jobs that `find` is looking for. The server's list may lack them, so it is asked for each of them. */
  const awaited = new Map<string, AwaitedJob>();
  let isAsking = false;
  const retries = createRetries(() => void readList(), RETRY_DELAYS_MS);

  function change({ id, meta, ...fields }: JobNews): void {
    const { jobs, missing } = store.getState();
    const before = jobs.get(id) ?? newJob(id);
    awaited.delete(id);
    store.setState({
      jobs: new Map(jobs).set(id, { ...before, ...fields, meta: { ...before.meta, ...meta } }),
      ...(missing.has(id) && { missing: without(missing, id) }),
    });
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
    const asked = [...awaited.values()];
    try {
      const listed = await invoke('job:list', { expectedUserId, requireServer: true, awaited: asked });
      if (!isAccountScopeCurrent(scope)) return;
      addListed(listed, asked);
      if (listed.some(isUnreadable)) retries.later();
      else retries.forget();
    } catch (error) {
      if (!isAccountScopeCurrent(scope)) return;
      console.warn('[ai] the jobs could not be read:', messageOf(error));
      const isFirstFailure = !retries.hasFailed;
      retries.later();
      if (!isFirstFailure) return;
      const known = await invoke('job:list', { expectedUserId }).catch(() => []);
      if (isAccountScopeCurrent(scope)) addListed(known, []);
    }
  }

  function forgetOthersJobs(userId: string | null): void {
    if (userId === listOwner) return;
    // Boards can be opened before the first list is read.
    if (listOwner !== null) awaited.clear();
    listOwner = userId;
    retries.forget();
    const own = [...store.getState().jobs].filter(([, job]) => job.ownerUserId === userId);
    store.setState({ jobs: new Map(own), past: new Map(), missing: new Set() });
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

  function addListed(listed: readonly RendererJob[], asked: readonly AwaitedJob[]): void {
    const { past, ...state } = store.getState();
    const jobs = new Map(state.jobs);
    // An event may have reported some of the jobs meanwhile.
    const missing = new Set(asked.flatMap(({ jobId }) => (awaited.has(jobId) ? [jobId] : [])));
    for (const job of listed) {
      missing.delete(job.id);
      if (isUnreadable(job)) continue;
      const isAwaited = awaited.delete(job.id);
      const isOver = FINISHED_STATUSES.includes(job.status);
      // Events are newer than the list: a job that was acknowledged while it was being read would seem to run forever.
      // But a placeholder that was restored with undo needs its acknowledged job once more.
      const isNews = jobs.has(job.id) ? isOver : !past.has(job.id) || (isAwaited && isOver);
      if (isNews) jobs.set(job.id, { ...job, ...endOf(job), meta: { ...job.meta, serverBacked: true } });
    }
    store.setState({ jobs, missing: new Set([...state.missing, ...missing].filter((id) => awaited.has(id))) });
  }

  /** The request failed, but the server may still have received the job. */
  function noteUnconfirmed(id: string, reason: string): void {
    applyEvent({ id, ownerUserId: currentAccount().userId, error: reason, meta: { isUnconfirmed: true } });
    // If the server has the job, this makes the main process watch it again.
    void readList();
  }

  return {
    store,
    readList,
    get: (id: string): RendererJob | null => store.getState().jobs.get(id) ?? null,
    /**
     * Asks the server for a job that a board waits for, unless it is known. The list contains neither the jobs of team
     * boards nor those that were acknowledged before the user restored their item.
     */
    find(job: AwaitedJob): void {
      if (store.getState().jobs.has(job.jobId) || awaited.has(job.jobId)) return;
      awaited.set(job.jobId, job);
      if (isAsking) return;
      isAsking = true;
      // Asks once for all items of a board that was just opened.
      queueMicrotask(() => {
        isAsking = false;
        if (awaited.size > 0) void readList();
      });
    },
    /** Adds a job before its first event arrives. */
    registerPendingJob(job: Pick<RendererJob, 'id' | 'tempTaskId' | 'boardId'>): void {
      const meta = {
        taskId: job.tempTaskId,
        isUnconfirmed: false,
        // The jobs of teams can't be canceled. The list says so too, but it is not read before a job has ended.
        ...(job.boardId && namesTeamBoard(job.boardId) && { cancellable: false }),
      };
      change({ ...job, ownerUserId: currentAccount().userId, meta });
    },
    noteAccepted: (id: string) => applyEvent({ id, ownerUserId: currentAccount().userId, meta: ACCEPTED }),
    noteUnconfirmed,
    /** Reports the progress of a job that the window processes itself. */
    noteWindowWork: (id: string, windowStage: WindowStage, progress = 0) =>
      applyEvent({ id, ownerUserId: currentAccount().userId, progress, meta: { windowStage } }),
    /** The server has refused the job. Pages that show the job display the reason. */
    noteRefused: (id: string, error: string) => moveToPast(id, { status: 'failed', error }),
    /** The server only reports the progress of a team's job to people who can open its project. */
    noteLostAccess: (id: string) =>
      applyEvent({ id, ownerUserId: currentAccount().userId, status: 'failed', error: NO_ACCESS }),
    /** The user doesn't need the result any more. */
    noteDiscarded(id: string): void {
      awaited.delete(id);
      store.setState(({ missing }) => ({ missing: without(missing, id) }));
      moveToPast(id);
    },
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
        onEvent('job:failed', (_event, job) => applyEvent({ ...job, ...endOf({ ...job, status: 'failed' }) })),
        onEvent('job:cancelled', (_event, { id, ownerUserId, failureCode, failureMessageForUser }) =>
          applyEvent({
            id,
            ownerUserId,
            ...endOf({ status: 'cancelled', error: null, failureCode, failureMessageForUser }),
          }),
        ),
        onEvent('job:missing', (_event, { id, ownerUserId }) => {
          if (ownerUserId === currentAccount().userId) noteUnconfirmed(id, NEVER_SENT);
        }),
      ];
      return () => {
        for (const release of releases) release();
      };
    },
  };
}

/**
 * Chooses the reason that the user sees. If the server itself has cancelled a job, it has a reason too. Without showing
 * it, the placeholder and its prompt would disappear from the board without a word.
 */
function endOf(job: FailedJob & Pick<RendererJob, 'status'>): Partial<Pick<RendererJob, 'status' | 'error'>> {
  const isFailed = job.status === 'failed' || (job.status === 'cancelled' && Boolean(job.failureMessageForUser));
  return isFailed ? { status: 'failed', error: failureReason(job) } : { status: job.status };
}

function isUnreadable({ status }: RendererJob): boolean {
  return status === UNREADABLE_JOB;
}

function without(ids: ReadonlySet<string>, id: string): ReadonlySet<string> {
  return new Set([...ids].filter((other) => other !== id));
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
