import { ImageUp, Plus, Trash2 } from 'lucide-react';
import { useEffect, useMemo, useRef, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { useStore } from 'zustand';
import { EntryBoundary } from '../../platform/errors/ErrorBoundary.tsx';
import { openPage } from '../../platform/pages/navigation.ts';
import { SearchBox } from '../../platform/search/SearchBox.tsx';
import { canEditProjectItems } from '../../project/access/editRights.ts';
import { createProject } from '../../project/commands/projectCommands.ts';
import { projects, syncSupabaseProjects, teams } from '../../project/index.ts';
import { kindOf, listProjects, type ProjectItem } from '../../project/projectItems.ts';
import { Button, IconButton, ListState, type MenuAnchor, type MenuGroup, Message, PointMenu } from '../../ui/index.ts';
import { LostWorkNotes } from '../LostWorkNotes.tsx';
import { OfflineNote } from '../OfflineNote.tsx';
import { useProjectMenu } from '../projectMenu.tsx';
import { UpcomingSection } from '../upcoming/UpcomingSection.tsx';
import { useUpdatedProjects } from '../useUpdatedProjects.ts';
import styles from './MobileHome.module.css';
import { MobileProjectRow } from './MobileProjectRow.tsx';
import { choosePhotos, resumePhotos, sendPhotosToProject } from './photoCommands.ts';
import { usePullToRefresh } from './pullToRefresh.tsx';
import { SendPhotosDialog } from './SendPhotosDialog.tsx';
import { SpaceChips } from './SpaceChips.tsx';
import { type ListSection, listSections, type SpaceRow, spaceEntries } from './spaces.ts';
import { useTapGuard } from './tapGuard.ts';

type ProjectRow = SpaceRow & { item: ProjectItem };

/** Lists all projects of the account, grouped by space. */
export function MobileHome() {
  const { t, i18n } = useTranslation(['common', 'tools', 'phone']);
  const { projects: folders, status, isComplete } = useStore(projects.store);
  const [menu, setMenu] = useState<{ item: ProjectItem; anchor: MenuAnchor } | null>(null);
  const [renaming, setRenaming] = useState<string | null>(null);
  const [photos, setPhotos] = useState<readonly File[]>([]);
  const [chosenSpace, setSpace] = useState<string | null>(null);
  const { organizations } = useStore(teams.store, ({ membership }) => membership);
  const { groupsFor, dialogs } = useProjectMenu({ rename: setRenaming });
  const guard = useTapGuard();
  const scroller = useRef<HTMLDivElement>(null);
  const pull = usePullToRefresh(scroller, { enabled: status === 'ready', onRefresh: syncSupabaseProjects });
  useUpdatedProjects();
  useEffect(() => {
    // Before that, it isn't known which boards are shared, and videos for them would not be sent.
    if (isComplete) void resumePhotos();
  }, [isComplete]);
  const sections = useMemo(() => {
    const items = listProjects(folders, { place: { kind: 'all' }, order: 'edited', language: i18n.language });
    return listSections(items.map(rowOf));
  }, [folders, i18n.language]);
  const memberships = organizations.map(({ organizationId, name }) => ({ organizationId, organizationName: name }));
  const spaces = spaceEntries(memberships, { personal: true, teams: true });
  // The selected team is missing if the account has left it.
  const space = spaces.find(({ key }) => key === chosenSpace) ?? null;
  const shown = space ? sections.filter(({ key }) => key === space.key) : sections;
  const projectIds = sections.flatMap(({ rows }) => rows.map(({ item }) => item.board.id));
  /** The folder for new projects, in the selected space. */
  const folderId = folders.find(
    (folder) => space?.organizationId && folder.organizationId === space.organizationId,
  )?.id;
  // Without a folder, a project for the selected team would end up in the account's own space.
  const isTeamMissing = Boolean(space?.organizationId) && !folderId;
  const create = (
    <Button
      variant="primary"
      icon={Plus}
      disabled={isTeamMissing}
      onClick={guard(() => void createProject(folderId ?? null))}
    >
      {t('boardList.create')}
    </Button>
  );
  const menuOf = (item: ProjectItem): MenuGroup[] => {
    const canSend = canEditProjectItems({ board: item.board, project: item.folder });
    const send = async () => {
      const files = await choosePhotos([item.board.id]);
      if (files.length) await sendPhotosToProject(item.board.id, files);
    };
    const entries = [canSend && { label: t('phone:photos.send'), icon: ImageUp, run: () => void send() }];
    return [{ entries }, ...groupsFor(item).slice(1)];
  };
  const titleOf = ({ kind, name }: ListSection<ProjectRow>) => {
    if (kind === 'team') return name || t('boardList.ownerTeamNoName');
    return t(kind === 'shared' ? 'boardList.where.shared' : 'boardList.where.own');
  };

  return (
    <div className={styles.home}>
      {pull}
      <div ref={scroller} className={styles.scroller}>
        <div className={styles.search}>
          <SearchBox />
        </div>
        <header className={styles.header}>
          <h1>{t('boardList.projects')}</h1>
          {sections.length > 0 && (
            <span className={styles.actions}>
              <IconButton
                icon={ImageUp}
                label={t('phone:photos.send')}
                onClick={guard(() => void choosePhotos(projectIds).then(setPhotos))}
              />
              {create}
            </span>
          )}
        </header>
        {spaces.length > 1 && <SpaceChips spaces={spaces} chosen={space?.key ?? null} onChoose={setSpace} />}
        <OfflineNote />
        <LostWorkNotes />
        {status === 'ready' && <UpcomingSection />}
        <ListState
          status={status}
          failure={t('boardList.failed')}
          onRetry={() => void syncSupabaseProjects()}
          isEmpty={shown.length === 0}
          empty={
            <Message title={t('boardList.emptyAll')} detail={t('boardList.emptyAllDetail')}>
              {create}
            </Message>
          }
        >
          {shown.map((section) => (
            <section key={section.key}>
              {(shown.length > 1 || section.kind === 'shared') && <h2>{titleOf(section)}</h2>}
              <ul>
                {section.rows.map(({ item }) => (
                  <EntryBoundary key={item.board.id} name={item.board.name}>
                    <MobileProjectRow
                      item={item}
                      menuIsOpen={menu?.item.board.id === item.board.id}
                      isRenaming={renaming === item.board.id}
                      onMenu={(anchor) => setMenu(anchor && { item, anchor })}
                      onRenamed={() => setRenaming(null)}
                    />
                  </EntryBoundary>
                ))}
              </ul>
            </section>
          ))}
        </ListState>
        <Button variant="quiet" icon={Trash2} onClick={guard(() => openPage('home', { in: 'trash' }))}>
          {t('boardList.trash')}
        </Button>
      </div>
      <PointMenu
        anchor={menu?.anchor ?? null}
        groups={() => (menu ? menuOf(menu.item) : [])}
        onClose={() => setMenu(null)}
      />
      {dialogs}
      {photos.length > 0 && <SendPhotosDialog files={photos} onClose={() => setPhotos([])} />}
    </div>
  );
}

function rowOf(item: ProjectItem): ProjectRow {
  const { organizationId, organizationName } = item.folder;
  const kind = kindOf(item);
  return {
    item,
    // For a guest, a team's board looks like any other shared board.
    kind: kind === 'collab' ? 'shared' : kind,
    organizationId: typeof organizationId === 'string' ? organizationId : null,
    organizationName: typeof organizationName === 'string' ? organizationName : null,
  };
}
