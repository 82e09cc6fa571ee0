import { ArchiveRestore, Copy, FolderOpen, Globe, Plus, Rotate3d, Trash2 } from 'lucide-react';
import { useEffect, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { useStore } from 'zustand';
import type { VrProjectListEntry, VrTeamProjectListEntry } from '../../../../shared/channels/vrBuilder.ts';
import { messageOf } from '../../../../shared/errors/codedError.ts';
import { freeCopyName } from '../../../../shared/records/texts.ts';
import { invokeMain } from '../../../bridge/index.ts';
import { useLoaded } from '../../../platform/useLoaded.ts';
import card from '../../../ui/card.module.css';
import {
  addToast,
  Badge,
  Button,
  confirm,
  ListState,
  type MenuAnchor,
  Message,
  PointMenu,
  Select,
  SkeletonTiles,
} from '../../../ui/index.ts';
import { contextMenuHandlers, MoreButton, RefreshButton } from '../../../ui/rowControls.tsx';
import { timeAgo } from '../../../ui/timeAgo.ts';
import { OWN_TOURS } from '../../requestedTeam.ts';
import { VrAssetsProvider } from '../../viewer/assets.tsx';
import { exportActions } from '../exports/exportActions.ts';
import { exporting, restoreTour } from '../exports/exporting.ts';
import { PublishedPages } from '../publishing/PublishedPages.tsx';
import { useTeams } from '../teams.ts';
import { builderAssets } from '../tour/builderAssets.ts';
import { failureText } from '../tour/failureText.ts';
import { createTour, type OpenTarget, OTHER_TOUR_OPENED, releaseTour, runningRelease } from '../tour/openTour.ts';
import { answerOf, hasCloudCopy } from '../tour/tourSession.ts';
import { useViewerLanguage } from '../useVrTexts.ts';
import { VrTopBar } from '../VrTopBar.tsx';
import { VrWorkflowThumbnail } from '../VrWorkflowThumbnail.tsx';
import { listTours } from './listTours.ts';
import styles from './TourList.module.css';

type Entry = VrProjectListEntry | VrTeamProjectListEntry;

export interface TourListProps {
  /** `OWN_TOURS`, or the id of a team. */
  place: string;
  onPlace: (place: string) => void;
  /** The id of the tour that is currently loading. */
  opening: string | null;
  onOpen: (target: OpenTarget) => Promise<void>;
}

export function TourList({ place, onPlace, opening, onOpen }: TourListProps) {
  const { t, i18n } = useTranslation(['vrBuilder', 'common', 'vrPublishing', 'vrExports']);
  const language = useViewerLanguage();
  const organizationId = place === OWN_TOURS ? undefined : place;
  const { organizations, isFormerTeam, refresh: refreshTeams } = useTeams();
  const [tours, reload] = useLoaded(async () => {
    // Don't throw here: `useLoaded` would keep the list of the previous place.
    const answer = await listTours(organizationId).catch(() => null);
    return { place, projects: answer?.success ? answer.projects : null };
  });
  const [menu, setMenu] = useState<{ entry: Entry; anchor: MenuAnchor } | null>(null);
  const [isBusy, setBusy] = useState(false);
  /** The id of the tour that is being duplicated. If it is in the cloud, all its files are uploaded again. */
  const [duplicated, setDuplicated] = useState<string | null>(null);
  const [isShowingPages, setShowingPages] = useState(false);

  const windowTitle = t('title');
  useEffect(() => {
    document.title = windowTitle;
  }, [windowTitle]);
  // biome-ignore lint/correctness/useExhaustiveDependencies: each place has its own list
  useEffect(() => void reload(), [reload, place]);
  // The tour that was just closed still names this user as its editor until it is released, so reload the list then.
  useEffect(() => void runningRelease()?.then(reload), [reload]);

  // The list of a team can't be loaded any more after the user was removed from it.
  const isPlaceLost = organizationId !== undefined && isFormerTeam(organizationId);
  const placeLostText = t('failures.notMember');
  useEffect(() => {
    if (!isPlaceLost) return;
    addToast({ type: 'warning', message: placeLostText });
    onPlace(OWN_TOURS);
  }, [isPlaceLost, placeLostText, onPlace]);
  const refresh = async () => {
    await Promise.all([reload(), refreshTeams()]);
  };

  const run = async (work: () => Promise<unknown>, failed: string) => {
    setBusy(true);
    try {
      await work();
    } catch (error) {
      const code = messageOf(error);
      if (code !== OTHER_TOUR_OPENED) addToast({ type: 'error', title: failed, message: failureText(code) });
      // A tour that could not be sent completely is in the list, too. Without it, the user would create another one.
      void reload();
    } finally {
      setBusy(false);
    }
  };
  const create = () => run(() => createTour(t('untitled'), language, organizationId), t('list.createFailed'));
  const duplicate = async (entry: Entry) => {
    setDuplicated(entry.id);
    await run(async () => {
      const titles = entries.map((other) => other.title);
      const title = freeCopyName(entry.title, titles, (name) => t('list.copyName', { name }));
      const sent = { ...targetOf(entry), organizationId, title };
      const { project } = answerOf(await invokeMain('vr-builder:duplicate-project', sent));
      // The main process has opened the copy, so colleagues could not edit it.
      if (hasCloudCopy(project)) await releaseTour(project.id);
      await reload();
    }, t('list.duplicateFailed'));
    setDuplicated(null);
  };
  const remove = async (entry: Entry) => {
    // If the check fails, the tour can still be deleted: its published page does not depend on the copy on this
    // computer.
    const check = { ...targetOf(entry), checkOnly: true };
    const answer = await invokeMain('vr-builder:delete-project', check).catch(() => null);
    const isPublished = answer?.success === true && answer.published === true;
    const isAgreed = await confirm({
      title: t('list.deleteTitle', { name: entry.title }),
      message: isPublished ? `${t('list.deleteDetail')} ${t('vrPublishing:deleteDetail')}` : t('list.deleteDetail'),
      confirmLabel: t('actions.delete'),
      danger: true,
    });
    if (!isAgreed) return;
    await run(async () => {
      answerOf(await invokeMain('vr-builder:delete-project', targetOf(entry)));
      await reload();
    }, t('list.deleteFailed'));
  };

  const isExporting = useStore(exporting, (state) => state.running !== null);
  const restore = async () => {
    const restored = await restoreTour(organizationId);
    if (restored) await onOpen(restored);
  };

  const listed = tours.status === 'ready' && tours.value.place === place ? tours.value : null;
  const entries = listed?.projects ?? [];
  const hasFailed = listed?.projects === null;
  const createButton = (
    <Button variant="primary" icon={Plus} busy={isBusy} onClick={() => void create()}>
      {t('list.create')}
    </Button>
  );
  return (
    <VrAssetsProvider assets={builderAssets}>
      <div className={styles.window}>
        <VrTopBar project={null} title={t('list.title')}>
          {organizations.length > 0 && (
            <Select
              className={styles.place}
              aria-label={t('list.place')}
              allowDeselect={false}
              data={[
                { value: OWN_TOURS, label: t('list.own') },
                ...organizations.map((team) => ({ value: team.organizationId, label: team.name })),
              ]}
              value={place}
              onChange={(value) => value && onPlace(value)}
            />
          )}
          <Button icon={ArchiveRestore} disabled={isExporting} onClick={() => void restore()}>
            {t('vrExports:restore')}
          </Button>
          <Button icon={Globe} onClick={() => setShowingPages(true)}>
            {t('vrPublishing:manage')}
          </Button>
          <RefreshButton refresh={refresh} />
          {(entries.length > 0 || hasFailed) && createButton}
        </VrTopBar>
        <main className={styles.content}>
          <ListState
            status={hasFailed ? 'failed' : listed ? 'ready' : 'loading'}
            failure={t('list.failed')}
            onRetry={() => void refresh()}
            skeleton={<SkeletonTiles minWidth={220} />}
            isEmpty={entries.length === 0}
            empty={
              <Message
                icon={Rotate3d}
                title={t('list.empty')}
                detail={organizationId ? t('list.emptyDetail') : `${t('list.emptyDetail')} ${t('list.otherComputers')}`}
              >
                {createButton}
              </Message>
            }
          >
            <ul className={styles.tours}>
              {entries.map((entry) => {
                const target = targetOf(entry);
                const editor = 'editor' in entry ? entry.editor : null;
                return (
                  <li
                    key={entry.id}
                    className={card.card}
                    data-menu={menu?.entry.id === entry.id || undefined}
                    {...contextMenuHandlers((anchor) => setMenu({ entry, anchor }))}
                  >
                    <button
                      type="button"
                      className={`${card.open} ${styles.picture}`}
                      aria-label={entry.title}
                      title={entry.title}
                      aria-busy={opening === target.projectId}
                      onClick={() => void onOpen(target)}
                    >
                      <VrWorkflowThumbnail assetId={entry.thumbnailAssetId} />
                    </button>
                    <div className={card.controls}>
                      <MoreButton
                        label={t('list.more', { name: entry.title })}
                        isOpen={menu?.entry.id === entry.id}
                        onOpen={(anchor) => setMenu({ entry, anchor })}
                        onClose={() => setMenu(null)}
                      />
                    </div>
                    <p className={card.name}>{entry.title}</p>
                    <p className={`${card.detail} ${styles.detail}`}>
                      <span>{t('list.scenes', { count: entry.sceneCount })}</span>
                      {entry.updatedAt && <span>{timeAgo(Date.parse(entry.updatedAt), i18n.language)}</span>}
                      {entry.id === duplicated && <Badge>{t('list.duplicating')}</Badge>}
                      {entry.hasConflict && <Badge tone="warning">{t('list.conflict')}</Badge>}
                      {editor && (
                        <Badge tone="accent">
                          {t('list.editing', { name: editor.displayName ?? editor.email ?? '' })}
                        </Badge>
                      )}
                    </p>
                  </li>
                );
              })}
            </ul>
          </ListState>
        </main>
        {isShowingPages && (
          <PublishedPages organizationId={organizationId ?? null} onClose={() => setShowingPages(false)} />
        )}
        <PointMenu
          anchor={menu?.anchor ?? null}
          onClose={() => setMenu(null)}
          groups={() =>
            menu
              ? [
                  {
                    entries: [
                      { label: t('list.open'), icon: FolderOpen, run: () => void onOpen(targetOf(menu.entry)) },
                      {
                        label: t('list.duplicate'),
                        icon: Copy,
                        disabled: duplicated !== null,
                        run: () => void duplicate(menu.entry),
                      },
                    ],
                  },
                  { heading: t('vrExports:export'), entries: exportActions(targetOf(menu.entry), menu.entry.title) },
                  {
                    entries: [
                      {
                        label: t('actions.delete'),
                        icon: Trash2,
                        danger: true,
                        run: () => void remove(menu.entry),
                      },
                    ],
                  },
                ]
              : []
          }
        />
      </div>
    </VrAssetsProvider>
  );
}

function targetOf(entry: Entry): OpenTarget {
  if (!('organizationId' in entry)) return { projectId: entry.id };
  return { projectId: entry.projectId, organizationId: entry.organizationId };
}
