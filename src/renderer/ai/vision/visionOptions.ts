import type { ModelDownloadProgress } from '../../../shared/vision/modelFiles.ts';

export interface VisionOptions {
  signal?: AbortSignal;
  /** Called while the model is being downloaded, which happens once on every computer. */
  onModelProgress?: (progress: ModelDownloadProgress) => void;
}
