/** The latest generations and pages of all projects. */

import { Sparkles } from 'lucide-react';
import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import { useStore } from 'zustand';
import type { ProjectId } from '../../../shared/ids.ts';
import { nameOfEntry } from '../../ai/history/historyList.ts';
import { useLegacyHistoryLabelMigration } from '../../ai/history/legacyLabels.ts';
import { captureAccountScope, useMainEvent } from '../../bridge/index.ts';
import { useToday } from '../../documents/planning/useToday.ts';
import { EntryBoundary } from '../../platform/errors/ErrorBoundary.tsx';
import { openPage } from '../../platform/pages/navigation.ts';
import { useDebouncedRun } from '../../platform/useDebouncedRun.ts';
import { useLoaded } from '../../platform/useLoaded.ts';
import { projects } from '../../project/index.ts';
import { listProjects } from '../../project/projectItems.ts';
import { findBoard } from '../../project/state/projectsState.ts';
import { Button, ListState, SkeletonTiles } from '../../ui/index.ts';
import { readRecentPages } from '../figures/homeReads.ts';
import home from '../HomePage.module.css';
import { LostWorkNotes } from '../LostWorkNotes.tsx';
import { OfflineNote } from '../OfflineNote.tsx';
import { PageCard, PageCards, SkeletonPageCards } from '../PageCard.tsx';
import { ProjectPicture } from '../ProjectPicture.tsx';
import { SectionHome, SectionNote } from '../SectionHome.tsx';
import { UpcomingSection } from '../upcoming/UpcomingSection.tsx';
import { useReloadWithProjects } from '../useReloadWithProjects.ts';
import { ExpiringPages } from './ExpiringPages.tsx';
import { GenerationDialog } from './GenerationDialog.tsx';
import styles from './HomePanel.module.css';
import { HomeTile } from './HomeTile.tsx';
import { type HomeGeneration, readHomeGenerations } from './homeGenerations.ts';

/** The maximum number of projects in one request. */
const MOST_PROJECTS = 30;
const MOST_PAGES = 12;

export default function HomePanel() {
  const { t } = useTranslation(['common', 'tools', 'pages', 'textToImage']);
  const areProjectsKnown = useStore(projects.store, ({ status }) => status !== 'loading');
  const today = useToday();
  useLegacyHistoryLabelMigration();
  return (
    <div className={home.content}>
      <header className={home.header}>
        <h1>{t('home.title')}</h1>
        <Button icon={Sparkles} onClick={() => openPage('ai/create')}>
          {t('pages.textToImage')}
        </Button>
      </header>
      <OfflineNote />
      <LostWorkNotes />
      <div className={styles.sections}>
        {areProjectsKnown && <UpcomingSection />}
        {/* Reads the pages again every day, because the home page may stay open and show the days that are left. */}
        <ExpiringPages key={today} />
        <SectionHome title={t('home.generations')}>
          <Generations />
        </SectionHome>
        {areProjectsKnown && <Pages />}
      </div>
    </div>
  );
}

function Generations() {
  const { t } = useTranslation();
  const nameOfProject = useProjectNames();
  const [loaded, reload] = useLoaded(readHomeGenerations);
  const reloadSoon = useDebouncedRun(() => void reload());
  useMainEvent('job:completed', reloadSoon);
  // Otherwise, these results would look as if they were still being created.
  useMainEvent('job:failed', reloadSoon);
  useMainEvent('job:cancelled', reloadSoon);
  const [open, setOpen] = useState<HomeGeneration | null>(null);
  const items = loaded.status === 'ready' ? loaded.value : [];
  const captionOf = ({ entry }: HomeGeneration) => nameOfEntry(entry) || t('home.generationFallback');
  return (
    <ListState
      status={loaded.status}
      failure={t('home.generationsFailed')}
      onRetry={() => void reload()}
      skeleton={<SkeletonTiles count={4} minWidth={152} />}
      isEmpty={items.length === 0}
      empty={<SectionNote>{t('home.noGenerations')}</SectionNote>}
    >
      <ul className={styles.tiles}>
        {items.map((item) => (
          <HomeTile
            key={item.historyId}
            caption={captionOf(item)}
            label={nameOfProject(item.boardId)}
            disabled={!item.clickable}
            onClick={() => setOpen(item)}
            status={item.status === 'success' ? null : item.status}
            statusLabel={t(`home.status.${item.status}`)}
            picture={
              item.assetId && (
                // Only the team can read the results that were created on its boards.
                <ProjectPicture seed={item.historyId} assetId={item.assetId} boardId={item.boardId ?? undefined} />
              )
            }
          />
        ))}
      </ul>
      {open && (
        <GenerationDialog
          item={open}
          title={captionOf(open)}
          projectName={nameOfProject(open.boardId)}
          onClose={() => setOpen(null)}
        />
      )}
    </ListState>
  );
}

function Pages() {
  const { t, i18n } = useTranslation();
  const nameOfProject = useProjectNames();
  const [loaded, reload] = useLoaded(() => {
    const order = { place: { kind: 'all' }, order: 'edited', language: i18n.language } as const;
    const newest = listProjects(projects.store.getState().projects, order).slice(0, MOST_PROJECTS);
    return readRecentPages(
      captureAccountScope(),
      newest.map(({ board }) => board.id),
    );
  });
  useReloadWithProjects(reload);
  const recent = loaded.status === 'ready' ? loaded.value.data.slice(0, MOST_PAGES) : null;
  // There are no pages, or they could not be read.
  if (recent?.length === 0) return null;
  const cards = recent?.map((page) => (
    <EntryBoundary key={page.id} name={page.title}>
      <PageCard page={page} remark={nameOfProject(page.boardId)} />
    </EntryBoundary>
  ));
  return (
    <SectionHome title={t('home.pages')}>{cards ? <PageCards>{cards}</PageCards> : <SkeletonPageCards />}</SectionHome>
  );
}

/** Returns a function that finds the name of a project, or undefined if it was deleted. */
function useProjectNames(): (boardId: ProjectId | null) => string | undefined {
  const folders = useStore(projects.store, (state) => state.projects);
  return (boardId) => findBoard(folders, boardId ?? '')?.board.name;
}
