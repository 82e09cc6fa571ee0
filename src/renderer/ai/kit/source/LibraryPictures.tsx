import { LibraryBig } from 'lucide-react';
import { useEffect, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { extToMime } from '../../../../shared/assets/assetMimeUtils.ts';
import { pause } from '../../../../shared/async/pause.ts';
import { codeOf } from '../../../../shared/errors/codedError.ts';
import { FAVORITES, type LibraryItem } from '../../../../shared/library/libraryRecords.ts';
import { normalizeExt } from '../../../../shared/library/libraryTypePolicy.ts';
import { savedMaterialSize } from '../../../../shared/library/materialSize.ts';
import { recordOf } from '../../../../shared/records/looseValues.ts';
import { captureAccountScope, invokeMain } from '../../../bridge/index.ts';
import { useLoaded } from '../../../platform/useLoaded.ts';
import { addToast, Button, ListState, Message, SearchField, Select, SkeletonTiles } from '../../../ui/index.ts';
import { PictureGrid } from './PictureGrid.tsx';
import styles from './Source.module.css';
import { type SourcePicture, sourceFailure, sourceFailureText, sourceOfFile } from './sourcePicture.ts';
import { usePages } from './usePages.ts';

const PAGE = 120;
const SEARCH_DELAY_MS = 250;
const ALL = 'all';

interface LibraryPicturesProps {
  onPick: (picture: SourcePicture) => void;
}

/** Lists the pictures in the account's own library. */
export function LibraryPictures({ onPick }: LibraryPicturesProps) {
  const { t } = useTranslation('aiTools');
  const [search, setSearch] = useState('');
  const [folderId, setFolderId] = useState(ALL);
  const [found] = useLoaded(() => invokeMain('library:list-folders'));
  const folders = found.status === 'ready' ? found.value.folders : [];
  return (
    <>
      <div className={styles.filters}>
        <SearchField label={t('source.librarySearch')} value={search} onChange={setSearch} />
        <Select
          aria-label={t('source.folder')}
          allowDeselect={false}
          searchable={folders.length > 8}
          value={folderId}
          onChange={(next) => setFolderId(next ?? ALL)}
          data={[
            { value: ALL, label: t('source.allFolders') },
            { value: FAVORITES, label: t('source.favorites') },
            ...folders.map(({ id, name }) => ({ value: id, label: name })),
          ]}
        />
      </div>
      <FoundPictures key={`${folderId} ${search}`} folderId={folderId} search={search.trim()} onPick={onPick} />
    </>
  );
}

interface FoundPicturesProps extends LibraryPicturesProps {
  folderId: string;
  search: string;
}

function FoundPictures({ folderId, search, onPick }: FoundPicturesProps) {
  const { t } = useTranslation('aiTools');
  const list = usePages(PAGE, async (offset) => {
    if (search) await pause(SEARCH_DELAY_MS);
    const place = folderId === ALL ? {} : { folderId };
    return invokeMain('library:list-items', { ...place, search, filterType: 'image', limit: PAGE, offset });
  });

  async function pick(item: LibraryItem): Promise<void> {
    try {
      onPick({ ...(await sourceOfItem(item)), materialSize: savedMaterialSize(item.nodeData) });
    } catch (error) {
      console.warn('[ai] a picture of the library could not be read:', error);
      addToast({ type: 'error', message: sourceFailureText(error) });
    }
  }
  const isFiltered = search !== '' || folderId !== ALL;
  return (
    <ListState
      status={list.status}
      failure={t('source.libraryFailed')}
      onRetry={list.reload}
      skeleton={<SkeletonTiles count={8} minWidth={140} />}
      isEmpty={list.items.length === 0}
      empty={<Message icon={LibraryBig} title={t(isFiltered ? 'source.notFound' : 'source.libraryEmpty')} />}
    >
      <PictureGrid
        hasNames
        pictures={list.items.map((item) => ({
          key: item.id,
          name: item.name,
          picture: <ItemPicture itemId={item.id} />,
          pick: () => void pick(item),
        }))}
      />
      {list.left > 0 && (
        <Button variant="quiet" fullWidth onClick={list.more}>
          {t('source.more')}
        </Button>
      )}
    </ListState>
  );
}

async function sourceOfItem(item: LibraryItem): Promise<SourcePicture> {
  // The AI providers reject bitmaps, and only the window can convert them.
  if (normalizeExt(item.fileExt ?? '') === '.bmp') return sourceOfFile(await readItem(item));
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
  if (!answer.success || !('buffer' in answer) || !answer.buffer)
    throw sourceFailure('missing', recordOf(answer).error);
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
  if (!answer.success || !('assetId' in answer)) throw sourceFailure('missing', recordOf(answer).error);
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
