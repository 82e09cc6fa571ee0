import type { Call } from './form.ts';

export interface MaterialVisualizerCalls {
  'material-visualizer:mlsd-model-status': Call<unknown, unknown>;
  'material-visualizer:mlsd-prepare-model': Call<unknown, unknown>;
  'material-visualizer:mlsd-read-model-file': Call<unknown, unknown>;
  'material-visualizer:sam2-model-status': Call<unknown, unknown>;
  'material-visualizer:sam2-prepare-model': Call<unknown, unknown>;
  'material-visualizer:sam2-read-model-file': Call<unknown, unknown>;
  'material-visualizer:moge2-model-status': Call<unknown, unknown>;
  'material-visualizer:moge2-prepare-model': Call<unknown, unknown>;
  'material-visualizer:moge2-read-model-file': Call<unknown, unknown>;
  'material-visualizer:fetch-mask-image-bytes': Call<unknown, unknown>;
  'material-visualizer:analysis-cache-load': Call<unknown, unknown>;
  'material-visualizer:analysis-cache-save': Call<unknown, unknown>;
  'material-visualizer:analysis-cache-clear': Call<unknown, unknown>;
  'material-visualizer:moge2-geometry-cache-load': Call<unknown, unknown>;
  'material-visualizer:moge2-geometry-cache-save': Call<unknown, unknown>;
}
