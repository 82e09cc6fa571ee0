/** The AI routes of the API server. Errors of the HTTP client are passed on to the caller. */

import { AI_JOBS } from '../../../../shared/ai/aiJobTable.ts';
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

interface AiRouteOptions {
  /** Sends the job id as idempotency key, so that a submit can be repeated safely. */
  withJobKey?: boolean;
  timeoutMs?: number;
}

type JobRequest = Pick<AiRequest, 'expectedAccountScope'>;

const STATUS_REQUEST_TIMEOUT_MS = 30_000;
const CANCEL_REQUEST_TIMEOUT_MS = 20_000;
const TEXTURE_REGION_PREP_TIMEOUT_MS = 60_000;

const [GEMINI_ROUTE, GPT_ROUTE] = AI_JOBS.imageEdit.routes;

export const submitVideoJob = jobSubmit(AI_JOBS.video.routes[0], bodies.buildVideoSubmitBody);
export const submitBgRemoveJob = jobSubmit(AI_JOBS.bgRemove.routes[0], bodies.buildBgRemoveSubmitBody);
export const submitTextToImageJob = jobSubmit(AI_JOBS.textToImage.routes[0], bodies.buildTextToImageSubmitBody);
export const submitMagicEraseJob = jobSubmit(AI_JOBS.magicErase.routes[0], bodies.buildMagicEraseSubmitBody);
export const submitUpscalerJob = jobSubmit(AI_JOBS.upscale.routes[0], bodies.buildUpscalerSubmitBody);
export const submitTextureJob = jobSubmit(AI_JOBS.texture.routes[0], bodies.buildTextureSubmitBody);
export const submitSeamlessTextureJob = jobSubmit(
  AI_JOBS.seamlessTexture.routes[0],
  bodies.buildSeamlessTextureSubmitBody,
);
export const submitThreeDJob = jobSubmit(AI_JOBS.model.routes[0], bodies.buildThreeDSubmitBody);
export const submitGeminiImageJob = jobSubmit(GEMINI_ROUTE, bodies.buildGeminiImageSubmitBody);
export const submitGptImage25Job = jobSubmit(GPT_ROUTE, bodies.buildGeminiImageSubmitBody);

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

export function aiOperation(
  route: `/api/ai/${string}`,
  buildBody: bodies.BodyBuilder,
  { withJobKey = false, timeoutMs }: AiRouteOptions = {},
): <Request extends AiRequest>(request: Request) => Promise<LooseRecord | null> {
  return (request) => {
    const jobId = withJobKey ? textOf(request.jobId) : '';
    return send(route, {
      method: 'POST',
      body: buildBody(request),
      headers: jobId ? { 'Idempotency-Key': jobId } : {},
      timeoutMs,
      expectedAccountScope: request.expectedAccountScope,
    });
  };
}

function jobSubmit(route: string, buildBody: bodies.BodyBuilder) {
  return aiOperation(`/api/ai/${route}/jobs`, buildBody, { withJobKey: true });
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
