/** Background removal, magic erase and upscale: one input image, one output image. */
import { AI_JOBS } from '../../../../../shared/ai/aiJobTable.ts';
import {
  firstPresent,
  firstText,
  isRecord,
  type LooseRecord,
  recordOf,
} from '../../../../../shared/records/looseValues.ts';
import { completedJob, firstRecord, type JobKind, requireSameTeamJob, settleIfComplete } from './jobKind.ts';

/**
 * Percentages for the three kinds below. Other words fall back to the watcher's values: 10 for
 * queued, 100 for completed, 35 for the rest.
 */
const PROGRESS = { charged: 25, provider_waiting: 60, result_ingesting: 85 };
const { bgRemove, magicErase, upscale } = AI_JOBS;
const BG_REMOVER = bgRemove.product;
const MAGIC_ERASE = magicErase.product;
const UPSCALER = upscale.product;

/**
 * With exactWords "all", progress is looked up by the word as sent: "QUEUED" would show 35
 * percent, not 10. With hidesServerText, the reconcile text below wins over the server's message.
 */
export const bgRemoveJobs: JobKind<{ dimensions: LooseRecord | null }> = {
  name: 'bg-remove',
  jobs: [bgRemove],
  typeRefusal: 'not_bg_remove',
  progress: PROGRESS,
  exactWords: 'all',
  onFinalAnswer: settleIfComplete,
  hidesServerText: true,
  // The dimensions in the request come first, then those of the source image in the summary.
  readFacts: ({ source, summary }) => ({
    dimensions: firstRecord(source.dimensions, recordOf(summary.source).dimensions),
  }),
  // Throws if the status belongs to another team job. This kind has no teamFailures, so during
  // polling the watcher logs the mismatch and reads again.
  bindTeamStatus: (job, status) =>
    requireSameTeamJob(job, status, { message: `Team ${BG_REMOVER} status scope mismatch.` }),
  // Team jobs also get the model, the output and the dimensions. The dimensions in the final
  // status win over those remembered from the request.
  completed: (job, status) =>
    completedJob(job, status, {
      type: 'bg_remove',
      label: BG_REMOVER,
      feature: 'bg_remove',
      historyType: bgRemove.historyType,
      // PNG keeps the transparent background.
      resultMime: 'image/png',
      mimeType: 'image/png',
      // The cut-out is also the mask over the image from which it was made.
      fgAssetId: firstText(status.resultAssetId),
      maskAssetId: firstText(status.resultAssetId),
      bgAssetId: job.sourceAssetId,
      ...(job.team && {
        modelId: 'bria-background-remove',
        sourceDimensions: firstRecord(status.dimensions) ?? job.dimensions,
        output: firstRecord(status.output),
      }),
    }),
  texts: () => ({
    noResult: `${BG_REMOVER} completed without a result asset.`,
    reconcile: `The ${BG_REMOVER} result was produced, but server storage needs recovery.`,
    failed: `${BG_REMOVER} failed.`,
  }),
};

/**
 * Up to three images belong to a job: the user's original, the prepared copy and the mask. Ids
 * that can't be found are null, and completed and meta must cope with that.
 */
interface MagicEraseFacts {
  magicErase: LooseRecord;
  preparedSourceAssetId: string | null;
  maskAssetId: string | null;
  originalSourceAssetId: string | null;
  sizeMode: string;
}

const VERIFY_ERASE = `The server needs to verify this ${MAGIC_ERASE} job before continuing.`;
const STORE_ERASE = `The ${MAGIC_ERASE} result was produced, but server storage needs recovery.`;
/**
 * Groups the codes by what is known: either the state of the job has to be verified, or a result
 * exists but was not stored. Other codes, and a missing one, get the general text in texts.
 */
const ERASE_RECONCILE_TEXTS: ReadonlyMap<unknown, string> = new Map([
  ['charged_without_provider_job_id', VERIFY_ERASE],
  ['provider_submit_uncertain', VERIFY_ERASE],
  ['result_ingest_failed', STORE_ERASE],
  ['result_ingesting_timeout', STORE_ERASE],
  [
    'provider_waiting_timeout',
    `${MAGIC_ERASE} has been waiting on the provider for too long. The server needs to verify it before continuing.`,
  ],
]);

/**
 * Without hidesServerText, a server message for the user comes before the reconcile texts chosen
 * here.
 */
export const magicEraseJobs: JobKind<MagicEraseFacts> = {
  name: 'magic-erase',
  jobs: [magicErase],
  typeRefusal: 'not_magic_erase',
  progress: PROGRESS,
  exactWords: 'all',
  onFinalAnswer: settleIfComplete,
  readFacts({ source, meta, summary }) {
    // The options are taken whole from one place. If the request has a magicErase record, the one
    // in the summary is ignored, even for fields that the first one lacks.
    const asked = isRecord(source.magicErase) ? source.magicErase : recordOf(summary.magicErase);
    return {
      magicErase: asked,
      preparedSourceAssetId: firstText(
        source.preparedSourceAssetId,
        source.prepared_source_asset_id,
        asked.preparedSourceAssetId,
        recordOf(summary.preparedSource).assetId,
        source.sourceAssetId,
        source.source_asset_id,
      ),
      maskAssetId: firstText(source.maskAssetId, meta.maskAssetId, recordOf(summary.mask).assetId, asked.maskAssetId),
      originalSourceAssetId: firstText(source.originalSourceAssetId, asked.originalSourceAssetId),
      sizeMode: firstText(source.sizeMode, asked.sizeMode) ?? 'standard',
    };
  },
  bindTeamStatus: (job, status) =>
    requireSameTeamJob(job, status, { message: `Team ${MAGIC_ERASE} status scope mismatch.` }),
  completed: (job, status) =>
    completedJob(job, status, {
      type: 'magic_erase',
      label: MAGIC_ERASE,
      feature: 'magic_erase',
      historyType: magicErase.historyType,
      // Use the user's own image, not the copy that was prepared for the provider.
      sourceAssetId: job.originalSourceAssetId ?? job.sourceAssetId,
      maskAssetId: job.maskAssetId,
      originalSourceAssetId: job.originalSourceAssetId,
      preparedSourceAssetId: job.preparedSourceAssetId,
      sizeMode: job.sizeMode,
      ...(job.team && { modelId: 'flux-pro-v1-erase', options: firstRecord(status.magicErase) ?? job.magicErase }),
    }),
  // The failure code picks the reconcile text: "provider_waiting_timeout" gives the sentence about
  // waiting too long, and an unlisted code gives the general one.
  texts: (_job, { failureCode }) => ({
    noResult: `${MAGIC_ERASE} completed without a result asset.`,
    reconcile:
      ERASE_RECONCILE_TEXTS.get(firstText(failureCode)) ??
      `The ${MAGIC_ERASE} job needs server verification before continuing.`,
    failed: `${MAGIC_ERASE} failed.`,
  }),
  // Replaces the watcher's own sourceAssetId, so that progress events name the same image as the
  // completed event.
  meta: ({ sourceAssetId, originalSourceAssetId, maskAssetId }) => ({
    sourceAssetId: originalSourceAssetId ?? sourceAssetId,
    maskAssetId,
  }),
};

/**
 * Without a model, option or output the field is null. The label falls back to the product name,
 * so it is always a text.
 */
interface UpscaleFacts {
  modelId: string | null;
  optionId: string | null;
  output: LooseRecord | null;
  label: string;
}

/**
 * Sets no exactWords, unlike the two kinds above, so status words are compared in lower case and
 * "COMPLETED" also ends the job. isAnnounced adds the "accepted" message to the progress events.
 */
export const upscaleJobs: JobKind<UpscaleFacts> = {
  name: 'upscaler',
  jobs: [upscale],
  typeRefusal: 'not_upscaler',
  progress: PROGRESS,
  isAnnounced: true,
  onFinalAnswer: settleIfComplete,
  // Reads the request first, then the chosen option, the summary and the meta data. modelId
  // differs: it has no option to ask, and meta comes before the summary.
  readFacts({ source, meta, option, summary }) {
    const asked = recordOf(summary.upscaler);
    return {
      modelId: firstText(firstPresent(source.modelId, meta.modelId, asked.modelId)),
      optionId: firstText(source.optionId, option.optionId, asked.optionId, meta.optionId),
      output: firstRecord(source.output, option.output, asked.output, meta.output),
      label: firstText(source.label, option.resultLabel, asked.resultLabel, meta.label) ?? UPSCALER,
    };
  },
  bindTeamStatus: (job, status) =>
    requireSameTeamJob(job, status, { message: `Team ${UPSCALER} status scope mismatch.` }),
  // The model, option, output and label are those remembered when the watch began; this code takes
  // none of them from the final status.
  completed: (job, status) =>
    completedJob(job, status, {
      type: 'upscale',
      label: job.label,
      feature: 'upscaler',
      historyType: upscale.historyType,
      modelId: job.modelId,
      optionId: job.optionId,
      output: job.output,
    }),
  // The reconcile text appears only if the server sends no message of its own. The last text needs
  // a failure with neither a message nor a code.
  texts: () => ({
    noResult: `${UPSCALER} completed without a result asset.`,
    reconcile: `The ${UPSCALER} result needs server verification before continuing.`,
    failed: `${UPSCALER} failed.`,
  }),
};
