/**
 * Polls accepted jobs on the server until they end. Every status is saved in the job's local row and sent to all
 * windows. Watches are kept in memory; after a restart, the job list resumes the jobs that are still running.
 */

import { ACTIVE_SERVER_STATUSES, TERMINAL_SERVER_STATUSES } from '../../../../../shared/ai/serverJobStatus.ts';
import type { JobStatusWord } from '../../../../../shared/channels/job.ts';
import { codedError, codeOf, messageOf } from '../../../../../shared/errors/codedError.ts';
import { firstText, type LooseRecord, recordOf, textOf } from '../../../../../shared/records/looseValues.ts';
import { authSessionProvider } from '../../../../supabase/auth/authSessionProvider.ts';
import { getJobStatus, getTeamTextToImageJobStatus } from '../../server/aiServerRoutes.ts';
import { isConfigured } from '../../server/paidAiServerClient.ts';
import { type JobEventDetails, type JobLifecycle, type JobPatch, jobLifecycle } from '../jobLifecycle.ts';
import {
  type JobKind,
  readWatchedJob,
  readWatchSource,
  rowTypeOf,
  takesType,
  teamFields,
  type WatchedJob,
} from './jobKind.ts';

/**
 * A given server object replaces all three functions at once; there is no fallback for a single
 * one.
 */
export interface JobWatcherOptions {
  lifecycle?: Pick<JobLifecycle, 'emitJobEvent' | 'upsertLocalJobCache'>;
  session?: Pick<typeof authSessionProvider, 'captureAccountScope' | 'isAccountScopeCurrent'>;
  server?: {
    isConfigured: typeof isConfigured;
    getJobStatus: typeof getJobStatus;
    getTeamTextToImageJobStatus: typeof getTeamTextToImageJobStatus;
  };
}

/**
 * "started: true" means that the job was accepted, not that a timer is running: a final submit
 * answer can settle it before watch returns.
 */
export type WatchStart = { started: true } | { started: false; reason: string };
export type WatchResume = { resumed: true; jobId: string } | { resumed: false; skipped: true; reason: string };
export type JobWatcher = ReturnType<typeof createJobWatcher>;

/** Results often come within seconds, and some take an hour. */
const POLL_DELAYS_MS = [1500, 2500, 4000, 6000, 8000, 12_000];
const ACCEPTED_MESSAGE_KEY = 'activity:job.serverAcceptedMessage';

/**
 * Both checks are case-sensitive, so the caller decides about lower case. For kinds with
 * exactWords, "COMPLETED" is not final and polling goes on.
 */
const isActive = (word: string) => (ACTIVE_SERVER_STATUSES as readonly string[]).includes(word);
const isFinal = (word: string) => (TERMINAL_SERVER_STATUSES as readonly string[]).includes(word);

/**
 * Makes the watcher for one kind. A job enters through watch or resume, then poll and schedule
 * alternate until settle, a lost account or a missing job ends it. The map belongs to this
 * watcher, so a job must always go to the watcher of its own kind.
 */
export function createJobWatcher<Facts extends object>(
  kind: JobKind<Facts>,
  {
    lifecycle = jobLifecycle,
    session = authSessionProvider,
    server = { isConfigured, getJobStatus, getTeamTextToImageJobStatus },
  }: JobWatcherOptions = {},
) {
  // Where a fact has the same name as a common field, the fact wins, because readJob spreads it
  // last.
  type Job = WatchedJob & Facts;
  /** An entry stays in the map while its status is being read, so that the job is not watched twice. */
  const watches = new Map<string, { job: Job; timer: NodeJS.Timeout }>();
  const delays = kind.delaysMs ?? POLL_DELAYS_MS;

  /** Throws if the answer belongs to another team board than the request. */
  function watch(request: object, submitAnswer: object): WatchStart {
    const answer = recordOf(submitAnswer);
    const job = readJob(request, answer);
    // An unreadable job also ends here with this reason; resume tells the two cases apart.
    if (!job?.ownerUserId) return { started: false, reason: 'missing_owner_user_id' };
    if (!isCurrent(job)) return { started: false, reason: 'stale_account_scope' };
    const createdAt = new Date().toISOString();

    // Such a team job gets only a row at first. Windows hear of it after the first read, when its
    // team board has been checked.
    if (job.team && kind.isTeamQuietAtFirst && !answer.ownerScope) {
      writeRow(job, { status: 'pending', createdAt });
      schedule(job, 0);
      return { started: true };
    }
    // The kind decides what a final submit answer is worth: deliver it now, read the status first,
    // or follow the job as if it were still running. An answer that isn't final is followed.
    const step = isFinal(wordOf(answer)) ? kind.onFinalAnswer(job, answer) : 'follow';
    // Must come before settle and report. It throws on a foreign team board, and by then nothing
    // has been saved or sent.
    if (step === 'settle' || kind.bindsAnswer) kind.bindTeamStatus(job, answer);
    if (step === 'settle') settle(job, answer);
    if (step === 'read') void poll(job, 0);
    if (step === 'follow') {
      // An answer without a status counts as queued. The createdAt in the row also makes this
      // first write skip the deferred save.
      report(job, { ...answer, status: answer.status || 'queued' }, { row: { createdAt } });
      schedule(job, 0);
    }
    return { started: true };
  }

  /** Resumes a job of an earlier run from its row. */
  function resume(row: object): WatchResume {
    const { type, status, ...given } = recordOf(row);
    const skip = (reason: string): WatchResume => ({ resumed: false, skipped: true, reason });
    if (!server.isConfigured()) return skip('server_not_configured');
    if (!takesType(kind, type)) return skip(kind.typeRefusal);
    if (!isActive(textOf(status).toLowerCase())) return skip('not_active');
    // The row supplies the owner but the scope is that of the current sign-in, so isCurrent
    // refuses a row that belongs to another user.
    const job = readJob({ ...given, type, expectedAccountScope: session.captureAccountScope() }, {});
    if (!job) return skip('missing_job_id');
    if (!job.ownerUserId) return skip('missing_owner_user_id');
    if (!isCurrent(job)) return skip('stale_account_scope');
    const held = watches.get(job.jobId);
    // The watch of an earlier sign-in is still waiting for its next read, and will stop there.
    if (held && isCurrent(held.job)) return skip('already_watching');
    if (!job.team || !kind.isTeamQuietAtFirst) {
      const provider = {
        providerStatus: firstText(given.provider_status, given.providerStatus),
        providerJobId: firstText(given.provider_job_id, given.providerJobId),
      };
      report(job, { status, ...provider }, { event: provider, meta: { resumedAfterRestart: true } });
    }
    schedule(job, 0);
    return { resumed: true, jobId: job.jobId };
  }

  // The attempt is the index of the delay to wait after this read. schedule(job, 0) waits 1500 ms
  // and calls poll(job, 1), which waits 2500 ms before the next read.
  async function poll(job: Job, attempt: number): Promise<void> {
    if (!isCurrent(job)) return forget(job);
    try {
      const status = await readStatus(job);
      // The account can change during the await, so it is checked again before anything is saved
      // or sent.
      if (!isCurrent(job)) return forget(job);
      // Stands before the final check so that a result of another board is never delivered. A
      // mismatch throws into the catch below, where endsTeamJob decides whether to stop or to read
      // again.
      kind.bindTeamStatus(job, status);
      if (isFinal(wordOf(status))) return settle(job, status);
      const provider = {
        providerStatus: firstText(status.providerStatus),
        providerJobId: firstText(status.providerJobId),
      };
      const queueWaiting = String(status.status).toLowerCase() === 'queued';
      report(job, status, {
        event: { queueWaiting, ...provider },
        meta: { providerStatus: provider.providerStatus },
      });
    } catch (error) {
      // The account comes first: after a change, even a failure of the job is dropped without an
      // event.
      if (!isCurrent(job) || endsTeamJob(job, error)) return forget(job);
      // Only personal jobs are reported missing here. For a team job this code ends the watch only
      // if the kind lists it in teamFailures; otherwise polling goes on.
      if (!job.team && codeOf(error) === 'job_not_found') {
        forget(job);
        lifecycle.emitJobEvent('job:missing', job.jobId, {});
        return;
      }
      // Other errors are logged and retried with the next delay. There is no limit on the number
      // of tries.
      const facts = { jobId: job.jobId, message: messageOf(error), code: codeOf(error) };
      console.warn(`[${kind.name}:paid-server] status poll failed:`, facts);
    }
    schedule(job, attempt);
  }

  async function readStatus(job: Job): Promise<LooseRecord> {
    // The cast holds because poll has just run isCurrent, which is false without a scope.
    const scope = { expectedAccountScope: job.expectedAccountScope as NonNullable<Job['expectedAccountScope']> };
    const read = job.team ? server.getTeamTextToImageJobStatus : server.getJobStatus;
    const status = await read(job.jobId, scope);
    if (!status) throw codedError('invalid_server_response', { message: 'The status of the job is empty.' });
    return status;
  }

  // Tells whether the error ends a team job. "end" stops without a trace, while an entry with a
  // message marks the row as failed and sends the event. The row keeps the code and the event
  // carries the readable message.
  function endsTeamJob(job: Job, error: unknown): boolean {
    const code = codeOf(error) ?? '';
    const failure = job.team ? kind.teamFailures?.[code] : undefined;
    if (!failure) return false;
    if (failure !== 'end') {
      writeRow(job, { status: 'failed', error: code, ack: failure.isAcknowledged });
      lifecycle.emitJobEvent('job:failed', job.jobId, { error: failure.message, failureCode: code });
    }
    return true;
  }

  // Clears the watch first, so no later timer can deliver the job a second time. Final words other
  // than "completed" and "cancelled" count as failures.
  function settle(job: Job, status: LooseRecord): void {
    clearWatch(job.jobId);
    const word = wordOf(status);
    if (word === 'completed') complete(job, status);
    else if (word === 'cancelled') cancel(job, status);
    else {
      // "reconcile_required" replaces the server's own code, since windows choose their text by
      // it. Other failures keep their code, or get "job_failed" if there is none.
      const failureCode = word === 'reconcile_required' ? word : (firstText(status.failureCode) ?? 'job_failed');
      const failureMessageForUser = firstText(status.failureMessageForUser);
      fail(job, { error: failureText(job, status, word), failureCode, failureMessageForUser });
    }
  }

  function complete(job: Job, status: LooseRecord): void {
    const completed = kind.completed(job, status);
    const { assetId, taskId } = completed;
    // An asset id alone is enough unless the kind has isWhole. A 3D job with an asset but no model
    // URL, for example, fails with the noResult text.
    if (assetId && (kind.isWhole?.(job, completed) ?? true)) {
      writeRow(job, { status: 'success', assetId, taskId, ack: false });
      lifecycle.emitJobEvent('job:completed', job.jobId, completed);
    } else {
      fail(job, { error: kind.texts(job, status).noResult, failureCode: 'job_result_missing' });
    }
  }

  function fail(job: Job, failure: JobEventDetails<'job:failed'>): void {
    writeRow(job, { status: 'failed', error: failure.error });
    lifecycle.emitJobEvent('job:failed', job.jobId, failure);
  }

  function cancel(job: Job, status: LooseRecord): void {
    const failureCode = firstText(status.failureCode);
    const failureMessageForUser = firstText(status.failureMessageForUser);
    const error = failureMessageForUser ?? failureCode ?? 'cancelled';
    writeRow(job, { status: 'cancelled', error });
    lifecycle.emitJobEvent('job:cancelled', job.jobId, {
      error,
      message: error,
      failureCode,
      failureMessageForUser,
      meta: metaOf(job),
    });
  }

  // Takes the first text that exists: the server's message, the kind's reconcile text, the failure
  // code, the general text. A "failed" status with only the code "no_credit" thus shows
  // "no_credit". hidesServerText puts the kind's text first, but only for "reconcile_required".
  function failureText(job: Job, status: LooseRecord, word: string): string {
    const { reconcile, failed } = kind.texts(job, status);
    const own = word === 'reconcile_required' ? reconcile : null;
    if (own && kind.hidesServerText) return own;
    return firstText(status.failureMessageForUser) ?? own ?? firstText(status.failureCode) ?? failed;
  }

  /** Saves the status of a running job and sends it to all windows. */
  function report(
    job: Job,
    serverStatus: LooseRecord,
    { row = {}, event = {}, meta = {} }: { row?: Partial<JobPatch>; event?: LooseRecord; meta?: LooseRecord } = {},
  ): void {
    const status = rendererStatus(textOf(serverStatus.status).toLowerCase());
    const taskId = kind.keepsProviderJobId ? firstText(serverStatus.providerJobId) : null;
    // Don't save the file for every progress step: the server can be asked again.
    writeRow(job, { status, taskId, ...row }, { deferSave: !row.createdAt });
    // The order of the spreads matters: event can override status and progress, but not meta,
    // which is merged last from the job and the caller.
    lifecycle.emitJobEvent('job:updated', job.jobId, {
      ...teamFields(job),
      status,
      progress: progressOf(serverStatus),
      ...(kind.isAnnounced && { activityMessageKey: ACCEPTED_MESSAGE_KEY }),
      ...event,
      meta: { ...metaOf(job), ...meta },
    });
  }

  function writeRow(job: Job, patch: Partial<JobPatch>, options?: { deferSave: boolean }): void {
    const { jobId: id, tempTaskId, boardId, ownerUserId: userId } = job;
    const context = `paid-${kind.name}-server watcher`;
    const row = { id, type: rowTypeOf(kind, job), tempTaskId, boardId, userId, ...patch };
    lifecycle.upsertLocalJobCache(row, context, options);
  }

  // The kind's meta can replace the common fields, as magic erase does with sourceAssetId, but not
  // serverBacked.
  function metaOf(job: Job) {
    const { boardId, sourceAssetId, sourceNodeId } = job;
    return { boardId, sourceAssetId, sourceNodeId, ...kind.meta?.(job), serverBacked: true as const };
  }

  // Reduces server words to those that windows know. Kinds with hasFewSteps show "downloading" and
  // "pending" as running, and an unknown word such as "provider_waiting" is running too.
  function rendererStatus(word: string): JobStatusWord {
    if (word === 'result_ingesting' || (word === 'downloading' && !kind.hasFewSteps)) return 'downloading';
    return word === 'queued' || (word === 'pending' && !kind.hasFewSteps) ? 'pending' : 'running';
  }

  // The kind's steps override the defaults for queued and completed. A word in neither list gets
  // the kind's "other" value, or 35.
  function progressOf({ status }: LooseRecord): number {
    const word = kind.exactWords === 'all' ? status : textOf(status).toLowerCase();
    const { other = 35, ...steps } = kind.progress;
    const table: Readonly<Record<string, number>> = { queued: 10, completed: 100, ...steps };
    return table[String(word)] ?? other;
  }

  function wordOf({ status }: LooseRecord): string {
    return kind.exactWords ? String(status ?? '') : textOf(status).toLowerCase();
  }

  function readJob(given: object, answer: LooseRecord): Job | null {
    const from = readWatchSource(given, answer);
    const job = readWatchedJob(from);
    return job && { ...job, ...kind.readFacts(from) };
  }

  // True only if the job has an owner, its scope names the same user, and the session still
  // accepts that scope. A new sign-in of the same user therefore makes old jobs stale.
  function isCurrent({ ownerUserId, expectedAccountScope: scope }: WatchedJob): boolean {
    return ownerUserId !== null && scope?.userId === ownerUserId && session.isAccountScopeCurrent(scope);
  }

  /** The timer doesn't keep the process alive, because the server finishes the job without it. */
  function schedule(job: Job, attempt: number): void {
    // Keeps one timer per job: a new watch of the same job replaces the old one.
    clearWatch(job.jobId);
    // Later attempts stay at the last delay. With the six default delays, attempt 9 uses index 5
    // and waits 12 seconds.
    const delay = delays[Math.min(attempt, delays.length - 1)];
    watches.set(job.jobId, { job, timer: setTimeout(() => void poll(job, attempt + 1), delay).unref() });
  }

  function forget(job: Job): void {
    // Compares the job object, not just its id: after a new sign-in, resume may have put another
    // watch under the same id, which the old poll must not remove.
    if (watches.get(job.jobId)?.job === job) clearWatch(job.jobId);
  }

  function clearWatch(jobId: string): void {
    // Works for an unknown id too, because clearTimeout ignores undefined.
    clearTimeout(watches.get(jobId)?.timer);
    watches.delete(jobId);
  }

  return Object.freeze({ watch, resume });
}
