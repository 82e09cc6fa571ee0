/** AI routes of the API server that need nothing but their body. */
import { recordOf, textOf } from '../../../../shared/ai/looseValues.ts';
import type { AccountScope } from '../../../supabase/auth/authSessionProvider.ts';
import { requestJson } from './paidAiServerClient.ts';

interface AiRequest {
  expectedAccountScope: AccountScope;
  jobId?: string;
}

interface AiRouteOptions {
  /** The job id makes a repeated submit harmless. */
  withJobKey?: boolean;
  timeoutMs?: number;
}

/** `const submitVideoJob = aiOperation('/api/ai/video/jobs', buildVideoSubmitBody, { withJobKey: true })` */
export function aiOperation<Payload extends AiRequest>(
  route: `/api/ai/${string}`,
  buildBody: (payload: Payload) => unknown,
  { withJobKey = false, timeoutMs }: AiRouteOptions = {},
): (payload: Payload) => Promise<unknown> {
  return (payload) => {
    const jobId = withJobKey ? payload.jobId?.trim() : '';
    return requestJson(route, {
      method: 'POST',
      body: buildBody(payload),
      headers: jobId ? { 'Idempotency-Key': jobId } : {},
      timeoutMs,
      expectedAccountScope: payload.expectedAccountScope,
    });
  };
}

export function getTeamTextToImageJobStatus(
  jobId: string,
  { expectedAccountScope }: Pick<AiRequest, 'expectedAccountScope'>,
): Promise<unknown> {
  return requestJson(`/api/team/ai/text-to-image?jobId=${encodeURIComponent(jobId)}`, { expectedAccountScope });
}

/** The further views of a multiview model. Without any there is no member at all, and the request stays single-image. */
export function threeDViewAssetIds(value: unknown): Partial<Record<'left' | 'back' | 'right', string>> | undefined {
  const given = recordOf(value);
  const views = ['left', 'back', 'right'].map((view) => [view, textOf(given[view])]).filter(([, assetId]) => assetId);
  return views.length > 0 ? Object.fromEntries(views) : undefined;
}
