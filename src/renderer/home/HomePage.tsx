import { FolderOpen, LayoutGrid, List, Plus, Rotate3d, Sparkles, Star } from 'lucide-react';
import { type ReactNode, Suspense, useEffect, useMemo, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { useStore } from 'zustand';
import type { ProjectRecord } from '../../shared/board/records.ts';
import { useToday } from '../documents/planning/useToday.ts';
import { importWithRetry } from '../platform/pages/importWithRetry.ts';
import { loadOnDemand } from '../platform/pages/loadOnDemand.tsx';
import { openPage } from '../platform/pages/navigation.ts';
import { PageView, type PageViewProps } from '../platform/pages/PageView.tsx';
import type { PageProps } from '../platform/pages/pageRegistry.ts';
import { markStartup } from '../platform/session/startupReport.ts';
import { createProject } from '../project/commands/projectCommands.ts';
import { folderNameOf, teamNameOf } from '../project/folderNames.ts';
import { projects, syncSupabaseProjects } from '../project/index.ts';
import { type ListPlace, listProjects, PROJECT_ORDERS, type ProjectOrder } from '../project/projectItems.ts';
import {
  Button,
  IconButton,
  ListState,
  Message,
  Select,
  SkeletonRows,
  SkeletonTiles,
  useIsPhone,
} from '../ui/index.ts';
import { RefreshButton } from '../ui/rowControls.tsx';
import { useStoredChoice } from '../ui/storedChoice.ts';
import { openVrBuilder } from '../vr/openVrBuilder.ts';
import { invalidateProjectFigures, refreshProjectFigures } from './figures/projectFigures.ts';
import styles from './HomePage.module.css';
import { LostWorkNotes } from './LostWorkNotes.tsx';
import { layoutSetting, orderSetting } from './listSettings.ts';
import { OfflineNote } from './OfflineNote.tsx';
import { CARD_SHAPE, ProjectList } from './ProjectList.tsx';
import { ProjectPanel } from './ProjectPanel.tsx';
import { ProjectPicture } from './ProjectPicture.tsx';
import { ExpiringPages } from './recent/ExpiringPages.tsx';
import { TrashList } from './TrashList.tsx';
import { useDeletedTeamFolder } from './useDeletedTeamFolder.ts';
import { useUpdatedProjects } from './useUpdatedProjects.ts';

const HomePanel = loadOnDemand(() => importWithRetry(() => import('./recent/HomePanel.tsx'), { label: 'recent' }));

export default function HomePage({ params, inner }: PageProps) {
  useTranslation(['common', 'tools']);
  const folders = useStore(projects.store, (state) => state.projects);
  const place = inner ?? params.in ?? 'all';
  const Screen = place === 'recent' ? HomePanel : place === 'trash' && TrashList;
  const isPhone = useIsPhone();
  useEffect(() => invalidateProjectFigures, []);
  useDeletedTeamFolder(folders, place);
  return (
    <div className={styles.home}>
      {!isPhone && <ProjectPanel folders={folders} place={place} />}
      {inner ? (
        <InnerPage route={inner} params={params} />
      ) : Screen ? (
        <Suspense fallback={null}>
          <Screen />
        </Suspense>
      ) : (
        <Projects key={place} folders={folders} place={placeOf(place, folders)} />
      )}
    </div>
  );
}

/** A page that is shown beside the list of places, for example the files or the history. */
function InnerPage(page: PageViewProps) {
  // Reload the figures of the projects afterwards, because files may have been added or removed.
  useEffect(() => invalidateProjectFigures, []);
  return (
    <div className={styles.page}>
      <PageView {...page} />
    </div>
  );
}

/** Returns all projects if the folder does not exist. */
function placeOf(name: string, folders: readonly ProjectRecord[]): ListPlace {
  if (name === 'starred') return { kind: 'starred' };
  return folders.some(({ id }) => id === name) ? { kind: 'folder', folderId: name } : { kind: 'all' };
}

function Projects({ folders, place }: { folders: readonly ProjectRecord[]; place: ListPlace }) {
  const { t, i18n } = useTranslation();
  const status = useStore(projects.store, (state) => state.status);
  const order = useStoredChoice(orderSetting);
  const layout = useStoredChoice(layoutSetting);
  const [scroller, setScroller] = useState<HTMLElement | null>(null);
  const [isCreating, setCreating] = useState(false);
  const today = useToday();
  const items = useMemo(
    () => listProjects(folders, { place, order: order.value, language: i18n.language }),
    [folders, place, order.value, i18n.language],
  );
  useEffect(() => {
    if (status !== 'loading') markStartup('homeListReady');
  }, [status]);
  useUpdatedProjects();

  const folder = place.kind === 'folder' ? folders.find(({ id }) => id === place.folderId) : undefined;
  const folderId = folder?.id ?? null;
  const title = folder ? folderNameOf(folder) : t(place.kind === 'starred' ? 'boardList.starred' : 'boardList.all');
  const team = folder?.organizationId && teamNameOf(folder);
  const create = (
    <Button
      variant="primary"
      icon={Plus}
      busy={isCreating}
      data-help="new-project"
      onClick={() => {
        setCreating(true);
        void createProject(folderId).finally(() => setCreating(false));
      }}
    >
      {t('boardList.create')}
    </Button>
  );

  return (
    <div className={styles.content} ref={setScroller}>
      <header className={styles.header}>
        <h1 className={styles.title}>
          {team && (
            <>
              <span className={styles.team}>{team}</span>
              <span className={styles.slash}>/</span>
            </>
          )}
          <span>{title}</span>
        </h1>
        <span className={styles.tools}>
          <RefreshButton
            refresh={() => {
              refreshProjectFigures();
              return syncSupabaseProjects();
            }}
          />
          <Button
            className={styles.extra}
            icon={Rotate3d}
            title={t('pages.vrBuilder')}
            onClick={() => void openVrBuilder(folder?.organizationId)}
          >
            {t('pages.vrBuilder')}
          </Button>
          {items.length > 0 && (
            <>
              <IconButton
                icon={layout.value === 'grid' ? List : LayoutGrid}
                label={t(layout.value === 'grid' ? 'boardList.layouts.rows' : 'boardList.layouts.grid')}
                onClick={() => layout.choose(layout.value === 'grid' ? 'rows' : 'grid')}
              />
              <Select
                className={styles.order}
                aria-label={t('boardList.order')}
                allowDeselect={false}
                data={PROJECT_ORDERS.map((value) => ({ value, label: t(`boardList.orders.${value}`) }))}
                value={order.value}
                onChange={(value) => value && order.choose(value as ProjectOrder)}
              />
              <Button
                className={styles.extra}
                icon={Sparkles}
                title={t('pages.textToImage')}
                onClick={() => openPage('ai/create')}
              >
                {t('pages.textToImage')}
              </Button>
              {create}
            </>
          )}
        </span>
      </header>
      <OfflineNote />
      <LostWorkNotes />
      {/* Warn on the first screen, because the address of an expired page can't be used again. */}
      {place.kind === 'all' && <ExpiringPages key={today} />}
      <ListState
        status={status}
        failure={t('boardList.failed')}
        onRetry={() => void syncSupabaseProjects()}
        skeleton={layout.value === 'grid' ? <SkeletonTiles {...CARD_SHAPE} /> : <SkeletonRows />}
        isEmpty={items.length === 0}
        empty={
          <EmptyState place={place} isOfTeam={Boolean(folder?.organizationId)}>
            {create}
          </EmptyState>
        }
      >
        <ProjectList items={items} layout={layout.value} label={title} scroller={scroller} />
      </ListState>
    </div>
  );
}

function EmptyState({ place, isOfTeam, children }: { place: ListPlace; isOfTeam: boolean; children: ReactNode }) {
  const { t } = useTranslation();
  if (place.kind === 'starred') {
    return <Message icon={Star} title={t('boardList.emptyStarred')} detail={t('boardList.emptyStarredDetail')} />;
  }
  if (place.kind === 'folder') {
    return (
      <Message
        icon={FolderOpen}
        title={t('boardList.emptyFolder')}
        // Private projects can't be moved into a team.
        detail={t(isOfTeam ? 'boardList.emptyTeamFolderDetail' : 'boardList.emptyFolderDetail')}
      >
        {children}
      </Message>
    );
  }
  return (
    <Message picture={<FirstProjects />} title={t('boardList.emptyAll')} detail={t('boardList.emptyAllDetail')}>
      {children}
    </Message>
  );
}

/** A preview of three project cards, for users without projects. */
function FirstProjects() {
  return (
    <span className={styles.first} aria-hidden>
      {['left', 'middle', 'right'].map((seed) => (
        <ProjectPicture key={seed} seed={seed} assetId={null} />
      ))}
    </span>
  );
}
