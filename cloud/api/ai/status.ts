/** Creates the job status that the API returns. */
import type { ServerJobStatus } from '../../../src/shared/ai/serverJobStatus.ts';
import type { Cloud } from '../../contract.ts';
import { findAsset } from '../assets/objects.ts';
import type { JobRow } from './jobs.ts';

/** Download links for models are valid for a day, because users may download them much later. */
const MODEL_ADDRESS_SECONDS = 24 * 60 * 60;

export async function statusOf(cloud: Cloud, job: JobRow): Promise<ServerJobStatus> {
  const result = job.result_asset_id ? await findAsset(cloud.database, job.user_id, job.result_asset_id) : undefined;
  const status = {
    success: true,
    jobId: job.id,
    status: job.status,
    resultAssetId: job.result_asset_id,
    resultMime: result?.mime_type ?? null,
    historyId: job.history_id,
    failureCode: job.failure_code,
    failureMessageForUser: job.failure_message_for_user,
    provider: job.provider,
    providerStatus: job.provider_status,
    providerJobId: job.provider_job_id,
  };
  if (job.type !== 'threed' || !result) return status;
  const modelUrl = cloud.objects.presignGet(cloud.buckets.assets, result.object_key, {
    expiresSeconds: MODEL_ADDRESS_SECONDS,
  });
  return { ...status, modelUrl, glbUrl: modelUrl, modelFormat: result.file_ext };
}
