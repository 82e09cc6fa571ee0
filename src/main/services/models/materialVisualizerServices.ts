/** Registers the local services of the material visualizer and region edits: models, selections and analyses. */
import type { Desktop } from '../../../desktop/contract.ts';
import { recordOf } from '../../../shared/records/looseValues.ts';
import type { ModelCacheResult } from '../../../shared/vision/modelFiles.ts';
import type { AppChannels } from '../../bridge/channels.ts';
import { publishedAddresses } from '../../utils/publishedAddresses.ts';
import { clearAnalysis, loadAnalysis, saveAnalysis } from './caches/analysisCache.ts';
import { loadGeometry, saveGeometry } from './caches/geometryCache.ts';
import { clearMaskDraft, loadMaskDraft, MASK_DRAFT_CACHE_DOMAIN, saveMaskDraft } from './caches/maskDraftCache.ts';
import { fetchAutoSelectMaskImageBytes } from './maskImages.ts';
import type { ModelAssetCache } from './modelAssetCacheService.ts';
import { modelCaches } from './modelCaches.ts';
import { withVisionErrors } from './visionErrors.ts';

/**
 * The keys are also parts of channel names and error codes in registerModels, so renaming one
 * changes what windows must call.
 */
const SINGLE_FILE_MODELS = { mlsd: modelCaches.lines, moge2: modelCaches.geometry } as const;
const ANALYSIS_ERROR = 'material_visualizer_analysis_cache_error';
const GEOMETRY_ERROR = 'material_visualizer_moge2_geometry_cache_error';
const SEGMENTATION_ERROR = 'material_visualizer_sam2_model_error';

/**
 * Nothing is registered until `register` runs. The scheme object is needed only to turn paths of
 * valid model files into addresses that a window can load.
 */
export const createMaterialVisualizerServices = (schemes: Pick<Desktop['schemes'], 'publishFile'>) => ({
  register(channels: AppChannels): void {
    registerModels(channels, publishedAddresses(schemes));
    registerCaches(channels);
    channels.handle('material-visualizer:fetch-mask-image-bytes', (payload) =>
      withVisionErrors(SEGMENTATION_ERROR, () => fetchAutoSelectMaskImageBytes(payload)),
    );
  },
});

function registerModels(channels: AppChannels, addressOf: (file: string) => string): void {
  // Only the literal value true switches on `force` or `asAddress`, so a truthy string or number
  // from a window has no effect.
  const prepare = async (cache: ModelAssetCache, options: unknown): Promise<ModelCacheResult> => {
    const { force, asAddress } = recordOf(options);
    const result = await cache.prepare({ force: force === true });
    if (asAddress !== true) return result;
    // Damaged or missing files get no address, so a window can find a key in `files` that is
    // absent from `addresses`.
    const valid = Object.values(result.files).filter((file) => file.valid);
    return { ...result, addresses: Object.fromEntries(valid.map(({ key, path }) => [key, addressOf(path)])) };
  };
  // Each name yields three channels and one error code. For 'mlsd' these are
  // 'material-visualizer:mlsd-model-status', '-prepare-model' and '-read-model-file', with the
  // code 'material_visualizer_mlsd_model_error'.
  for (const name of ['mlsd', 'moge2'] as const) {
    const cache = SINGLE_FILE_MODELS[name];
    const code = `material_visualizer_${name}_model_error`;
    // `getStatus` can be passed without its object because it is a closure inside
    // createModelAssetCache and doesn't use `this`.
    channels.handle(`material-visualizer:${name}-model-status`, () => withVisionErrors(code, cache.getStatus));
    channels.handle(`material-visualizer:${name}-prepare-model`, (options) =>
      withVisionErrors(code, () => prepare(cache, options)),
    );
    // These models have a single file, so the channel ignores its payload and fixes the key.
    channels.handle(`material-visualizer:${name}-read-model-file`, () =>
      withVisionErrors(code, () => cache.readFileBytes({ key: 'model' })),
    );
  }
  const { segmentation } = modelCaches;
  channels.handle('material-visualizer:sam2-model-status', () =>
    withVisionErrors(SEGMENTATION_ERROR, segmentation.getStatus),
  );
  channels.handle('material-visualizer:sam2-prepare-model', (options) =>
    withVisionErrors(SEGMENTATION_ERROR, () => prepare(segmentation, options)),
  );
  // This model has two files, so the request must name one. The cache rejects keys other than
  // 'encoder' and 'decoder', including a missing one.
  channels.handle('material-visualizer:sam2-read-model-file', (request) =>
    withVisionErrors(SEGMENTATION_ERROR, () => segmentation.readFileBytes(request)),
  );
}

/** Selections and analyses share the same channels; `cacheDomain` distinguishes them. */
function registerCaches(channels: AppChannels): void {
  // A payload that is not a record, or that has another or no `cacheDomain`, counts as an
  // analysis. Loading, saving and clearing share this test, so a selection must carry the same
  // domain in all three calls to reach the same cache.
  const isMaskDraft = (payload: unknown) => recordOf(payload).cacheDomain === MASK_DRAFT_CACHE_DOMAIN;
  // The async callback also turns an error thrown synchronously by either loader into a rejected
  // promise, so withVisionErrors receives both kinds of failure in one way.
  channels.handle('material-visualizer:analysis-cache-load', (payload) =>
    withVisionErrors(ANALYSIS_ERROR, async () =>
      isMaskDraft(payload) ? loadMaskDraft(recordOf(payload)) : loadAnalysis(recordOf(payload)),
    ),
  );
  channels.handle('material-visualizer:analysis-cache-save', (payload) =>
    withVisionErrors(ANALYSIS_ERROR, async () =>
      isMaskDraft(payload) ? saveMaskDraft(recordOf(payload)) : saveAnalysis(recordOf(payload)),
    ),
  );
  channels.handle('material-visualizer:analysis-cache-clear', (payload) =>
    withVisionErrors(ANALYSIS_ERROR, () =>
      isMaskDraft(payload) ? clearMaskDraft(recordOf(payload)) : clearAnalysis(recordOf(payload)),
    ),
  );
  // Geometry has channels of its own, so `cacheDomain` plays no part here, and there is no channel
  // to clear it.
  channels.handle('material-visualizer:moge2-geometry-cache-load', (payload) =>
    withVisionErrors(GEOMETRY_ERROR, () => loadGeometry(recordOf(payload))),
  );
  channels.handle('material-visualizer:moge2-geometry-cache-save', (payload) =>
    withVisionErrors(GEOMETRY_ERROR, () => saveGeometry(recordOf(payload))),
  );
}
