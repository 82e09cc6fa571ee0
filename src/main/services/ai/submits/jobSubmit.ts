/**
 * Submits AI jobs of all kinds and starts watching the accepted ones. After an error, it asks the server once whether
 * the job exists after all: otherwise a lost answer could cost the user an image that is already paid for.
 */

import type { AiRoute } from '../../../../shared/ai/aiJobTable.ts';
import type { AcceptedSubmit, AiSubmitResult, RefusedSubmit } from '../../../../shared/channels/ai.ts';
import { codedError, codeOf, messageOf } from '../../../../shared/errors/codedError.ts';
import type { ProjectId } from '../../../../shared/ids.ts';
import { type LooseRecord, textOf } from '../../../../shared/records/looseValues.ts';
import type { AccountScope } from '../../../supabase/auth/authSessionProvider.ts';
import { isNetworkFailure } from '../../../utils/http.ts';
import type { JobPatch } from '../jobs/jobLifecycle.ts';
import {
  type JobKind,
  readWatchedJob,
  readWatchSource,
  requireSameTeamJob,
  rowTypeOf,
} from '../jobs/watching/jobKind.ts';
import type { getJobStatus, getTeamTextToImageJobStatus } from '../server/aiServerRoutes.ts';
import type { RequestAccount } from './requestAccount.ts';
import type { SubmitHost } from './submitHost.ts';
import type { TeamFields } from './teamRequest.ts';

/** The fields that the server, the watcher and the check after an error all need. */
export interface JobPayload extends Partial<TeamFields> {
  jobId?: string;
  tempTaskId?: string;
  boardId?: ProjectId;
  ownerUserId: string;
  expectedAccountScope: AccountScope;
}

export interface JobTransport<Payload extends JobPayload> {
  /** Used in log lines. */
  name: string;
  kind: JobKind;
  route: AiRoute;
  /** Whether the accepted job of a team is checked against the request immediately. */
  bindsTeamAnswer?: boolean;
  /** Returns the request with newly uploaded images, if the server could not read the first ones. */
  replaceUnreadable?(payload: Payload, error: unknown): Promise<Payload | null>;
}

export type Submitted =
  | { kind: 'accepted' | 'recovered'; answer: AiSubmitResult }
  | {
      kind: 'failed';
      error: unknown;
      /** "unheard": the server answered, but not about a job. "unknown": the server could not be asked. */
      serverJob: MissingJob;
      /** The server refused the request and has no such job, so the same request can be sent again. */
      isSurelyRefused: boolean;
    };

type MissingJob = 'none' | 'unheard' | 'unknown';

type SubmitServices = Pick<SubmitHost, 'server' | 'lifecycle' | 'watchServerJob'>;

type FailureTexts = { error: string; message: string };

export interface JobStatusReads {
  getJobStatus: typeof getJobStatus;
  getTeamTextToImageJobStatus: typeof getTeamTextToImageJobStatus;
}

/** Status 409 is not in the list, because it may mean that the server already has the job. */
const REFUSED_STATUSES: readonly unknown[] = [400, 401, 402, 403, 422];

const NEW_ROW = { status: 'pending', ack: false, error: null } as const;

const MISSING_JOB_CODES: readonly unknown[] = ['job_not_found', 'team_ai_job_not_found'];

export async function submitJob<Payload extends JobPayload>(
  transport: JobTransport<Payload>,
  payload: Payload,
  account: RequestAccount,
  host: SubmitServices,
): Promise<Submitted> {
  const { server, lifecycle } = host;
  const row = rowOf(transport.kind, payload);
  const opened = await lifecycle.persistJob(
    { ...row, ...NEW_ROW, createdAt: new Date().toISOString() },
    transport.name,
  );
  account.assertCurrent();
  // Personal jobs are also in the server's list, so they can be found again without the row.
  if (!opened.ok && payload.ownerScope) {
    const error = codedError('team_ai_local_receipt_failed', {
      message: 'Could not save the Team job before submitting.',
    });
    return { kind: 'failed', error, serverJob: 'none', isSurelyRefused: true };
  }
  let error: unknown;
  try {
    return { kind: 'accepted', answer: await submitOnce(transport, payload, account, host) };
  } catch (failure) {
    account.assertCurrent();
    error = failure;
  }
  const second = payload.ownerScope ? NOT_SENT : await submitReplaced(transport, payload, account, host, error);
  if (second.answer) return { kind: 'accepted', answer: second.answer };
  console.warn(`[${transport.name}] server facade failure:`, { jobId: payload.jobId, ...factsOf(error) });

  const found = await findAcceptedJob(transport, payload, account, server);
  if (typeof found === 'string') {
    const isSurelyRefused = !second.isSent && found === 'none' && isRefusal(error);
    const isTeamRefusal = payload.ownerScope && (isRefusal(error) || codeOf(error) === 'team_ai_runtime_disabled');
    // Otherwise, the job list would show the refused job as pending.
    if (isSurelyRefused || isTeamRefusal) {
      const reason = codeOf(error) ?? 'ai_submit_rejected';
      lifecycle.upsertLocalJobCache({ ...row, status: 'failed', error: reason, ack: true }, transport.name);
    }
    return { kind: 'failed', error, serverJob: found, isSurelyRefused };
  }
  const { jobId, status, serverBacked } = found;
  console.warn(`[${transport.name}] recovered accepted server job after submit error:`, {
    jobId,
    status,
    submitError: codeOf(error) ?? messageOf(error),
  });
  startWatching(transport, payload, found, host, 'recover accepted job');
  const { ownerScope, organizationId, projectId, boardId } = payload;
  const team = ownerScope && { ownerScope, organizationId, projectId, boardId };
  const answer = { success: true, jobId, status, serverBacked, recoveredAfterSubmitError: true, ...team } as const;
  return { kind: 'recovered', answer };
}

/** Builds the answer for the window. The fallback texts are used for errors without a code or a message. */
export function failedSubmit(
  { error, isSurelyRefused }: Extract<Submitted, { kind: 'failed' }>,
  fallback: FailureTexts,
): RefusedSubmit {
  return {
    success: false,
    error: codeOf(error) ?? fallback.error,
    ...(isNetworkFailure(error) && { code: 'network_unavailable' }),
    message: messageOf(error) || fallback.message,
    serverBacked: true,
    ...(isSurelyRefused && { notAccepted: true }),
  };
}

export function isRefusal(error: unknown): boolean {
  return REFUSED_STATUSES.includes(statusOf(error));
}

/** Whether the server answered that it has no such job. */
export function isMissingJob(error: unknown): boolean {
  const code = codeOf(error);
  // A proxy or a sign-in page of a public network can answer 404 as well, but not in the server's format.
  return MISSING_JOB_CODES.includes(code) || (statusOf(error) === 404 && code !== 'invalid_server_response');
}

export function statusOf(error: unknown): unknown {
  return (error as { status?: unknown } | null | undefined)?.status;
}

export function factsOf(error: unknown) {
  return { message: messageOf(error), code: codeOf(error) };
}

/** The row is written before the request is sent. Otherwise, a crash could leave a paid job that nobody looks for. */
function rowOf(kind: JobKind, payload: JobPayload): JobPatch {
  const { jobId: id = '', boardId, tempTaskId, ownerUserId: userId } = payload;
  const from = readWatchSource(payload, {});
  const job = readWatchedJob(from);
  const type = job && rowTypeOf(kind, { ...job, ...kind.readFacts(from) });
  return { id, type, userId, boardId, tempTaskId };
}

async function submitOnce<Payload extends JobPayload>(
  transport: JobTransport<Payload>,
  payload: Payload,
  account: RequestAccount,
  host: SubmitServices,
): Promise<AiSubmitResult> {
  account.assertCurrent();
  const answer = await host.server.submitServerJob(transport.route, payload);
  account.assertCurrent();
  if (!answer) throw codedError('invalid_server_response', { message: 'The answer to the submit is empty.' });
  if (transport.bindsTeamAnswer) requireOwnJob(payload, answer);
  if (answer.success !== true) {
    const error = textOf(answer.error) || textOf(answer.code) || 'submit_not_accepted';
    return { ...answer, success: false, error, serverBacked: true };
  }
  startWatching(transport, payload, answer, host, 'initial submit');
  return acceptedSubmit(payload, answer);
}

const NOT_SENT = { answer: null, isSent: false };

async function submitReplaced<Payload extends JobPayload>(
  transport: JobTransport<Payload>,
  payload: Payload,
  account: RequestAccount,
  host: SubmitServices,
  error: unknown,
): Promise<{ answer: AiSubmitResult | null; isSent: boolean }> {
  let isSent = false;
  try {
    const replaced = await transport.replaceUnreadable?.(payload, error);
    account.assertCurrent();
    if (!replaced) return NOT_SENT;
    isSent = true;
    return { answer: await submitOnce(transport, replaced, account, host), isSent };
  } catch (failure) {
    account.assertCurrent();
    console.warn(`[${transport.name}] server source fallback failed:`, factsOf(failure));
    return { answer: null, isSent };
  }
}

async function findAcceptedJob(
  { name }: { name: string },
  payload: JobPayload,
  account: RequestAccount,
  reads: JobStatusReads,
): Promise<AcceptedSubmit | MissingJob> {
  const { jobId, expectedAccountScope } = payload;
  if (!jobId) return 'unheard';
  try {
    const read = payload.ownerScope ? reads.getTeamTextToImageJobStatus : reads.getJobStatus;
    const status = await read(jobId, { expectedAccountScope });
    account.assertCurrent();
    if (!status?.jobId && status?.success !== true) return 'unheard';
    requireOwnJob(payload, status);
    return acceptedSubmit(payload, status);
  } catch (error) {
    account.assertCurrent();
    if (isMissingJob(error)) return 'none';
    console.warn(`[${name}] accepted job recovery status lookup failed:`, { jobId, ...factsOf(error) });
    return 'unknown';
  }
}

/** Ignore errors here: the server already has the job, and the job list finds it without a watch. */
function startWatching(
  { name, kind }: Pick<JobTransport<JobPayload>, 'name' | 'kind'>,
  payload: JobPayload,
  answer: object,
  { watchServerJob }: SubmitServices,
  context: string,
): void {
  try {
    watchServerJob(kind, payload, { ...answer });
  } catch (error) {
    const { jobId } = payload;
    console.warn(`[${name}] server watcher start failed:`, { context, jobId, message: messageOf(error) });
  }
}

function acceptedSubmit(payload: JobPayload, answer: LooseRecord): AcceptedSubmit {
  const jobId = textOf(answer.jobId) || (payload.jobId ?? '');
  return { ...answer, success: true, jobId, status: textOf(answer.status) || 'queued', serverBacked: true };
}

function requireOwnJob(payload: JobPayload, status: LooseRecord): void {
  const { jobId = '', boardId = null, ownerScope, organizationId = null, projectId = null } = payload;
  requireSameTeamJob({ jobId, boardId, team: ownerScope ? { organizationId, projectId } : null }, status);
}
