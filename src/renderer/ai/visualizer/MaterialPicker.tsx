/** Lets the user choose a material from the online library, or any picture. */

import { ImagePlus, SearchX } from 'lucide-react';
import { useEffect, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { pause } from '../../../shared/async/pause.ts';
import { messageOf } from '../../../shared/errors/codedError.ts';
import type { ProjectId } from '../../../shared/ids.ts';
import { type FolderGroup, groupFolders, withoutFurniture } from '../../../shared/library/online/folderGroups.ts';
import { onlineItemName } from '../../../shared/library/online/itemName.ts';
import { MAX_SEARCH_LENGTH, type OnlineLibraryListItem } from '../../../shared/library/online/onlineRecords.ts';
import { createPromiseCache, invokeMain } from '../../bridge/index.ts';
import { i18n } from '../../locales/index.ts';
import { commonFailureTextOr } from '../../platform/errors/commonFailures.ts';
import { useIsMounted } from '../../platform/useIsMounted.ts';
import { useLoaded } from '../../platform/useLoaded.ts';
import { addToast, Button, Dialog, ListState, Message, SearchField, Select, SkeletonTiles } from '../../ui/index.ts';
import { PictureGrid } from '../kit/source/PictureGrid.tsx';
import sourceStyles from '../kit/source/Source.module.css';
import { SourcePicker } from '../kit/source/SourcePicker.tsx';
import { type SourcePicture, sourceFailureText } from '../kit/source/sourcePicture.ts';
import { usePages } from '../kit/source/usePages.ts';
import { folderLabel } from './folderLabel.ts';
import { materialOfItem, materialOfPicture } from './materials.ts';
import type { SurfaceMaterial } from './surfaces.ts';

/**
 * `onPick` gets a material that has already been read. `onClose` is a separate call, so the owner
 * has to hide the picker there and not in `onPick`.
 */
interface MaterialPickerProps {
  boardId: ProjectId | null;
  onPick: (material: SurfaceMaterial) => void;
  onClose: () => void;
}

/**
 * The number of items in one request. It is also the step of the "load more" button.
 */
const PAGE = 60;
const SEARCH_DELAY_MS = 250;

/**
 * Shows one of two pickers: the library, or `SourcePicker` once the user asks for a picture of
 * their own. An empty `folderId` stands for all folders. `Materials` has the folder and the search
 * text in its key, so each change of either mounts a new list that starts at the first page, and
 * unmounts the old one together with its pending work.
 */
export function MaterialPicker({ boardId, onPick, onClose }: MaterialPickerProps) {
  const { t } = useTranslation(['materialVisualizer', 'library']);
  const [isPicture, setPicture] = useState(false);
  const [folderId, setFolderId] = useState('');
  const [search, setSearch] = useState('');
  const [catalog] = useLoaded(readGroups);
  // If the folders cannot be read, the list is still shown, without folders to choose from and
  // without a filter by folder. While they are loading, it is held back, because it would
  // otherwise start with a request that lacks the filter.
  const groups = catalog.status === 'ready' ? catalog.value : [];
  const pick = (material: SurfaceMaterial) => {
    onPick(material);
    onClose();
  };
  // Reads the picture before it reports it, so a failure leads to a message and no material is
  // set. Unlike `pick`, it does not close the picker: `SourcePicker` gets `onClose` for that.
  async function pickPicture(picture: SourcePicture): Promise<void> {
    try {
      onPick(await materialOfPicture(picture));
    } catch (error) {
      console.warn('[MaterialVisualizer] a picture could not be read:', messageOf(error));
      addToast({ type: 'error', message: sourceFailureText(error) });
    }
  }
  if (isPicture) {
    return <SourcePicker boardId={boardId} onPick={(picture) => void pickPicture(picture)} onClose={onClose} />;
  }
  return (
    <Dialog open onClose={onClose} title={t('materials.title')} width={720}>
      <div className={sourceStyles.picker}>
        <div className={sourceStyles.filters}>
          <SearchField
            label={t('materials.search')}
            value={search}
            maxLength={MAX_SEARCH_LENGTH}
            onChange={setSearch}
          />
          <Select
            aria-label={t('materials.folder')}
            allowDeselect={false}
            searchable
            value={folderId}
            onChange={(next) => setFolderId(next ?? '')}
            data={[
              { value: '', label: t('materials.all') },
              ...groups.map(({ id, folders }) => ({
                group: t(`library:online.groups.${id}`),
                items: folders.map((folder) => ({ value: folder.id, label: folderLabel(folder) })),
              })),
            ]}
          />
          <Button icon={ImagePlus} onClick={() => setPicture(true)}>
            {t('materials.ownPicture')}
          </Button>
        </div>
        <div className={sourceStyles.place}>
          {catalog.status !== 'loading' && (
            <Materials
              key={`${folderId} ${search}`}
              groups={groups}
              folderId={folderId}
              search={search.trim()}
              onPick={pick}
            />
          )}
        </div>
      </div>
    </Dialog>
  );
}

/**
 * The two requests do not depend on each other and run in parallel. If one fails, the whole
 * catalog counts as failed.
 */
async function readGroups(): Promise<FolderGroup[]> {
  const [{ folders }, { directCountsByFolderId }] = await Promise.all([
    invokeMain('online-library:list-folders'),
    invokeMain('online-library:item-counts'),
  ]);
  const groups = groupFolders(folders, directCountsByFolderId).filter(({ id }) => id !== 'references');
  // `withoutFurniture` expects a whole catalog, but only its groups are used here. The empty list
  // and the zero just complete the argument.
  return withoutFurniture({ groups, items: [], totalItemCount: 0 }).groups;
}

interface MaterialsProps {
  groups: readonly FolderGroup[];
  folderId: string;
  search: string;
  onPick: (material: SurfaceMaterial) => void;
}

/**
 * Lists the items of one folder and one search text, which stay the same for the life of the
 * component because of its key. That is why a mounted check is enough to tell whether an answer is
 * still wanted.
 */
function Materials({ groups, folderId, search, onPick }: MaterialsProps) {
  const { t } = useTranslation('materialVisualizer');
  const [isTaking, setTaking] = useState(false);
  const isOpen = useIsMounted();
  const list = usePages<OnlineLibraryListItem>(PAGE, async (offset) => {
    // Each typed letter mounts a new list, and each list waits before it asks. If another letter
    // comes within 250 ms, this list is gone when the pause ends and sends nothing. Without a
    // search text there is no wait, so choosing a folder takes effect at once.
    if (search) await pause(SEARCH_DELAY_MS);
    // The user is still typing. Otherwise, each part of a Korean syllable would send a request.
    if (search && !isOpen.current) return { items: [], total: 0 };
    // "All" is spelled out as the folders of the shown groups, since a request without `folderIds`
    // would also bring items from the groups that `readGroups` left out. An empty array is not
    // sent.
    const folderIds = folderId ? [folderId] : groups.flatMap((group) => group.folderIds);
    const query = { ...(folderIds.length > 0 && { folderIds }), ...(search && { search }) };
    return invokeMain('online-library:list-items', { ...query, limit: PAGE, offset });
  });

  // `isOpen` is checked after the download on both paths, so a list that is gone neither sets a
  // material nor shows an error. This also applies if the user changes the folder or the search
  // text in the meantime.
  async function take(item: OnlineLibraryListItem): Promise<void> {
    setTaking(true);
    try {
      const material = await materialOfItem(item, { groups, search, isFolderChosen: folderId !== '' });
      // The user may have canceled during the download, and may even have chosen another material.
      if (!isOpen.current) return;
      onPick(material);
    } catch (error) {
      if (!isOpen.current) return;
      console.warn('[MaterialVisualizer] a material could not be read:', messageOf(error));
      addToast({ type: 'error', message: commonFailureTextOr(error, t('materials.notReadable')) });
    }
    // After a failure the list stays open, and this makes the tiles respond again.
    setTaking(false);
  }

  return (
    <ListState
      status={list.status}
      failure={t('materials.loadFailed')}
      onRetry={list.reload}
      skeleton={<SkeletonTiles count={12} minWidth={140} />}
      isEmpty={list.items.length === 0}
      empty={<Message icon={SearchX} title={t('materials.emptyTitle')} detail={t('materials.emptyBody')} />}
    >
      <PictureGrid
        hasNames
        pictures={list.items.map((item) => ({
          key: item.id,
          name: onlineItemName(item, i18n.language),
          picture: <ItemPicture item={item} />,
          // A click during a download is ignored, so two downloads cannot compete for the same
          // surface.
          pick: () => void (isTaking || take(item)),
        }))}
      />
      {list.left > 0 && (
        <Button size="sm" fullWidth onClick={list.more}>
          {t('materials.loadMore', { count: list.left })}
        </Button>
      )}
    </ListState>
  );
}

/**
 * Shared by all lists, so thumbnails survive the new mount that each change of folder or search
 * text causes.
 */
const thumbnails = createPromiseCache<string>({ maxEntries: 400 });

/**
 * Shows the thumbnail of an item as a data URL, and nothing until it is there or if it cannot be
 * read.
 */
export function ItemPicture({ item: { thumbnailUrl: url, updatedAt } }: { item: OnlineLibraryListItem }) {
  const [address, setAddress] = useState<string | null>(null);
  useEffect(() => {
    let isCurrent = true;
    const read = async () => {
      const { buffer, contentType } = await invokeMain('online-library:cache-media', {
        url,
        updatedAt,
        returnBuffer: true,
      });
      return buffer && `data:${contentType ?? 'image/png'};base64,${Uint8Array.from(buffer).toBase64()}`;
    };
    // The key contains `updatedAt`, so an item that was changed under the same URL is read again.
    // A failure is only logged, as the tile still has its name.
    thumbnails.resolve(`${url} ${updatedAt}`, read).then(
      (found) => isCurrent && setAddress(found),
      (error) => console.warn('[MaterialVisualizer] a small picture is missing:', messageOf(error)),
    );
    // If the item changes before the answer arrives, the late picture of the previous item must
    // not replace the new one.
    return () => {
      isCurrent = false;
    };
  }, [url, updatedAt]);
  return address && <img src={address} alt="" draggable={false} />;
}
