import { codedError } from '../../../shared/errors/codedError.ts';
import type { VisionOptions } from './visionOptions.ts';

export interface BackgroundRemovalOptions extends VisionOptions {
  /** Called when the model is loaded and the removal itself begins. */
  onModelReady?: () => void;
}

/** Returns a PNG of the picture's size with a transparent background. */
export async function removeBackgroundLocally(_picture: Blob, _options: BackgroundRemovalOptions = {}): Promise<Blob> {
  throw codedError('vision_model_unavailable', { message: 'Background removal model is not available' });
}
