/*
 * Lists the published pages of one owner, the user or a team, and lets the user open, copy, pause
 * or resume them and see their statistics. Choosing another owner triggers a new load, and each
 * loaded result carries its owner, so that the list shows only pages that belong to the current
 * choice. Pausing and closing the statistics both end with a reload instead of changing the loaded
 * pages locally. One menu serves all rows and remembers the page it was opened for.
 */
import { ChartNoAxesColumn, Copy, ExternalLink, Pause, Play } from 'lucide-react';
import { useEffect, useState } from 'react';
import { useTranslation } from 'react-i18next';
import type { VrPublishedPage } from '../../../../shared/channels/vrBuilder.ts';
import { messageOf } from '../../../../shared/errors/codedError.ts';
import { invokeMain } from '../../../bridge/index.ts';
import { openExternalLink } from '../../../platform/openExternalLink.ts';
import { useLoaded } from '../../../platform/useLoaded.ts';
import {
  addToast,
  Badge,
  Dialog,
  IconButton,
  ListState,
  type MenuAnchor,
  Message,
  PointMenu,
  Select,
} from '../../../ui/index.ts';
import { MoreButton } from '../../../ui/rowControls.tsx';
import { deadlineOf } from '../../../ui/timeAgo.ts';
import { useTeams } from '../teams.ts';
import styles from './Publishing.module.css';
import { copyLink, publishAnswerOf, publishFailureText } from './publishCalls.ts';
import { ReportDialog } from './ReportDialog.tsx';

/**
 * Stands for the user among the ids of teams in the select. It must not reach the main process, so
 * the request replaces it with null.
 */
const OWN_PAGES = 'own';

/** Shows all pages of the user or of a team, not only those of the open tour. */
export function PublishedPages({
  organizationId = null,
  onClose,
}: {
  /**
   * The owner whose pages are shown first, or null for the user. It only sets the initial state,
   * so a later change of this prop does not switch the list.
   */
  organizationId?: string | null;
  onClose: () => void;
}) {
  const { t } = useTranslation('vrPublishing');
  const [owner, setOwner] = useState(organizationId ?? OWN_PAGES);
  const { organizations } = useTeams();
  // The page whose menu is open, with the place where the menu appears. Null means that the menu
  // is closed.
  const [menu, setMenu] = useState<{ page: VrPublishedPage; anchor: MenuAnchor } | null>(null);
  const [report, setReport] = useState<VrPublishedPage | null>(null);
  // The result includes the owner it was loaded for, because the user may choose another one
  // before the answer arrives.
  const [pages, reload] = useLoaded(async () => {
    // Here null selects the pages of the user.
    const selection = { organizationId: owner === OWN_PAGES ? null : owner };
    // Don't throw here: `useLoaded` would keep the pages of the previous owner.
    const answer = await invokeMain('vr-builder:publish-v2-list', selection).catch(() => null);
    // Null items mean that loading has failed, while an empty array means that the owner has no
    // pages. The two lead to different messages below.
    return { owner, items: answer?.success ? answer.items : null };
  });
  // biome-ignore lint/correctness/useExhaustiveDependencies: each owner has its own pages
  useEffect(() => void reload(), [reload, owner]);

  // Pauses or resumes a page, reports the result in a toast and then reloads the list. The
  // `organizationId` is that of the page and hides the prop of the same name.
  const setPaused = async ({ slug, organizationId }: VrPublishedPage, paused: boolean) => {
    // Spreading null or undefined adds nothing, so the request has an `organizationId` only for
    // the page of a team.
    const request = { slug, paused, ...(organizationId && { organizationId }) };
    await invokeMain('vr-builder:publish-v2-visibility', request)
      .then(publishAnswerOf)
      .then(() => addToast({ type: 'success', message: t(paused ? 'pages.pauseDone' : 'pages.resumeDone') }))
      .catch((error) => {
        // Reached if the call is rejected or `publishAnswerOf` throws. The error ends here, so the
        // reload below runs in both cases.
        const message = publishFailureText(messageOf(error));
        addToast({ type: 'error', title: t('pages.changeFailed'), message });
      });
    // The paused state is not changed locally, so the row shows the new state only after this
    // reload.
    await reload();
  };

  // After a switch from the user to a team, the loaded value still has the owner "own". It is then
  // ignored, and the list shows the loading state instead of pages of the wrong owner.
  const listed = pages.status === 'ready' && pages.value.owner === owner ? pages.value : null;
  const items = listed?.items ?? [];
  // While nothing is listed, this compares undefined with null and is false, so loading is not
  // mistaken for a failure.
  const hasFailed = listed?.items === null;
  // The statistics replace the list instead of covering it. They close only after the reload, so
  // that the list returns with the current state of the page, for example after its report was
  // turned on. This return has to stay below all hooks, since React needs the same hooks in each
  // render.
  if (report) return <ReportDialog page={report} onClose={() => void reload().then(() => setReport(null))} />;
  return (
    <Dialog open title={t('pages.title')} onClose={onClose} width={560}>
      {organizations.length > 0 && (
        <Select
          className={styles.place}
          aria-label={t('pages.owner')}
          allowDeselect={false}
          data={[
            { value: OWN_PAGES, label: t('ownPages') },
            ...organizations.map((team) => ({ value: team.organizationId, label: team.name })),
          ]}
          value={owner}
          onChange={(value) => value && setOwner(value)}
        />
      )}
      <div className={styles.body}>
        <ListState
          status={hasFailed ? 'failed' : listed ? 'ready' : 'loading'}
          failure={t('pages.failed')}
          onRetry={() => void reload()}
          isEmpty={items.length === 0}
          empty={<Message title={t('pages.empty')} detail={t('pages.emptyDetail')} />}
        >
          <ul className={styles.pages}>
            {items.map((page) => (
              <li key={page.id}>
                <div className={styles.page}>
                  <p className={styles.name} title={page.title}>
                    {page.title || page.slug}
                  </p>
                  <p className={styles.hint} title={page.url}>
                    {page.url.replace(/^https?:\/\//, '')}
                  </p>
                  <p className={styles.facts}>
                    <PageState page={page} />
                    <span>{t('pages.visits', { count: page.visits })}</span>
                    {page.leads > 0 && <span>{t('pages.leads', { count: page.leads })}</span>}
                  </p>
                </div>
                <div className={styles.controls}>
                  <IconButton icon={ExternalLink} label={t('open')} onClick={() => void openExternalLink(page.url)} />
                  <IconButton icon={Copy} label={t('copyLink')} onClick={() => void copyLink(page.url)} />
                  <MoreButton
                    label={t('pages.more', { name: page.title || page.slug })}
                    isOpen={menu?.page.id === page.id}
                    onOpen={(anchor) => setMenu({ page, anchor })}
                    onClose={() => setMenu(null)}
                  />
                </div>
              </li>
            ))}
          </ul>
        </ListState>
        {items.some((page) => page.status === 'active') && <p className={styles.hint}>{t('pages.extend')}</p>}
      </div>
      <PointMenu
        anchor={menu?.anchor ?? null}
        onClose={() => setMenu(null)}
        groups={() => {
          // Without an open menu there is no page to build entries for.
          if (!menu) return [];
          const { page } = menu;
          // Only the change that is possible now is offered: a paused page can be resumed, and
          // another one can be paused.
          const pause = page.paused
            ? { label: t('pages.resume'), icon: Play, run: () => void setPaused(page, false) }
            : { label: t('pages.pause'), icon: Pause, run: () => void setPaused(page, true) };
          const openReport = { label: t('pages.report'), icon: ChartNoAxesColumn, run: () => setReport(page) };
          // Pages that are no longer active can't be paused or resumed, but their statistics can
          // still be opened.
          return [{ entries: page.status === 'active' ? [pause, openReport] : [openReport] }];
        }}
      />
    </Dialog>
  );
}

/**
 * Shows whether a page has expired or is paused, and until when it stays online.
 */
function PageState({ page: { status, paused, expiresAt } }: { page: VrPublishedPage }) {
  const { t, i18n } = useTranslation('vrPublishing');
  // Expiry comes first: an expired page shows neither the paused badge nor an end date, even if it
  // was paused before.
  if (status === 'expired') return <Badge tone="neutral">{t('pages.expired')}</Badge>;
  return (
    <>
      {paused && <Badge tone="accent">{t('pages.paused')}</Badge>}
      <span>{t('pages.until', { date: deadlineOf(expiresAt, i18n.language) })}</span>
    </>
  );
}
