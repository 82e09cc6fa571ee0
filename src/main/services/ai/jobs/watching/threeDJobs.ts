/*
 * Adapts 3D model jobs to the shared JobKind shape. The request's settings are read from loose
 * records and kept on the job, and team statuses are only checked, not merged. On completion, the
 * status is searched for the model's address and format under several spellings, and these are
 * combined with the job's facts into the result and a recipe. Jobs without a team need a model
 * address to count as whole.
 */
import { AI_JOBS } from '../../../../../shared/ai/aiJobTable.ts';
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
    const model = modelOf(status);
    // MIMES has no entry for glb, so glb and unlisted formats get the glTF binary type unless the
    // status names a MIME type itself.
    const mime = firstText(status.resultMime) ?? MIMES[model.modelFormat] ?? 'model/gltf-binary';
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
      ...model,
      ...(job.team && { modelId: job.modelId, thumbnailAssetId: firstText(status.thumbnailAssetId) }),
    });
    // The recipe repeats the ids that completedJob settled on, with assetId renamed to
    // resultAssetId, so it cannot disagree with the surrounding result.
    const { historyId, assetId: resultAssetId, sourceAssetId, sourceNodeId, boardId } = base;
    const result = { historyId, resultAssetId, sourceAssetId, sourceNodeId, boardId };
    return { ...base, threedRecipe: { feature: 'threed', ...result, options: job.options } };
  },
  // A team job passes without a model address; any other job needs a non-empty one.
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

const MIMES: Readonly<Record<string, string>> = { fbx: 'application/octet-stream', obj: 'text/plain' };

/** Returns the model's address and format. If the server names no format, the end of the address decides. */
function modelOf(status: LooseRecord) {
  const read = (...names: string[]) => firstText(...names.map((name) => status[name]));
  // Each format is looked up in two spellings, such as 'fbx_url' and then 'fbxUrl'.
  const [glbUrl, fbxUrl, objUrl] = ['glb', 'fbx', 'obj'].map((format) => read(`${format}_url`, `${format}Url`));
  // A general model address wins over the ones for single formats, which are tried as glb, fbx,
  // obj. The general result address comes last.
  const url =
    read('model_url', 'modelUrl') ?? glbUrl ?? fbxUrl ?? objUrl ?? read('result_asset_url', 'resultAssetUrl') ?? null;
  const named = read('resultFileExt', 'model_format', 'modelFormat', 'result_format', 'resultFormat');
  // Allows a query or fragment after the ending: 'chair.OBJ?v=2' gives 'OBJ', lowercased below,
  // while 'chair.obj.zip' gives nothing.
  const ending = /\.(fbx|obj)(?=$|[?#])/i.exec(url ?? '')?.[1];
  // With neither a name nor a telling ending, the presence of an fbx or obj address decides, and
  // glb is the default.
  const format = (named ?? ending ?? (fbxUrl ? 'fbx' : objUrl ? 'obj' : 'glb')).toLowerCase();
  // Lends the main address only to the format it belongs to. If only 'model_url' is given and the
  // format is fbx, fbxUrl receives that address while glbUrl and objUrl are null.
  const urlOf = (own: string | null | undefined, ofFormat: string) => own ?? (format === ofFormat ? url : null);
  return {
    modelUrl: url,
    modelFormat: format,
    glbUrl: urlOf(glbUrl, 'glb'),
    fbxUrl: urlOf(fbxUrl, 'fbx'),
    objUrl: urlOf(objUrl, 'obj'),
  };
}
