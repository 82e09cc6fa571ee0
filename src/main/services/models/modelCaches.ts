/** The caches of model files. Windows are notified of download progress. */
import type { VisionModel } from '../../../shared/vision/modelFiles.ts';
import { sendToAllWindows } from '../../supabase/auth/authPlatform.ts';
import { createModelAssetCache } from './modelAssetCacheService.ts';
import { MODEL_CONFIGS } from './modelConfigs.ts';

/**
 * The caches are created once, when the module loads, so all importers share them. Two caches for
 * one model could write the same staging file at once.
 */
export const modelCaches = {
  background: cacheOf('background'),
  lines: cacheOf('lines'),
  segmentation: cacheOf('segmentation'),
  geometry: cacheOf('geometry'),
};

function cacheOf(model: VisionModel) {
  let lastPercent = -1;
  return createModelAssetCache(MODEL_CONFIGS[model], {
    onProgress(loaded, total) {
      const percent = Math.floor((loaded / total) * 100);
      // Chunks arrive far more often than the percentage changes. With a total of 1,000 bytes, 10
      // and 19 both give 1, so the second sends nothing.
      if (percent !== lastPercent) sendToAllWindows('bg-remover:model-progress', { model, loaded, total });
      lastPercent = percent;
    },
  });
}
