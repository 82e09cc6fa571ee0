import { messageOf } from '../../../shared/errors/codedError.ts';
import { type ReadableAssets, readPictureFile } from '../../board/nodes/picture/readPicture.ts';
import { useLoadedAsset } from '../kit/viewer/useLoadedAsset.ts';
import { measurePicture } from './retouchWork.ts';
import type { PictureFacts, RetouchSource } from './retouchWorker.ts';

export interface OpenedPicture {
  source: RetouchSource;
  facts: PictureFacts;
}

/** Returns the picture file with its measurements, or null while it is loading. */
export function useRetouchSource(assets: ReadableAssets, assetId: string | null): OpenedPicture | 'missing' | null {
  return useLoadedAsset(assets, assetId, (id) =>
    openPicture(assets, id).catch((error) => {
      console.warn('[Retouch] a picture could not be opened:', messageOf(error));
      throw error;
    }),
  );
}

export async function openPicture(assets: ReadableAssets, assetId: string): Promise<OpenedPicture> {
  const source = { assetId, file: await readPictureFile(assets, assetId) };
  return { source, facts: await measurePicture(source) };
}
