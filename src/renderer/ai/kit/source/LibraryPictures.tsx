import { LibraryBig } from 'lucide-react';
import { useEffect, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { extToMime } from '../../../../shared/assets/assetMimeUtils.ts';
import { codeOf } from '../../../../shared/errors/codedError.ts';
import type { LibraryItem } from '../../../../shared/library/libraryRecords.ts';
import { captureAccountScope, invokeMain } from '../../../bridge/index.ts';
import { textOf } from '../../../locales/index.ts';
import { useLoaded } from '../../../platform/useLoaded.ts';
import { addToast, ListState, Message, SkeletonTiles } from '../../../ui/index.ts';
import { PictureGrid } from './PictureGrid.tsx';
import { failureOfSource, SOURCE_FAILURES, type SourcePicture, sourceFailure, sourceOfFile } from './sourcePicture.ts';

const MOST_ITEMS = 200;

export function LibraryPictures({ onPick }: { onPick: (picture: SourcePicture) => void }) {
  const { t } = useTranslation('aiTools');
  const [loaded, reload] = useLoaded(() =>
    invokeMain('library:list-items', { filterType: 'image', sortBy: 'newest', limit: MOST_ITEMS }),
  );
  const items = loaded.status === 'ready' ? loaded.value.items : [];

  async function pick(item: LibraryItem): Promise<void> {
    try {
      onPick(await sourceOfItem(item));
    } catch (error) {
      console.warn('[ai] a picture of the library could not be read:', error);
      addToast({ type: 'error', message: textOf(SOURCE_FAILURES[failureOfSource(error)]) });
    }
  }
  return (
    <ListState
      status={loaded.status}
      failure={t('source.libraryFailed')}
      onRetry={() => void reload()}
      skeleton={<SkeletonTiles count={8} minWidth={140} />}
      isEmpty={items.length === 0}
      empty={<Message icon={LibraryBig} title={t('source.libraryEmpty')} />}
    >
      <PictureGrid
        pictures={items.map((item) => ({
          key: item.id,
          name: item.name,
          picture: <ItemPicture itemId={item.id} />,
          pick: () => void pick(item),
        }))}
      />
    </ListState>
  );
}

async function sourceOfItem(item: LibraryItem): Promise<SourcePicture> {
  try {
    return await importItem(item);
  } catch (error) {
    // The library also contains pictures above the limit for assets. They are scaled down, like a chosen file.
    if (codeOf(error) === 'asset_upload_single_file_limit_exceeded') return sourceOfFile(await readItem(item));
    throw error;
  }
}

async function readItem({ assetId, fileExt, name }: LibraryItem): Promise<File> {
  const answer = await invokeMain('library:read-asset', { assetId: String(assetId), fileExt });
  if (!answer.success || !('buffer' in answer) || !answer.buffer) throw sourceFailure('missing');
  return new File([Uint8Array.from(answer.buffer)], `${name}${fileExt ?? ''}`, { type: extToMime(fileExt) });
}

/** The library has its own copy of the picture, so it is first stored as an asset of the account. */
async function importItem({ assetId, fileExt, name }: LibraryItem): Promise<SourcePicture> {
  const scope = captureAccountScope();
  const answer = await invokeMain('library:read-asset', {
    assetId: String(assetId),
    fileExt: fileExt ?? null,
    importToBoard: true,
    expectedUserId: scope.userId ?? '',
    expectedAccountScope: { userId: scope.userId },
  });
  if (!answer.success || !('assetId' in answer)) throw sourceFailure('missing');
  return { assetId: answer.assetId, name, boardId: null, nodeId: null };
}

function ItemPicture({ itemId }: { itemId: string }) {
  const [address, setAddress] = useState<string | null>(null);
  useEffect(() => {
    let isCurrent = true;
    invokeMain('library:read-thumb', { itemId, returnBuffer: true }).then(
      (file) => {
        if (isCurrent && file.success && file.buffer) {
          setAddress(`data:image/png;base64,${new Uint8Array(file.buffer).toBase64()}`);
        }
      },
      (error) => console.warn('[ai] a thumbnail of the library is missing:', error),
    );
    return () => {
      isCurrent = false;
    };
  }, [itemId]);
  return address && <img src={address} alt="" draggable={false} />;
}
