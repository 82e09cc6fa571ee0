import { Clock, Folder, FolderPlus, LayoutGrid, Plus, Star, Trash2, Users, UsersRound } from 'lucide-react';
import { type ReactNode, useRef, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { isTeamProjectAccess, SHARED_PROJECT_ID } from '../../shared/board/boardAccessMode.ts';
import type { ProjectRecord } from '../../shared/board/records.ts';
import { pageLink } from '../app/pages/navigation.ts';
import { IconButton, type MenuAnchor, PointMenu } from '../ui/index.ts';
import { createFolder, deleteFolder, renameFolder } from './folderCommands.ts';
import { folderMenuEntries } from './folderMenu.ts';
import { folderNameOf } from './folderNames.ts';
import { HelpTip } from './help/HelpTip.tsx';
import { InlineName } from './InlineName.tsx';
import styles from './ProjectPanel.module.css';
import { contextMenuHandlers, MoreButton } from './rowControls.tsx';
import { openShareDialog } from './sharing/shareDialogState.ts';

export interface ProjectPanelProps {
  folders: readonly ProjectRecord[];
  /** The `in` of the address: "all", "recent", "starred", "trash" or a folder's id. */
  place: string;
}

export function ProjectPanel({ folders, place }: ProjectPanelProps) {
  const { t } = useTranslation(['common', 'tools']);
  const [menu, setMenu] = useState<{ folder: ProjectRecord; anchor: MenuAnchor } | null>(null);
  const [isDeleting, setDeleting] = useState(false);
  /** A folder's id, or "new". */
  const [naming, setNaming] = useState<string | null>(null);
  const newFolder = useRef<HTMLButtonElement>(null);
  const own = folders.filter((folder) => !isTeamProjectAccess(folder) && folder.id !== SHARED_PROJECT_ID);
  const shared = folders.find(({ id }) => id === SHARED_PROJECT_ID);
  const teams = Map.groupBy(folders.filter(isTeamProjectAccess), teamNameOf);
  const boards = folders.flatMap((folder) => folder.boards);

  async function remove(folder: ProjectRecord): Promise<void> {
    setDeleting(true);
    await deleteFolder(folder);
    setDeleting(false);
  }

  const folderEntry = (folder: ProjectRecord, isOwn: boolean) =>
    naming === folder.id ? (
      <li key={folder.id} className={styles.naming}>
        <Folder size={16} strokeWidth={1.6} aria-hidden />
        <InlineName
          name={folderNameOf(folder)}
          label={t('tools:project.folderName')}
          onDone={(name) => {
            setNaming(null);
            if (name && name !== folder.name) void renameFolder(folder.id, name);
          }}
        />
      </li>
    ) : (
      <Entry
        key={folder.id}
        icon={<Folder size={16} strokeWidth={1.6} aria-hidden />}
        label={folderNameOf(folder)}
        count={folder.boards.length}
        link={folder.id}
        isCurrent={place === folder.id}
        menuIsOpen={menu?.folder.id === folder.id}
        {...(isOwn && { onMenu: (anchor: MenuAnchor | null) => setMenu(anchor && { folder, anchor }) })}
      />
    );

  return (
    <nav className={styles.panel} aria-label={t('boardList.places')}>
      <ul>
        <Entry
          icon={<LayoutGrid size={16} strokeWidth={1.6} aria-hidden />}
          label={t('boardList.all')}
          count={boards.length}
          link="all"
          isCurrent={place === 'all'}
        />
        <Entry
          icon={<Clock size={16} strokeWidth={1.6} aria-hidden />}
          label={t('home.title')}
          link="recent"
          isCurrent={place === 'recent'}
        />
        <Entry
          icon={<Star size={16} strokeWidth={1.6} aria-hidden />}
          label={t('boardList.starred')}
          count={boards.filter(({ starred }) => starred).length}
          link="starred"
          isCurrent={place === 'starred'}
        />
        {shared && (
          <Entry
            icon={<UsersRound size={16} strokeWidth={1.6} aria-hidden />}
            label={folderNameOf(shared)}
            count={shared.boards.length}
            link={shared.id}
            isCurrent={place === shared.id}
          />
        )}
        <Entry
          icon={<Trash2 size={16} strokeWidth={1.6} aria-hidden />}
          label={t('boardList.trash')}
          link="trash"
          isCurrent={place === 'trash'}
        />
      </ul>

      <header className={styles.heading} data-help="folders">
        <h2>{t('tools:project.folders')}</h2>
        <IconButton
          ref={newFolder}
          icon={Plus}
          size="sm"
          label={t('tools:project.newFolder')}
          onClick={() => setNaming('new')}
        />
      </header>
      <ul>
        {naming === 'new' && (
          <li className={styles.naming}>
            <FolderPlus size={16} strokeWidth={1.6} aria-hidden />
            <InlineName
              name={t('tools:project.newFolder')}
              label={t('tools:project.folderName')}
              returnTo={newFolder}
              onDone={(name) => {
                setNaming(null);
                if (name) void createFolder(name);
              }}
            />
          </li>
        )}
        {own.map((folder) => folderEntry(folder, true))}
      </ul>

      {[...teams].map(([team, teamFolders]) => (
        <section key={team} className={styles.team}>
          <header className={styles.heading}>
            <Users size={14} strokeWidth={1.6} aria-hidden />
            <h2>{team || t('boardList.ownerTeamNoName')}</h2>
          </header>
          <ul>{teamFolders.map((folder) => folderEntry(folder, false))}</ul>
        </section>
      ))}

      <div className={styles.help}>
        <HelpTip surface="home" />
      </div>

      <PointMenu
        anchor={menu?.anchor ?? null}
        groups={() => [
          {
            entries: [
              menu !== null && {
                label: t('actions.share'),
                icon: UsersRound,
                run: () => openShareDialog({ kind: 'folder', projectId: menu.folder.id }),
              },
            ],
          },
          {
            entries: menu
              ? folderMenuEntries(
                  { folder: menu.folder, isTeam: false, canRename: true, isDeleting },
                  { rename: () => setNaming(menu.folder.id), remove: () => void remove(menu.folder) },
                )
              : [],
          },
        ]}
        onClose={() => setMenu(null)}
      />
    </nav>
  );
}

interface EntryProps {
  icon: ReactNode;
  label: string;
  count?: number;
  link: string;
  isCurrent: boolean;
  menuIsOpen?: boolean;
  onMenu?: (anchor: MenuAnchor | null) => void;
}

function Entry({ icon, label, count, link, isCurrent, menuIsOpen = false, onMenu }: EntryProps) {
  const { t } = useTranslation('tools');
  return (
    <li className={styles.place} data-menu={menuIsOpen || undefined} {...(onMenu && contextMenuHandlers(onMenu))}>
      <a
        className={styles.entry}
        href={pageLink('home', { in: link })}
        aria-current={isCurrent ? 'page' : undefined}
        draggable={false}
      >
        {icon}
        <span className={styles.label} title={label}>
          {label}
        </span>
        {count !== undefined && count > 0 && <span className={styles.count}>{count}</span>}
      </a>
      {onMenu && (
        <span className={styles.more}>
          <MoreButton
            label={t('project.folderMenu', { name: label })}
            isOpen={menuIsOpen}
            onOpen={onMenu}
            onClose={() => onMenu(null)}
          />
        </span>
      )}
    </li>
  );
}

function teamNameOf(folder: ProjectRecord): string {
  return typeof folder.organizationName === 'string' ? folder.organizationName : '';
}
