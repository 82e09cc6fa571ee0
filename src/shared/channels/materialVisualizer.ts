/*
 * Types the requests and answers of channels that prepare model files, hand over their bytes and
 * cache results for images. Each of the three models has a status, a prepare and a read call. The
 * analysis cache channels carry both scene analyses and mask drafts, so callers must narrow a
 * loaded answer before using it.
 */
import type {
  AnalysisHit,
  AnalysisRequest,
  AnalysisSave,
  AnalysisSaved,
  CacheAnswer,
  CacheCleared,
  CacheMiss,
  GeometryRequest,
  GeometrySave,
  GeometrySaved,
  MaskDraftHit,
  MaskDraftRequest,
  MaskDraftSave,
  MaskDraftSaved,
  StoredGeometry,
} from '../vision/caches.ts';
import type { MaskImageBytes, ModelCacheResult, ModelFileBytes, VisionFailure } from '../vision/modelFiles.ts';
import type { Call } from './form.ts';

/**
 * Has the same answer type as `PrepareModel`, so one handler can process both. Failures are part
 * of the union and must be ruled out first.
 */
type ModelStatus = Call<undefined, ModelCacheResult | VisionFailure>;
/** `force` downloads the files again. With `asAddress`, workers of the page can load them. */
type PrepareModel = Call<{ force?: boolean; asAddress?: boolean } | undefined, ModelCacheResult | VisionFailure>;
/**
 * Takes no argument, so it can't select a file. The sam2 call needs a `key` for its encoder or
 * decoder and is therefore declared separately.
 */
type ReadModelFile = Call<undefined, ModelFileBytes | VisionFailure>;

/**
 * The two caches report absence differently: analysis loads include `CacheMiss`, while geometry
 * loads return null, which must be checked before reading any property.
 */
export interface MaterialVisualizerCalls {
  'material-visualizer:mlsd-model-status': ModelStatus;
  'material-visualizer:mlsd-prepare-model': PrepareModel;
  'material-visualizer:mlsd-read-model-file': ReadModelFile;
  'material-visualizer:sam2-model-status': ModelStatus;
  'material-visualizer:sam2-prepare-model': PrepareModel;
  'material-visualizer:sam2-read-model-file': Call<{ key: 'encoder' | 'decoder' }, ModelFileBytes | VisionFailure>;
  'material-visualizer:moge2-model-status': ModelStatus;
  'material-visualizer:moge2-prepare-model': PrepareModel;
  'material-visualizer:moge2-read-model-file': ReadModelFile;
  'material-visualizer:fetch-mask-image-bytes': Call<{ url: string }, MaskImageBytes | VisionFailure>;
  /** Returns the scene analysis of an image or, with `cacheDomain`, the selection in it. */
  'material-visualizer:analysis-cache-load': Call<
    AnalysisRequest | MaskDraftRequest,
    CacheAnswer<AnalysisHit | MaskDraftHit | CacheMiss>
  >;
  'material-visualizer:analysis-cache-save': Call<
    AnalysisSave | MaskDraftSave,
    CacheAnswer<AnalysisSaved | MaskDraftSaved>
  >;
  'material-visualizer:analysis-cache-clear': Call<AnalysisRequest | MaskDraftRequest, CacheAnswer<CacheCleared>>;
  /** Returns null if no valid geometry is cached. */
  'material-visualizer:moge2-geometry-cache-load': Call<GeometryRequest, StoredGeometry | VisionFailure | null>;
  'material-visualizer:moge2-geometry-cache-save': Call<GeometrySave, CacheAnswer<GeometrySaved>>;
}
