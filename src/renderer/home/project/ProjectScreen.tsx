/*
 * Finds the project named in the address and lays out its page: header, boards, planning, pages,
 * sheets and files. ProjectScreen deals with a project that is loading, deleted or not listed, so
 * Project can rely on having one. Project works out the user's rights once and hands the same
 * canEdit value to each section, which then loads and shows its own content. The boards are the
 * exception: they are loaded here and passed down to BoardTiles.
 */
import { ChevronRight, Frame, Plus } from 'lucide-react';
import { useRef, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { useStore } from 'zustand';
import { OFFICE_DESKTOP_FLAG } from '../../../shared/office/officeDesktopSwitch.ts';
import { isFlagOn } from '../../bridge/index.ts';
import { TrashButton } from '../../documents/items/TrashButton.tsx';
import { SlideSection } from '../../documents/slides/list/SlideSection.tsx';
import { openPage, pageLink } from '../../platform/pages/navigation.ts';
import type { PageProps } from '../../platform/pages/pageRegistry.ts';
import { canEditProjectItems, projectRightsOf } from '../../project/access/editRights.ts';
import { toggleStar } from '../../project/commands/projectCommands.ts';
import { folderWithTeam } from '../../project/folderNames.ts';
import { projectActions, projects, syncSupabaseProjects } from '../../project/index.ts';
import { kindOf, type ProjectItem } from '../../project/projectItems.ts';
import { findBoard } from '../../project/state/projectsState.ts';
import { Button, ListState, type MenuAnchor, Message, PointMenu, SkeletonTiles } from '../../ui/index.ts';
import { MoreButton, StarToggle } from '../../ui/rowControls.tsx';
import { BoardKindBadge } from '../BoardKindBadge.tsx';
import { HelpTip } from '../help/HelpTip.tsx';
import { ProjectNameField } from '../ProjectNameField.tsx';
import { useProjectMenu } from '../projectMenu.tsx';
import { SectionHome } from '../SectionHome.tsx';
import { BoardTiles } from './BoardTiles.tsx';
import { createBoard, restoreBoard } from './boardCommands.ts';
import { FileSections } from './FileSections.tsx';
import { PageSection } from './PageSection.tsx';
import { PlanningSection } from './PlanningSection.tsx';
import styles from './ProjectScreen.module.css';
import { SheetSection } from './SheetSection.tsx';
import { useProjectBoards } from './useProjectBoards.ts';

/** Shows a project with its boards and documents. */
export default function ProjectScreen({ params: { id = '' } }: PageProps) {
  const { t } = useTranslation(['common', 'project', 'tools', 'pages']);
  // The selector for the reason ignores the state it is given and asks projects.isDeleted instead.
  // It still runs again on each change of the store, so the message follows when a project is
  // deleted.
  const { projects: folders, status } = useStore(projects.store);
  // After accepting an invitation on a bad connection, the new project is not listed yet.
  const reason = useStore(projects.store, () => (projects.isDeleted(id) ? 'gone' : 'unreachable'));
  // The lookup comes before the check of the status, so a project that is already known stays on
  // screen while the list is loading again.
  const place = findBoard(folders, id);
  // The key gives each project a fresh component. Without it, an open menu or a half finished
  // rename would carry over when the address changes to another project.
  if (place) return <Project key={id} item={{ board: place.board, folder: place.project }} />;
  // An empty page instead of a message, because until loading ends nobody can tell whether the
  // project is missing.
  if (status === 'loading') return <div className={styles.page} />;
  // The reason picks both texts and decides on the retry button: syncing again may bring an
  // unreachable project, but not a deleted one, which is left with the way home.
  return (
    <Message title={t(`project:board.${reason}`)} detail={t(`project:board.${reason}Detail`)}>
      {reason === 'unreachable' && (
        <Button variant="primary" onClick={() => void syncSupabaseProjects()}>
          {t('actions.retry')}
        </Button>
      )}
      <Button onClick={() => openPage('home')}>{t('pages.backHome')}</Button>
    </Message>
  );
}

/**
 * Shows one project that is known to exist. Renaming can start from the menu or by a double click
 * on the title, and both set the same state.
 */
function Project({ item }: { item: ProjectItem }) {
  const { t } = useTranslation(['common', 'project']);
  const { board, folder } = item;
  const [isRenaming, setRenaming] = useState(false);
  const [menu, setMenu] = useState<MenuAnchor | null>(null);
  // Handed to ProjectNameField as returnTo, so that it has a place to go back to: the heading it
  // replaces is not a control, while this button stays on the page.
  const menuButton = useRef<HTMLButtonElement>(null);
  // The menu cannot show the name field itself, so its rename entry calls back into this
  // component. The dialogs it needs are rendered at the end of the page, outside the menu, and so
  // outlast its closing.
  const { groupsFor, dialogs } = useProjectMenu({ rename: () => setRenaming(true) });
  // The status belongs to the boards alone. If they fail to load, the header and the other
  // sections are still shown.
  const { status, boards, pictures, reload } = useProjectBoards(board.id);
  const kind = kindOf(item);
  // Rights over the project itself, such as rename and star. They are separate from the right to
  // edit its contents on the next line, so someone may have one without the other.
  const rights = projectRightsOf(item);
  // Decides on the board actions here and is passed as canEdit to each section, so the whole page
  // agrees on what the user may change.
  const canEditItems = canEditProjectItems({ board, project: folder });

  // While loading, the skeleton shows as many tiles as there are boards already known, but at
  // least one: 4 boards give 4 tiles and 0 give 1. FileSections contains a SlideSection of its
  // own, so the flag chooses between the two and slides are listed once either way. The menu here
  // leaves out the first group of the shared project menu, so the order of the groups in
  // useProjectMenu matters to this page.
  return (
    <div className={styles.page}>
      <header className={styles.header}>
        <nav className={styles.way} aria-label={t('boardList.places')}>
          <a href={pageLink('home')}>{t('boardList.all')}</a>
          <ChevronRight size={14} strokeWidth={1.6} aria-hidden />
          <a href={pageLink('home', { in: folder.id })}>{folderWithTeam(folder)}</a>
        </nav>
        <div className={styles.title}>
          {isRenaming ? (
            <ProjectNameField board={board} returnTo={menuButton} onDone={() => setRenaming(false)} />
          ) : (
            <h1 title={board.name} onDoubleClick={() => rights.rename && setRenaming(true)}>
              {board.name}
            </h1>
          )}
          <BoardKindBadge kind={kind} />
          {rights.star && (
            <StarToggle starred={board.starred === true} onToggle={() => void toggleStar(board.id, !!board.starred)} />
          )}
          <MoreButton
            ref={menuButton}
            label={t('boardList.more', { name: board.name })}
            isOpen={menu !== null}
            onOpen={setMenu}
            onClose={() => setMenu(null)}
          />
        </div>
      </header>
      <SectionHome
        title={t('project:boards.title')}
        action={
          canEditItems && (
            <>
              <span className={styles.help}>
                <HelpTip surface="project" />
              </span>
              <TrashButton
                texts={{
                  title: t('project:boards.trash.title'),
                  empty: t('project:boards.trash.empty'),
                  failed: t('project:boards.trash.failed'),
                }}
                titleOf={({ name }) => name}
                list={() => projectActions.listDeletedBoards(board.id)}
                restore={({ id }) => restoreBoard(board.id, id)}
              />
              <Button variant="primary" icon={Plus} data-help="new-board" onClick={() => void createBoard(board.id)}>
                {t('project:boards.create')}
              </Button>
            </>
          )
        }
      >
        <ListState
          status={status}
          failure={t('project:boards.failed')}
          onRetry={reload}
          skeleton={<SkeletonTiles count={Math.max(1, boards.length)} minWidth={240} />}
          isEmpty={boards.length === 0}
          empty={<Message icon={Frame} title={t('project:board.gone')} />}
        >
          <BoardTiles projectId={board.id} boards={boards} pictures={pictures} canEdit={canEditItems} />
        </ListState>
      </SectionHome>
      <PlanningSection boardId={board.id} canEdit={canEditItems} />
      <PageSection boardId={board.id} canEdit={canEditItems} />
      <SheetSection boardId={board.id} canEdit={canEditItems} />
      {isFlagOn(OFFICE_DESKTOP_FLAG) ? (
        <FileSections boardId={board.id} canEdit={canEditItems} />
      ) : (
        <SlideSection boardId={board.id} canEdit={canEditItems} />
      )}
      <PointMenu anchor={menu} groups={() => groupsFor(item).slice(1)} onClose={() => setMenu(null)} />
      {dialogs}
    </div>
  );
}
