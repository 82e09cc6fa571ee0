import { Clock, Folder, FolderPlus, LayoutGrid, Plus, Star, Trash2, Users, UsersRound } from 'lucide-react';
import { useRef, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { isTeamProjectAccess, SHARED_PROJECT_ID } from '../../shared/board/access/boardAccessMode.ts';
import type { ProjectRecord } from '../../shared/board/records.ts';
import { pageLink } from '../platform/pages/navigation.ts';
import { folderNameOf } from '../project/folderNames.ts';
import { openShareDialog } from '../sharing/shareDialogState.ts';
import { IconButton, type MenuAnchor, PointMenu } from '../ui/index.ts';
import styles from '../ui/placePanel.module.css';
import { NamingRow, PlaceRow } from '../ui/placeRows.tsx';
import { createFolder, deleteFolder, renameFolder } from './folderCommands.ts';
import { folderMenuEntries } from './folderMenu.ts';
import { HelpTip } from './help/HelpTip.tsx';

export interface ProjectPanelProps {
  folders: readonly ProjectRecord[];
  /** The `in` of the address: "all", "recent", "starred", "trash" or a folder's id. */
  place: string;
}

const linkTo = (place: string) => pageLink('home', { in: place });

export function ProjectPanel({ folders, place }: ProjectPanelProps) {
  const { t } = useTranslation(['common', 'tools']);
  const [menu, setMenu] = useState<{ folder: ProjectRecord; anchor: MenuAnchor } | null>(null);
  const [isDeleting, setDeleting] = useState(false);
  /** A folder's id, or "new". */
  const [naming, setNaming] = useState<string | null>(null);
  const newFolder = useRef<HTMLButtonElement>(null);
  const own = folders.filter((folder) => !isTeamProjectAccess(folder) && folder.id !== SHARED_PROJECT_ID);
  const shared = folders.find(({ id }) => id === SHARED_PROJECT_ID);
  const teams = Map.groupBy(folders.filter(isTeamProjectAccess), teamOf);
  const boards = folders.flatMap((folder) => folder.boards);

  async function remove(folder: ProjectRecord): Promise<void> {
    setDeleting(true);
    await deleteFolder(folder);
    setDeleting(false);
  }

  const folderEntry = (folder: ProjectRecord, isOwn: boolean) =>
    naming === folder.id ? (
      <NamingRow
        key={folder.id}
        icon={Folder}
        name={folderNameOf(folder)}
        label={t('tools:project.folderName')}
        onDone={(name) => {
          setNaming(null);
          if (name && name !== folder.name) void renameFolder(folder.id, name);
        }}
      />
    ) : (
      <PlaceRow
        key={folder.id}
        icon={Folder}
        label={folderNameOf(folder)}
        count={folder.boards.length}
        to={linkTo(folder.id)}
        isCurrent={place === folder.id}
        {...(isOwn && {
          menu: {
            label: t('tools:project.folderMenu', { name: folderNameOf(folder) }),
            isOpen: menu?.folder.id === folder.id,
            onChange: (anchor) => setMenu(anchor && { folder, anchor }),
          },
        })}
      />
    );

  return (
    <nav className={styles.panel} aria-label={t('boardList.places')}>
      <ul>
        <PlaceRow
          icon={LayoutGrid}
          label={t('boardList.all')}
          count={boards.length}
          to={linkTo('all')}
          isCurrent={place === 'all'}
        />
        <PlaceRow icon={Clock} label={t('home.title')} to={linkTo('recent')} isCurrent={place === 'recent'} />
        <PlaceRow
          icon={Star}
          label={t('boardList.starred')}
          count={boards.filter(({ starred }) => starred).length}
          to={linkTo('starred')}
          isCurrent={place === 'starred'}
        />
        {shared && (
          <PlaceRow
            icon={UsersRound}
            label={folderNameOf(shared)}
            count={shared.boards.length}
            to={linkTo(shared.id)}
            isCurrent={place === shared.id}
          />
        )}
        <PlaceRow icon={Trash2} label={t('boardList.trash')} to={linkTo('trash')} isCurrent={place === 'trash'} />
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
          <NamingRow
            icon={FolderPlus}
            name={t('tools:project.newFolder')}
            label={t('tools:project.folderName')}
            returnTo={newFolder}
            onDone={(name) => {
              setNaming(null);
              if (name) void createFolder(name);
            }}
          />
        )}
        {own.map((folder) => folderEntry(folder, true))}
      </ul>

      {[...teams].map(([team, teamFolders]) => (
        <section key={team} className={styles.team}>
          <header className={styles.heading}>
            <Users size={14} strokeWidth={1.6} aria-hidden />
            <h2>{teamNameOf(teamFolders[0]) || t('boardList.ownerTeamNoName')}</h2>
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

/** Two teams may have the same name. Boards reached from outside their team have no organization here. */
function teamOf({ organizationId, organizationName }: ProjectRecord): string {
  return String(organizationId ?? organizationName ?? '');
}

function teamNameOf(folder: ProjectRecord | undefined): string {
  return typeof folder?.organizationName === 'string' ? folder.organizationName : '';
}
