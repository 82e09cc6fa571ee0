/** The AI routes of the API server. Errors of the HTTP client are passed on to the caller. */

import type { AiRoute } from '../../../../shared/ai/aiJobTable.ts';
import { codedError } from '../../../../shared/errors/codedError.ts';
import { isRecord, type LooseRecord, textOf } from '../../../../shared/records/looseValues.ts';
import type { AccountScope } from '../../../supabase/auth/authSessionProvider.ts';
import { type RequestJsonOptions, requestJson } from './paidAiServerClient.ts';
import * as bodies from './submitBodies.ts';

export interface AiRequest {
  /** The scope that was captured before the request's first wait. It is never sent. */
  expectedAccountScope: AccountScope;
  jobId?: string | null;
}

type JobRequest = Pick<AiRequest, 'expectedAccountScope'>;

const STATUS_REQUEST_TIMEOUT_MS = 30_000;
const CANCEL_REQUEST_TIMEOUT_MS = 20_000;
const TEXTURE_REGION_PREP_TIMEOUT_MS = 60_000;

/** Starts a job. The job id is sent as idempotency key, so that a submit can be repeated safely. */
export function submitServerJob(route: AiRoute, request: AiRequest): Promise<LooseRecord | null> {
  const jobId = textOf(request.jobId);
  return post(`/api/ai/${route}/jobs`, bodies.SUBMIT_BODIES[route], request, {
    headers: jobId ? { 'Idempotency-Key': jobId } : {},
  });
}

export const analyzeScene = aiOperation('/api/ai/helpers/gemini/analyze', bodies.buildGeminiAnalyzeBody);
export const segmentFalSam = aiOperation('/api/ai/helpers/fal/sam-segment', bodies.buildFalSamBody);
export const analyzeTextureMaterial = aiOperation(
  '/api/ai/helpers/texture/material-analysis',
  bodies.buildTextureMaterialAnalysisBody,
);
export const prepareTextureRegion = aiOperation(
  '/api/ai/helpers/texture/region-prep',
  bodies.buildTextureRegionPrepBody,
  { timeoutMs: TEXTURE_REGION_PREP_TIMEOUT_MS },
);

export async function getJobStatus(jobId: string, { expectedAccountScope }: JobRequest): Promise<LooseRecord | null> {
  return send(jobRoute(jobId), { timeoutMs: STATUS_REQUEST_TIMEOUT_MS, expectedAccountScope });
}

/** Returns the status of a job of any kind that was started on a team board. */
export async function getTeamTextToImageJobStatus(
  jobId: string,
  { expectedAccountScope }: JobRequest,
): Promise<LooseRecord | null> {
  return send(`/api/team/ai/text-to-image?jobId=${encodeURIComponent(jobId)}`, { expectedAccountScope });
}

export async function cancelJob(jobId: string, { expectedAccountScope }: JobRequest): Promise<LooseRecord | null> {
  return send(jobRoute(jobId, '/cancel'), {
    method: 'POST',
    timeoutMs: CANCEL_REQUEST_TIMEOUT_MS,
    expectedAccountScope,
  });
}

export async function convertThreeDJobFormat(
  jobId: string,
  { expectedAccountScope, ...conversion }: JobRequest & { format: string; conversionId?: string; teamScope?: object },
): Promise<LooseRecord | null> {
  const body = bodies.buildThreeDConversionBody(conversion);
  return send(jobRoute(jobId, '/convert', '/api/ai/3d/jobs'), { method: 'POST', body, expectedAccountScope });
}

function aiOperation(route: `/api/ai/${string}`, buildBody: bodies.BodyBuilder, options: { timeoutMs?: number } = {}) {
  return <Request extends AiRequest>(request: Request) => post(route, buildBody, request, options);
}

function post(
  path: string,
  buildBody: bodies.BodyBuilder,
  request: AiRequest,
  options: Pick<RequestJsonOptions, 'headers' | 'timeoutMs'>,
): Promise<LooseRecord | null> {
  const { expectedAccountScope } = request;
  return send(path, { method: 'POST', body: buildBody(request), expectedAccountScope, ...options });
}

/** Returns null if the answer is empty or not an object. */
async function send(path: string, options: RequestJsonOptions): Promise<LooseRecord | null> {
  const answer = await requestJson(path, options);
  return isRecord(answer) ? answer : null;
}

function jobRoute(jobId: string, action = '', folder = '/api/ai/jobs'): string {
  const id = textOf(jobId);
  if (!id) throw codedError('missing_job_id', { message: 'jobId is required.' });
  return `${folder}/${encodeURIComponent(id)}${action}`;
}
