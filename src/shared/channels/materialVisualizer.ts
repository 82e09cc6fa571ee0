import type { Unbuilt } from './form.ts';

export interface MaterialVisualizerCalls {
  'material-visualizer:mlsd-model-status': Unbuilt;
  'material-visualizer:mlsd-prepare-model': Unbuilt;
  'material-visualizer:mlsd-read-model-file': Unbuilt;
  'material-visualizer:sam2-model-status': Unbuilt;
  'material-visualizer:sam2-prepare-model': Unbuilt;
  'material-visualizer:sam2-read-model-file': Unbuilt;
  'material-visualizer:moge2-model-status': Unbuilt;
  'material-visualizer:moge2-prepare-model': Unbuilt;
  'material-visualizer:moge2-read-model-file': Unbuilt;
  'material-visualizer:fetch-mask-image-bytes': Unbuilt;
  'material-visualizer:analysis-cache-load': Unbuilt;
  'material-visualizer:analysis-cache-save': Unbuilt;
  'material-visualizer:analysis-cache-clear': Unbuilt;
  'material-visualizer:moge2-geometry-cache-load': Unbuilt;
  'material-visualizer:moge2-geometry-cache-save': Unbuilt;
}
