/** Asks the server to cancel a job. The job ends here and in the windows only after the server has confirmed it. */

import type { CancelAnswer, JobCalls } from '../../../../shared/channels/job.ts';
import { codeOf, messageOf } from '../../../../shared/errors/codedError.ts';
import { textOf } from '../../../../shared/records/looseValues.ts';
import { API_SERVER, accountChanged, ownerConflict, refusal } from './jobAnswers.ts';
import { type JobHost, jobHost, readOwnJob } from './jobHost.ts';
import { capturePaidAiRequestAccountScope } from './paidAiRequestAccountScope.ts';

export function createJobCancellation(host: JobHost = jobHost) {
  const { session, lifecycle, server } = host;

  return async function handleJobCancel(request: JobCalls['job:cancel']['argument']): Promise<CancelAnswer> {
    const jobId = textOf(request?.jobId);
    if (!jobId) return { success: false, error: 'missing jobId' };
    const account = capturePaidAiRequestAccountScope(request, session);
    const { expectedUserId: userId, expectedAccountScope } = account;
    if (!account.ok || !userId) return accountChanged();
    // A job without a row of this user passes this check and goes to the server. The row may be
    // missing here although the server knows the job.
    if (readOwnJob(host, jobId, userId)?.type.startsWith('team_')) {
      return { ...refusal('team_ai_cancel_unavailable'), cancelled: false };
    }
    if (!server.isConfigured()) {
      const error = 'server_job_authority_unavailable';
      return { ...refusal(error), cancelled: false, error, source: API_SERVER };
    }
    try {
      const answer = await server.cancelJob(jobId, { expectedAccountScope });
      if (!account.isCurrent()) return accountChanged();
      // Any other status is handed on without touching the row or the windows: an answer of
      // `running` returns with `cancelled: false`, even if its `success` is true.
      if (answer?.status !== 'cancelled') return { ...answer, cancelled: false, source: API_SERVER };
      // The owner must be known before the event, since `emitJobEvent` skips jobs without one. On
      // a conflict neither the row nor the windows change.
      if (!lifecycle.registerJobOwner(jobId, userId)) return ownerConflict();
      const row = { id: jobId, userId, status: 'cancelled', error: 'cancelled' };
      // A failed write is reported in the return value rather than thrown, so the windows still
      // learn of the cancellation.
      lifecycle.upsertLocalJobCache(row, 'paid-ai-server cancel local cache');
      lifecycle.emitJobEvent('job:cancelled', jobId, {});
      return { ...answer, cancelled: true, source: API_SERVER };
    } catch (error) {
      if (!account.isCurrent()) return accountChanged();
      console.warn('[job:cancel]', { jobId, message: messageOf(error), code: codeOf(error) });
      return failedCancel(error);
    }
  };
}

function failedCancel(error: unknown): CancelAnswer {
  const {
    status = null,
    details,
    payload,
  } = error as {
    status?: number | 'timeout' | null;
    details?: unknown;
    payload?: { details?: unknown } | null;
  };
  const code = codeOf(error);
  const message = messageOf(error);
  // A code is preferred as `error`, then the message, then a fixed text. A timeout keeps its
  // `status` of `timeout`, and details in the payload take precedence over those on the error
  // itself.
  return {
    success: false,
    cancelled: false,
    source: API_SERVER,
    error: code ?? (message || 'server_cancel_failed'),
    code,
    status,
    message: message || 'Server cancel failed.',
    details: payload?.details ?? details ?? null,
  };
}
