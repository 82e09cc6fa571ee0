import { AI_JOBS } from '../../../../../shared/ai/aiJobTable.ts';
import type { JobResultFields } from '../../../../../shared/channels/job.ts';
import { firstText, type LooseRecord, recordOf } from '../../../../../shared/records/looseValues.ts';
import { completedJob, firstRecord, type JobKind, requireSameTeamJob, settleIfComplete } from './jobKind.ts';

interface ThreeDFacts {
  modelId: string | null;
  options: LooseRecord | null;
  label: string;
  providerJobId: string | null;
}

const LABEL = AI_JOBS.model.product;

export const threeDJobs: JobKind<ThreeDFacts> = {
  name: 'threed',
  jobs: [AI_JOBS.model],
  typeRefusal: 'not_threed',
  progress: { charged: 30, provider_waiting: 70, result_ingesting: 90 },
  exactWords: 'final',
  isAnnounced: true,
  keepsProviderJobId: true,
  onFinalAnswer: settleIfComplete,
  readFacts({ source, option, summary, answer }) {
    const asked = recordOf(summary.threed);
    return {
      modelId: firstText(source.modelId, asked.modelId),
      options: firstRecord(source.options, option.options, asked.options),
      label: firstText(source.label, option.resultLabel, asked.resultLabel) ?? LABEL,
      providerJobId: firstText(source.providerJobId, source.provider_job_id, answer.providerJobId),
    };
  },
  bindTeamStatus: (job, status) => requireSameTeamJob(job, status, { message: 'Team 3D status scope mismatch.' }),
  completed(job, status) {
    const mime = firstText(status.resultMime) ?? 'model/gltf-binary';
    const base = completedJob(job, status, {
      type: 'threed',
      label: job.label,
      modelLabel: LABEL,
      feature: 'threed',
      historyType: AI_JOBS.model.historyType,
      // Other formats of the model are requested with the provider's id.
      taskId: firstText(status.providerJobId) ?? job.providerJobId,
      resultMime: mime,
      mimeType: mime,
      assetType: 'model_3d',
      ...modelOf(status),
      ...(job.team && { modelId: job.modelId, thumbnailAssetId: firstText(status.thumbnailAssetId) }),
    });
    const { historyId, assetId: resultAssetId, sourceAssetId, sourceNodeId, boardId } = base;
    const result = { historyId, resultAssetId, sourceAssetId, sourceNodeId, boardId };
    return { ...base, threedRecipe: { feature: 'threed', ...result, options: job.options } };
  },
  isWhole: ({ team }, { modelUrl }) => team !== null || Boolean(modelUrl),
  texts: (_job, { failureCode }) => ({
    noResult: '3D generation completed without a result model URL.',
    reconcile:
      firstText(failureCode) === 'charged_without_provider_job_id'
        ? 'The server needs to verify this 3D job before continuing.'
        : 'The 3D job needs server verification before continuing.',
    failed: '3D generation failed.',
  }),
};

/** Returns the model's address and format. */
function modelOf(status: LooseRecord): Partial<JobResultFields> {
  const { modelUrl, glbUrl, fbxUrl, objUrl, resultAssetUrl } = status;
  const url = firstText(modelUrl, glbUrl, fbxUrl, objUrl, resultAssetUrl);
  const guessed = fbxUrl ? 'fbx' : objUrl ? 'obj' : 'glb';
  const format = firstText(status.resultFileExt, status.modelFormat) ?? guessed;
  const urlOf = (own: unknown, ofFormat: string) => firstText(own) ?? (format === ofFormat ? url : null);
  return {
    modelUrl: url,
    modelFormat: format,
    glbUrl: urlOf(glbUrl, 'glb'),
    fbxUrl: urlOf(fbxUrl, 'fbx'),
    objUrl: urlOf(objUrl, 'obj'),
  };
}
