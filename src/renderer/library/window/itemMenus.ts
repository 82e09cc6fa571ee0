import { Download, Eye, Folder, LayoutGrid, Presentation, Star, TextCursorInput, Trash2 } from 'lucide-react';
import { slideExtensionOf } from '../../../shared/files/slideSources.ts';
import type { LibraryFolder, LibraryItem } from '../../../shared/library/libraryRecords.ts';
import { i18n } from '../../locales/index.ts';
import type { MenuGroup } from '../../ui/index.ts';
import { exportItem, moveItems, setFavorite } from './itemCommands.ts';
import { folderTree } from './libraryStore.ts';

interface ItemActions {
  put: () => void;
  look: () => void;
  rename: () => void;
  remove: () => void;
  makeSlides: () => void;
  folders: readonly LibraryFolder[];
}

export function itemMenu(
  item: LibraryItem,
  { put, look, rename, remove, makeSlides, folders }: ItemActions,
): MenuGroup[] {
  const { t } = i18n;
  return [
    {
      entries: [
        { label: t('library:putOnBoard'), icon: LayoutGrid, run: put },
        { label: t('library:look'), icon: Eye, run: look },
        item.assetId !== null &&
          slideExtensionOf(item.fileExt ?? '') !== null && {
            label: t('library:makeSlides'),
            icon: Presentation,
            run: makeSlides,
          },
      ],
    },
    {
      entries: [
        { label: t('library:rename'), icon: TextCursorInput, shortcut: 'F2', run: rename },
        {
          label: t(item.isFavorite ? 'library:unfavorite' : 'library:favorite'),
          icon: Star,
          run: () => void setFavorite(item),
        },
        item.assetId !== null && { label: t('library:saveAs'), icon: Download, run: () => void exportItem(item) },
      ],
    },
    ...(folders.length ? moveMenu(folders, item.folderId, (folderId) => void moveItems([item.id], folderId)) : []),
    { entries: [{ label: t('library:remove'), icon: Trash2, shortcut: 'Delete', danger: true, run: remove }] },
  ];
}

/** The menu of several selected items. */
export function itemsMenu(
  folders: readonly LibraryFolder[],
  { put, move, remove }: { put: () => void; move: (folderId: string | null) => void; remove: () => void },
): MenuGroup[] {
  const { t } = i18n;
  return [
    { entries: [{ label: t('library:putOnBoard'), icon: LayoutGrid, run: put }] },
    ...(folders.length ? moveMenu(folders, undefined, move) : []),
    { entries: [{ label: t('library:remove'), icon: Trash2, shortcut: 'Delete', danger: true, run: remove }] },
  ];
}

export function moveMenu(
  folders: readonly LibraryFolder[],
  /** The folder of the item; undefined if several items are selected. */
  current: string | null | undefined,
  move: (folderId: string | null) => void,
): MenuGroup[] {
  return [
    {
      heading: i18n.t('library:move'),
      entries: [
        { label: i18n.t('library:noFolder'), disabled: current === null, run: () => move(null) },
        ...folderTree(folders).map(({ folder: { id, name } }) => ({
          label: name,
          icon: Folder,
          disabled: id === current,
          run: () => move(id),
        })),
      ],
    },
  ];
}
