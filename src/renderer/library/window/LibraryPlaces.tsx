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
import { type DragEvent, useRef, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { useStore } from 'zustand';
import { FAVORITES } from '../../../shared/library/libraryRecords.ts';
import { InlineName } from '../../home/InlineName.tsx';
import styles from '../../home/ProjectPanel.module.css';
import { contextMenuHandlers, MoreButton } from '../../home/rowControls.tsx';
import { IconButton, type MenuAnchor, PointMenu } from '../../ui/index.ts';
import { draggedIds } from './draggedIds.ts';
import { createFolder, deleteFolder, moveItems, renameFolder } from './itemCommands.ts';
import own from './LibraryPlaces.module.css';
import { folderTree, places } from './libraryStore.ts';

export const ALL = 'all';
export const PROJECTS = 'projects';

interface LibraryPlacesProps {
  /** `ALL`, `FAVORITES`, `PROJECTS` or a folder's id. */
  place: string;
  onPlace: (place: string) => void;
}

/** On the left: where items lie, and the way to another project. */
export function LibraryPlaces({ place, onPlace }: LibraryPlacesProps) {
  const { t } = useTranslation('library');
  const { folders, counts } = useStore(places);
  const [menu, setMenu] = useState<{ id: string; anchor: MenuAnchor } | null>(null);
  /** A folder's id, or "new". */
  const [naming, setNaming] = useState<string | null>(null);
  const newFolder = useRef<HTMLButtonElement>(null);
  const entryOf = (id: string, icon: LucideIcon, label: string, count?: number) => (
    <Entry {...{ icon, label, count }} isCurrent={place === id} onOpen={() => onPlace(id)} />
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
          <li className={styles.naming}>
            <FolderPlus size={16} strokeWidth={1.6} aria-hidden />
            <InlineName
              name={t('newFolder')}
              label={t('folderName')}
              returnTo={newFolder}
              onDone={(name) => {
                setNaming(null);
                if (name) void createFolder(name);
              }}
            />
          </li>
        )}
        {folderTree(folders).map(({ folder: { id, name }, depth }) =>
          naming === id ? (
            <li key={id} className={styles.naming}>
              <Folder size={16} strokeWidth={1.6} aria-hidden />
              <InlineName
                name={name}
                label={t('folderName')}
                returnTo={newFolder}
                onDone={(given) => {
                  setNaming(null);
                  if (given && given !== name) void renameFolder(id, given);
                }}
              />
            </li>
          ) : (
            <Entry
              key={id}
              icon={Folder}
              label={name}
              count={counts.folderCounts[id]}
              depth={depth}
              isCurrent={place === id}
              menuIsOpen={menu?.id === id}
              onOpen={() => onPlace(id)}
              onMenu={(anchor) => setMenu(anchor && { id, anchor })}
              onItems={(ids) => void moveItems(ids, id)}
            />
          ),
        )}
      </ul>
      <PointMenu
        anchor={menu?.anchor ?? null}
        onClose={() => setMenu(null)}
        groups={() => [
          {
            entries: [
              menu !== null && { label: t('rename'), icon: TextCursorInput, run: () => setNaming(menu.id) },
              menu !== null && {
                ...{ label: t('removeFolder'), icon: Trash2, danger: true },
                run: () => {
                  if (place === menu.id) onPlace(ALL);
                  void deleteFolder(menu.id);
                },
              },
            ],
          },
        ]}
      />
    </nav>
  );
}

interface EntryProps {
  icon: LucideIcon;
  label: string;
  count?: number | undefined;
  depth?: number;
  isCurrent: boolean;
  menuIsOpen?: boolean;
  onOpen: () => void;
  onMenu?: (anchor: MenuAnchor | null) => void;
  /** Takes items that are dropped on it. */
  onItems?: (ids: readonly string[]) => void;
}

function Entry({ icon: Icon, label, count, depth = 0, isCurrent, menuIsOpen = false, ...rest }: EntryProps) {
  const { onOpen, onMenu, onItems } = rest;
  const { t } = useTranslation('library');
  const [isOver, setOver] = useState(false);
  const dropHandlers = onItems && {
    onDragOver: (event: DragEvent) => {
      if (!draggedIds.current.length) return;
      event.preventDefault();
      setOver(true);
    },
    onDragLeave: () => setOver(false),
    onDrop: (event: DragEvent) => {
      event.preventDefault();
      setOver(false);
      onItems(draggedIds.current);
    },
  };
  return (
    <li
      className={styles.place}
      data-menu={menuIsOpen || undefined}
      {...(onMenu && contextMenuHandlers(onMenu))}
      {...dropHandlers}
    >
      <button
        type="button"
        className={`${styles.entry} ${own.entry}`}
        style={{ paddingInlineStart: 8 + depth * 16 }}
        aria-current={isCurrent ? 'page' : undefined}
        data-over={isOver || undefined}
        onClick={onOpen}
      >
        <Icon size={16} strokeWidth={1.6} aria-hidden />
        <span className={styles.label} title={label}>
          {label}
        </span>
        {count !== undefined && count > 0 && <span className={styles.count}>{count}</span>}
      </button>
      {onMenu && (
        <span className={styles.more}>
          <MoreButton
            label={t('folderMenu', { name: label })}
            isOpen={menuIsOpen}
            onOpen={onMenu}
            onClose={() => onMenu(null)}
          />
        </span>
      )}
    </li>
  );
}
