import { codedError } from '../../../shared/errors/codedError.ts';
import type { VisionModel } from '../../../shared/vision/modelFiles.ts';
import { invokeMain } from '../../bridge/index.ts';
import { VISION_MODEL_UNAVAILABLE, withModelProgress } from './modelProgress.ts';
import type { VisionOptions } from './visionOptions.ts';

const CHANNELS = {
  lines: 'material-visualizer:mlsd-prepare-model',
  segmentation: 'material-visualizer:sam2-prepare-model',
  geometry: 'material-visualizer:moge2-prepare-model',
} as const satisfies Partial<Record<VisionModel, string>>;

interface PreparedModel {
  version: string;
  /**
   * Returns the address of a model file. Workers load the file themselves, because sending it as a message would block
   * the window.
   */
  addressOf(key: string): string;
}

/** Downloads a model if necessary. Rejects with `VISION_MODEL_UNAVAILABLE` if there is none. */
export async function prepareModel(model: keyof typeof CHANNELS, options: VisionOptions): Promise<PreparedModel> {
  const answer = await withModelProgress(model, options, () => invokeMain(CHANNELS[model], { asAddress: true }));
  const unavailable = (message: string) => codedError(VISION_MODEL_UNAVAILABLE, { message });
  if (!answer.ok) throw unavailable(answer.error);
  const { cached, version, addresses } = answer;
  if (!cached) throw unavailable('The model is not configured');
  return {
    version,
    addressOf(key) {
      const address = addresses?.[key];
      if (!address) throw unavailable(`The file "${key}" of the model is missing`);
      return address;
    },
  };
}
