/*
 * Renders the navigation panel: the fixed places, the tree of folders and the menu for a folder.
 * The current place belongs to the parent and changes through `onPlace`, while the open menu and
 * the row being named are local. A folder's row is replaced by a text field while its id is in
 * `naming`. Folder rows also accept dragged items, whose ids come from the shared `draggedIds` and
 * not from the drop event.
 */
import {
  Folder,
  FolderOpen,
  FolderPlus,
  LayoutGrid,
  type LucideIcon,
  Plus,
  Star,
  TextCursorInput,
  Trash2,
} from 'lucide-react';
import { type DragEvent, type ReactNode, useRef, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { useStore } from 'zustand';
import { FAVORITES } from '../../../shared/library/libraryRecords.ts';
import { memberOf } from '../../../shared/records/memberOf.ts';
import { IconButton, type MenuAnchor, PointMenu } from '../../ui/index.ts';
import styles from '../../ui/placePanel.module.css';
import { NamingRow, PlaceRow, type PlaceRowProps } from '../../ui/placeRows.tsx';
import { draggedIds } from './draggedIds.ts';
import { createFolder, moveItems, removeFolder, renameFolder } from './itemCommands.ts';
import { folderTree, places, useFolders } from './libraryStore.ts';

/**
 * These values share one string with folder ids and `FAVORITES`, so they must differ from all of
 * them. `LibraryWindow` builds a query without a folder for both.
 */
export const ALL = 'all';
export const PROJECTS = 'projects';

interface LibraryPlacesProps {
  /** `ALL`, `FAVORITES`, `PROJECTS` or a folder's id. */
  place: string;
  onPlace: (place: string) => void;
  /** The places of other libraries, shown below. */
  children?: ReactNode;
}

/** The left panel: shows the folders, and lets the user choose another project. */
export function LibraryPlaces({ place, onPlace, children }: LibraryPlacesProps) {
  const { t } = useTranslation('library');
  const folders = useFolders();
  const counts = useStore(places, (state) => state.counts);
  const [menu, setMenu] = useState<{ id: string; anchor: MenuAnchor } | null>(null);
  /** The id of the folder that is being renamed, or "new". */
  const [naming, setNaming] = useState<string | null>(null);
  // The field for a name unmounts when it is done, so the focus needs an element that remains.
  // This button is used for new and for renamed folders.
  const newFolder = useRef<HTMLButtonElement>(null);
  // Renders a fixed place. Unlike a folder's row, it has no menu and accepts no drops.
  const entryOf = (id: string, icon: LucideIcon, label: string, count?: number) => (
    <PlaceRow icon={icon} label={label} count={count} isCurrent={place === id} to={() => onPlace(id)} />
  );

  return (
    <nav className={styles.panel} aria-label={t('places')}>
      <ul>
        {entryOf(ALL, LayoutGrid, t('all'), counts.itemCount)}
        {entryOf(FAVORITES, Star, t('favorites'), counts.favoriteCount)}
        {entryOf(PROJECTS, FolderOpen, t('projects'))}
      </ul>
      <header className={styles.heading}>
        <h2>{t('folders')}</h2>
        <IconButton ref={newFolder} icon={Plus} size="sm" label={t('newFolder')} onClick={() => setNaming('new')} />
      </header>
      <ul>
        {naming === 'new' && (
          <NamingRow
            icon={FolderPlus}
            name={t('newFolder')}
            label={t('folderName')}
            returnTo={newFolder}
            onDone={(name) => {
              // The field closes in any case. Without a name, no folder is created.
              setNaming(null);
              if (name) void createFolder(name);
            }}
          />
        )}
        {folderTree(folders).map(({ folder: { id, name }, depth }) =>
          naming === id ? (
            <NamingRow
              key={id}
              icon={Folder}
              name={name}
              label={t('folderName')}
              returnTo={newFolder}
              onDone={(given) => {
                // The field closes before the request is sent, so the row shows the old name until
                // the folders are read again. An empty or unchanged name sends nothing.
                setNaming(null);
                if (given && given !== name) void renameFolder(id, given);
              }}
            />
          ) : (
            <FolderRow
              key={id}
              folderId={id}
              icon={Folder}
              label={name}
              count={memberOf(counts.folderCounts, id)}
              depth={depth}
              isCurrent={place === id}
              to={() => onPlace(id)}
              menu={{
                label: t('folderMenu', { name }),
                isOpen: menu?.id === id,
                // A null anchor closes the menu. Otherwise, the folder's id is kept with the
                // anchor, because all rows share one `PointMenu`.
                onChange: (anchor) => setMenu(anchor && { id, anchor }),
              }}
            />
          ),
        )}
      </ul>
      {children}
      <PointMenu
        anchor={menu?.anchor ?? null}
        onClose={() => setMenu(null)}
        groups={() => [
          {
            entries: [
              menu !== null && { label: t('rename'), icon: TextCursorInput, run: () => setNaming(menu.id) },
              menu !== null && {
                label: t('removeFolder'),
                icon: Trash2,
                danger: true,
                // If the folder is the current place, the panel first switches to all items, so
                // that the page doesn't stay on a folder that is going away. The folder is then
                // looked up in the current list, and nothing is removed if it is no longer there.
                run: () => {
                  if (place === menu.id) onPlace(ALL);
                  const folder = folders.find(({ id }) => id === menu.id);
                  if (folder) removeFolder(folder);
                },
              },
            ],
          },
        ]}
      />
    </nav>
  );
}

/** A folder that accepts dropped items. */
function FolderRow({ folderId, ...row }: PlaceRowProps & { folderId: string }) {
  const [isOver, setOver] = useState(false);
  // The ids of the last drag remain if its card was scrolled out of the list. Files must not move these items.
  const bringsItems = ({ dataTransfer }: DragEvent) =>
    draggedIds.current.length > 0 && !dataTransfer.types.includes('Files');
  const drop = {
    isOver,
    onDragOver(event: DragEvent) {
      // A browser allows a drop only where `dragover` is cancelled. Returning early therefore
      // leaves the row closed to files and to drags without item ids.
      if (!bringsItems(event)) return;
      event.preventDefault();
      setOver(true);
    },
    onDragLeave: () => setOver(false),
    onDrop(event: DragEvent) {
      // Cancelled before the check, so that the browser doesn't handle the drop itself, for
      // example by opening a file.
      event.preventDefault();
      setOver(false);
      if (bringsItems(event)) void moveItems(draggedIds.current, folderId);
    },
  };
  return <PlaceRow {...row} drop={drop} />;
}
