import type { ModelDownloadProgress, VisionFailure } from '../vision/modelFiles.ts';
import type { Call } from './form.ts';

export type LoadedModel<Content> = { ok: true; version: string } & Content;

export interface BgRemoverCalls {
  /** Downloads the model first, if necessary. With `asAddress`, workers of the page can load it from there. */
  'bg-remover:load-model': Call<
    { asAddress: true } | undefined,
    LoadedModel<{ bytes: Uint8Array<ArrayBuffer> }> | LoadedModel<{ address: string }> | VisionFailure
  >;
}

export interface BgRemoverEvents {
  /** Progress of the download of any model, sent to all windows. */
  'bg-remover:model-progress': ModelDownloadProgress;
}
