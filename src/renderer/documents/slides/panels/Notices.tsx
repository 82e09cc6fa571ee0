/*
 * Turns the state of the slides into a column of messages, with buttons that call the session to
 * claim, save, link, reload or settle a conflict. Access, server and save state come from the
 * slides store and update at once, while the numbers of missing and waiting images are polled once
 * a second into local state. The conditions are mostly independent, so several messages can be
 * visible together. Nothing is repaired here: a message disappears when the state behind it
 * changes, except for the image issue, which the user can also close.
 */
import type { ReactNode } from 'react';
import { useEffect, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { confirmDiscard } from '../../../platform/drafts/confirmDiscard.ts';
import { accountOf, useSession } from '../../../platform/session/session.ts';
import { addToast, Button } from '../../../ui/index.ts';
import { describeSlideError } from '../errorTexts.ts';
import { useSlides, useWorkspace } from '../workspaceContext.ts';
import { isInTrash, PROJECT_IN_TRASH } from './StatusPill.tsx';
import styles from './Workspace.module.css';

/** These images are not sent again soon, so waiting doesn't help. */
const MEDIA_ISSUES: Readonly<Record<string, 'mediaRefused' | 'mediaLost'>> = {
  markup_media_team_unshared: 'mediaRefused',
  markup_media_file_missing: 'mediaLost',
};

/** Shows why the slides can't be edited, saved or sent, with a button that helps. */
export function Notices() {
  const { t } = useTranslation(['markup', 'common']);
  const { session, media, waitingImages } = useWorkspace();
  const { access, server, saveState, error, isMasterOpen } = useSlides((state) => state);
  // Holds the issue that was closed, not just a yes or no. If the server later reports a different
  // one, it no longer matches and is shown.
  const [closed, setClosed] = useState<string | null>(null);
  const [missing, setMissing] = useState(0);
  // Starts as true and the count as 0, so no message about images appears before the first tick,
  // and the "missing" text with its retry button doesn't flash up early.
  const [isDownloading, setDownloading] = useState(true);
  const [adding, setAdding] = useState(0);
  // Images are loaded while the page is being shown, so check repeatedly for missing ones.
  useEffect(() => {
    // The three values are read in the same tick, so that the count and the downloading state fit
    // together when the message is chosen. React skips the new render if none of them has changed.
    const timer = setInterval(() => {
      setMissing(media.missing.size);
      setDownloading(media.isDownloading());
      setAdding(waitingImages());
    }, 1_000);
    // Without this, the timer would go on after the component is gone, and a second one would run
    // beside it when the media object changes.
    return () => clearInterval(timer);
  }, [media, waitingImages]);

  const ownEmail = accountOf(useSession())?.email;
  const holder = server?.holder?.displayName ?? server?.holder?.email;
  // The check for undefined is needed: without a signed-in account and without a holder, both
  // sides would be undefined and count as equal.
  const isOwn = ownEmail !== undefined && server?.holder?.email === ownEmail;
  // The name falls back from the display name to the email address. If neither gives a text, the
  // message speaks of somebody instead.
  const lockedBy = holder ? t('notice.lockedBy', { name: holder }) : t('notice.lockedBySomebody');
  // Handles its own failure with a toast, so the buttons can call it without waiting for the
  // result. It serves four cases: linking, restoring a deleted document, syncing again and
  // retrying refused images.
  const link = () =>
    session.linkToServer().catch((failure: unknown) => {
      addToast({ type: 'error', message: describeSlideError(failure) });
    });
  // Taking the server's version gives up the local changes, so the user is asked first. If they
  // decline, the conflict and its message stay. Keeping the own version needs no question.
  const takeTheirs = async () => {
    if (await confirmDiscard()) await session.settleConflict('theirs');
  };
  // Changes just the wording of the message and its button from linking to restoring; the call
  // behind both is the same.
  const isDeleted = server?.error === 'markup_document_not_found';
  return (
    <div className={styles.notices}>
      {isMasterOpen && (
        <Notice text={t('pages.masterOpen')}>
          <Button size="sm" onClick={() => void session.openMaster(false)}>
            {t('pages.masterDone')}
          </Button>
        </Notice>
      )}
      {access === 'elsewhere' && (
        <Notice text={t('notice.elsewhere')}>
          <Button size="sm" onClick={() => void session.claimAgain()}>
            {t('notice.tryAgain')}
          </Button>
        </Notice>
      )}
      {access === 'locked' && (
        <Notice text={isOwn ? t('notice.lockedByYou') : lockedBy}>
          <Button size="sm" onClick={() => void session.claimAgain()}>
            {t('notice.tryAgain')}
          </Button>
        </Notice>
      )}
      {saveState === 'conflict' && (
        <Notice text={t('notice.conflict')} isUrgent>
          <Button size="sm" onClick={() => void takeTheirs()}>
            {t('notice.keepTheirs')}
          </Button>
          <Button size="sm" variant="primary" onClick={() => void session.settleConflict('mine')}>
            {t('notice.keepMine')}
          </Button>
        </Notice>
      )}
      {saveState === 'failed' && (
        <Notice text={`${t('notice.saveFailed')} ${describeSlideError(error ?? '')}`} isUrgent>
          <Button size="sm" onClick={() => void session.flush({ isLeaving: false })}>
            {t('common:actions.retry')}
          </Button>
        </Notice>
      )}
      {server?.state === 'local' && server.error && (
        <Notice text={t(isDeleted ? 'notice.deleted' : 'notice.local')}>
          <Button size="sm" onClick={() => void link()}>
            {t(isDeleted ? 'notice.restore' : 'notice.linkToServer')}
          </Button>
        </Notice>
      )}
      {access === 'editing' && (isInTrash(server) || server?.state === 'error') && (
        <Notice text={isInTrash(server) ? describeSlideError(PROJECT_IN_TRASH) : t('notice.unsynced')}>
          <Button size="sm" onClick={() => void link()}>
            {t('common:actions.retry')}
          </Button>
        </Notice>
      )}
      {server?.mediaIssue && closed !== server.mediaIssue && (
        <Notice text={t(`notice.${MEDIA_ISSUES[server.mediaIssue] ?? 'mediaIssue'}`)}>
          {access === 'editing' && MEDIA_ISSUES[server.mediaIssue] === 'mediaRefused' && (
            <Button size="sm" onClick={() => void link()}>
              {t('common:actions.retry')}
            </Button>
          )}
          <Button size="sm" onClick={() => setClosed(server.mediaIssue ?? null)}>
            {t('notice.close')}
          </Button>
        </Notice>
      )}
      {adding > 0 && <Notice text={t('notice.mediaAdding', { count: adding })} />}
      {missing > 0 && isDownloading && <Notice text={t('notice.mediaDownloading', { count: missing })} />}
      {missing > 0 && !isDownloading && (
        <Notice text={t('notice.mediaMissing', { count: missing })}>
          <Button size="sm" onClick={() => void session.reload()}>
            {t('common:actions.retry')}
          </Button>
        </Notice>
      )}
    </div>
  );
}

/**
 * Urgent messages use the alert role, which screen readers announce immediately, and the others
 * wait as a status. The attribute becomes undefined instead of false because React would write
 * data-urgent="false", which a selector for [data-urgent] also matches.
 */
function Notice({ text, isUrgent = false, children }: { text: string; isUrgent?: boolean; children?: ReactNode }) {
  return (
    <div className={styles.notice} role={isUrgent ? 'alert' : 'status'} data-urgent={isUrgent || undefined}>
      <span>{text}</span>
      {children}
    </div>
  );
}
