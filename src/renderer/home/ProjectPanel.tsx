import {
  Clock,
  Folder,
  FolderArchive,
  FolderPlus,
  History,
  Images,
  LayoutGrid,
  Plus,
  Star,
  Trash2,
  UserRoundCheck,
  UsersRound,
} from 'lucide-react';
import { useRef, useState } from 'react';
import { useTranslation } from 'react-i18next';
import {
  isTeamProjectAccess,
  SHARED_PROJECT_ID,
  TEAM_EXTERNAL_PROJECT_ID,
} from '../../shared/board/access/boardAccessMode.ts';
import type { ProjectRecord } from '../../shared/board/records.ts';
import { pageLink } from '../platform/pages/navigation.ts';
import { folderNameOf } from '../project/folderNames.ts';
import { openShareDialog } from '../sharing/shareDialogState.ts';
import { IconButton, type MenuAnchor, PointMenu } from '../ui/index.ts';
import styles from '../ui/placePanel.module.css';
import { NamingRow, PlaceRow } from '../ui/placeRows.tsx';
import { createFolder, createTeamFolder, deleteFolder, renameFolder } from './folderCommands.ts';
import { folderMenuEntries } from './folderMenu.ts';
import { HelpTip } from './help/HelpTip.tsx';
import { FirstTeam, TeamHeading } from './TeamHeading.tsx';

export interface ProjectPanelProps {
  folders: readonly ProjectRecord[];
  /** The `in` of the address ("all", "recent", "starred", "trash" or a folder's id), or the route of a page within home. */
  place: string;
}

const linkTo = (place: string) => pageLink('home', { in: place });

export function ProjectPanel({ folders, place }: ProjectPanelProps) {
  const { t } = useTranslation(['common', 'tools']);
  const [menu, setMenu] = useState<{ folder: ProjectRecord; anchor: MenuAnchor } | null>(null);
  const [isDeleting, setDeleting] = useState(false);
  /**
   * The id of the folder that is being renamed, "new" for a new folder, or "new:" with the id of a team for a new
   * folder of that team.
   */
  const [naming, setNaming] = useState<string | null>(null);
  const newFolder = useRef<HTMLButtonElement>(null);
  const newTeamFolder = useRef<HTMLButtonElement>(null);
  const own = folders.filter((folder) => !isTeamProjectAccess(folder) && folder.id !== SHARED_PROJECT_ID);
  const foreign = [SHARED_PROJECT_ID, TEAM_EXTERNAL_PROJECT_ID].flatMap(
    (id) => folders.find((one) => one.id === id) ?? [],
  );
  // Group by id, because two teams may have the same name.
  const teams = Map.groupBy(
    folders.filter(({ organizationId }) => organizationId),
    ({ organizationId }) => String(organizationId),
  );
  const boards = folders.flatMap((folder) => folder.boards);

  async function remove(folder: ProjectRecord): Promise<void> {
    setDeleting(true);
    await deleteFolder(folder);
    setDeleting(false);
  }

  const folderEntry = (folder: ProjectRecord) =>
    naming === folder.id ? (
      <NamingRow
        key={folder.id}
        icon={Folder}
        name={folderNameOf(folder)}
        label={t('tools:project.folderName')}
        onDone={(name) => {
          setNaming(null);
          // The title of a general folder is translated for each user. Storing it would end that for the whole team.
          if (name && name !== folderNameOf(folder)) void renameFolder(folder.id, name);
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
        menu={{
          label: t('tools:project.folderMenu', { name: folderNameOf(folder) }),
          isOpen: menu?.folder.id === folder.id,
          onChange: (anchor) => setMenu(anchor && { folder, anchor }),
        }}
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
        {foreign.map((folder) => (
          <PlaceRow
            key={folder.id}
            icon={folder.id === SHARED_PROJECT_ID ? UsersRound : UserRoundCheck}
            label={folderNameOf(folder)}
            count={folder.boards.length}
            to={linkTo(folder.id)}
            isCurrent={place === folder.id}
          />
        ))}
        <PlaceRow icon={FolderArchive} label={t('pages.files')} to={pageLink('files')} isCurrent={place === 'files'} />
        <PlaceRow icon={History} label={t('pages.history')} to={pageLink('history')} isCurrent={place === 'history'} />
        <PlaceRow icon={Images} label={t('pages.gallery')} to={pageLink('gallery')} isCurrent={place === 'gallery'} />
        <PlaceRow icon={Trash2} label={t('boardList.trash')} to={linkTo('trash')} isCurrent={place === 'trash'} />
      </ul>

      <header className={styles.heading} data-help={own.length === 0 ? 'folders' : undefined}>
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
        {own.map(folderEntry)}
      </ul>

      {[...teams].map(([team, teamFolders]) => (
        <section key={team}>
          <TeamHeading
            folder={teamFolders[0]}
            onNewFolder={(button) => {
              newTeamFolder.current = button;
              setNaming(`new:${team}`);
            }}
          />
          <ul>
            {naming === `new:${team}` && (
              <NamingRow
                icon={FolderPlus}
                name={t('tools:project.newFolder')}
                label={t('tools:project.folderName')}
                returnTo={newTeamFolder}
                onDone={(name) => {
                  setNaming(null);
                  const [beside] = teamFolders;
                  if (name && beside) void createTeamFolder(beside, name);
                }}
              />
            )}
            {teamFolders.map(folderEntry)}
          </ul>
        </section>
      ))}
      <FirstTeam />

      <div className={styles.help}>
        <HelpTip surface="home" />
      </div>

      <PointMenu
        anchor={menu?.anchor ?? null}
        groups={() => [
          {
            entries: [
              menu !== null &&
                !isTeamProjectAccess(menu.folder) && {
                  label: t('actions.share'),
                  icon: UsersRound,
                  run: () => openShareDialog({ kind: 'folder', projectId: menu.folder.id }),
                },
            ],
          },
          {
            entries: menu
              ? folderMenuEntries(
                  {
                    folder: menu.folder,
                    isTeam: isTeamProjectAccess(menu.folder),
                    canRename: true,
                    canDelete: menu.folder.accessRole !== 'editor',
                    isDeleting,
                  },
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
