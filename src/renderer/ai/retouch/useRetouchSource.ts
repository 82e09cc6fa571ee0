import { useEffect, useState } from 'react';
import { messageOf } from '../../../shared/errors/codedError.ts';
import { type ReadableAssets, readPictureFile } from '../../board/nodes/picture/readPicture.ts';
import { useOnlineRetry } from '../../platform/useOnlineRetry.ts';
import { measurePicture } from './retouchWork.ts';
import type { PictureFacts, RetouchSource } from './retouchWorker.ts';

export interface OpenedPicture {
  source: RetouchSource;
  facts: PictureFacts;
}

/** Returns the picture file with its measurements, or null while it is loading. */
export function useRetouchSource(assets: ReadableAssets, assetId: string | null): OpenedPicture | 'missing' | null {
  const [opened, setOpened] = useState<{ assetId: string; picture: OpenedPicture | 'missing' } | null>(null);
  const attempt = useOnlineRetry(opened?.picture === 'missing');
  // biome-ignore lint/correctness/useExhaustiveDependencies: `attempt` repeats the request
  useEffect(() => {
    let isCurrent = true;
    if (!assetId) return;
    void openPicture(assets, assetId)
      .catch((error) => {
        console.warn('[Retouch] a picture could not be opened:', messageOf(error));
        return 'missing' as const;
      })
      .then((picture) => isCurrent && setOpened({ assetId, picture }));
    return () => {
      isCurrent = false;
    };
  }, [assets, assetId, attempt]);
  return opened?.assetId === assetId ? opened.picture : null;
}

export async function openPicture(assets: ReadableAssets, assetId: string): Promise<OpenedPicture> {
  const source = { assetId, file: await readPictureFile(assets, assetId) };
  return { source, facts: await measurePicture(source) };
}
