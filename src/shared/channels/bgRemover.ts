import type { ModelDownloadProgress, VisionFailure } from '../vision/modelFiles.ts';
import type { Call } from './form.ts';

export interface BgRemoverCalls {
  /** Downloads the model first, if necessary. */
  'bg-remover:load-model': Call<
    undefined,
    { ok: true; version: string; bytes: Uint8Array<ArrayBuffer> } | VisionFailure
  >;
}

export interface BgRemoverEvents {
  /** Progress of the download of any model, sent to all windows. */
  'bg-remover:model-progress': ModelDownloadProgress;
}
