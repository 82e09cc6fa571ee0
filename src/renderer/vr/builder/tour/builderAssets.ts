import { invokeMain } from '../../../bridge/index.ts';
import type { VrAssets } from '../../viewer/assets.tsx';
import { answerOf } from './tourSession.ts';

/** Loads the files of tours from this computer. */
export const builderAssets: VrAssets = {
  async resolveAssetUrl({ assetId }) {
    const { buffer, mimeType } = answerOf(await invokeMain('vr-builder:get-asset-url', { assetId: assetId ?? '' }));
    return URL.createObjectURL(new Blob([buffer as Uint8Array<ArrayBuffer>], { type: mimeType }));
  },
  releaseAssetUrl: (url) => URL.revokeObjectURL(url),
};
