/*
 * Shows pending invitations behind a bell and sends the user's answers to them. The bell and the
 * list read the same inbox store. An entry tracks its own running answer and reports a call that
 * failed, while the list decides what follows an acceptance. The order matters there: the popover
 * closes, the projects are synced, and only then is the shared item opened, because a team's
 * folder is looked up among the loaded projects.
 */
import { Bell } from 'lucide-react';
import { Suspense, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { useStore } from 'zustand';
import { SHARED_PROJECT_ID } from '../../shared/board/access/boardAccessMode.ts';
import { messageOf } from '../../shared/errors/codedError.ts';
import { openPage } from '../platform/pages/navigation.ts';
import type { Invitation } from '../project/access/invitations.ts';
import { folderNameOf } from '../project/folderNames.ts';
import { invitations, projects, syncSupabaseProjects } from '../project/index.ts';
import {
  Avatar,
  addToast,
  Button,
  CountBadge,
  IconButton,
  ListState,
  Message,
  Popover,
  SkeletonRows,
} from '../ui/index.ts';
import { deadlineOf } from '../ui/timeAgo.ts';
import styles from './Invitations.module.css';
import { teamRefusalText } from './teams/teamChanges.ts';
import { openTeamDialog } from './teams/teamDialogState.ts';

/** A bell button with the number of pending invitations, which opens their list. */
export function Invitations() {
  const { t } = useTranslation();
  const [isOpen, setOpen] = useState(false);
  // Selects only the number, so the bell doesn't render again when the inbox changes but its
  // length stays the same.
  const count = useStore(invitations.inbox, (inbox) => inbox.invitations.length);
  return (
    <Popover opened={isOpen} onChange={setOpen} position="bottom-end" width={360} trapFocus returnFocus>
      <Popover.Target>
        <span className={styles.bell}>
          <IconButton
            icon={Bell}
            label={count ? t('topBar.invitationCount', { count }) : t('topBar.invitations')}
            aria-expanded={isOpen}
            onClick={() => setOpen(!isOpen)}
          />
          {count > 0 && <CountBadge>{count > 9 ? '9+' : count}</CountBadge>}
        </span>
      </Popover.Target>
      <Popover.Dropdown aria-modal className={styles.inbox} aria-label={t('topBar.invitations')}>
        <Suspense fallback={<SkeletonRows count={2} />}>
          <Inbox onAccepted={() => setOpen(false)} />
        </Suspense>
      </Popover.Dropdown>
    </Popover>
  );
}

/**
 * Suspends or renders inside the popover. `onAccepted` closes that popover, so `accept` must not
 * depend on this component still being shown after that call.
 */
function Inbox({ onAccepted }: { onAccepted: () => void }) {
  const { t } = useTranslation('share');
  const { status, invitations: waiting } = useStore(invitations.inbox);

  // Errors are not caught here: they reach `answer` in `Entry`, which shows them. This includes a
  // sync that fails after the invitation was accepted.
  async function accept(invitation: Invitation): Promise<void> {
    const { hash } = location;
    // Both values must be read before the first await, since they are compared with the state
    // after the answer and the sync.
    const before = sharedProjectCount();
    const answer = await invitations.respond(invitation, true);
    if (answer !== 'accepted') {
      // The call succeeded, but the invitation could not be accepted. Any answer other than
      // "expired" gets the text for "gone", and nothing is synced or opened.
      addToast({ type: 'warning', message: t(`inbox.answers.${answer === 'expired' ? 'expired' : 'gone'}`) });
      return;
    }
    onAccepted();
    await syncSupabaseProjects();
    // A folder contains only the projects with sharing turned on, and the user may already have access to these.
    if (invitation.kind === 'folder' && sharedProjectCount() === before) addToast({ message: t('inbox.emptyFolder') });
    // The user may have gone to another page in the meantime.
    if (location.hash === hash) openSharedItem(invitation);
  }

  return (
    <>
      <h2 className={styles.heading}>{t('inbox.title')}</h2>
      <ListState
        status={status}
        failure={t('inbox.failed')}
        onRetry={() => void invitations.read()}
        skeleton={<SkeletonRows count={2} />}
        isEmpty={waiting.length === 0}
        empty={<Message title={t('inbox.empty')} detail={t('inbox.emptyDetail')} />}
      >
        <ul className={styles.list}>
          {waiting.map((invitation) => (
            <Entry key={invitation.id} invitation={invitation} accept={() => accept(invitation)} />
          ))}
        </ul>
      </ListState>
    </>
  );
}

/**
 * Counts 0 if the folder for shared projects is not in the store, so the comparison in `accept`
 * also works for somebody who had no shared projects before.
 */
function sharedProjectCount(): number {
  return projects.store.getState().projects.find(({ id }) => id === SHARED_PROJECT_ID)?.boards.length ?? 0;
}

/**
 * Chooses the target in a fixed order: a board if there is an id, then the team settings for an
 * ownership transfer, then a folder on the home page.
 */
export function openSharedItem({
  kind,
  boardId,
  organizationId,
}: Pick<Invitation, 'kind'> & Partial<Pick<Invitation, 'boardId' | 'organizationId'>>): void {
  if (boardId) {
    openPage('project', { id: boardId });
    return;
  }
  if (kind === 'ownership') {
    openTeamDialog({ kind: 'settings', organizationId: organizationId ?? '' });
    return;
  }
  // The check for an empty `organizationId` is needed: without it, undefined would equal the
  // missing id of a personal folder, and that folder would open. If no folder of the team is
  // loaded, the page falls back to the folder for shared projects.
  const teamFolder = projects.store
    .getState()
    .projects.find((folder) => organizationId && folder.organizationId === organizationId);
  openPage('home', { in: teamFolder?.id ?? SHARED_PROJECT_ID });
}

function Entry({ invitation, accept }: { invitation: Invitation; accept: () => Promise<void> }) {
  const { t, i18n } = useTranslation(['share', 'common', 'tools', 'team']);
  // Holds which answer is on its way, so that only the button that was pressed shows as busy.
  const [busy, setBusy] = useState<'accept' | 'decline' | null>(null);
  const { owner, kind, name, expiresAt } = invitation;
  // Computed on render, without a timer, so an entry that stays open changes to expired only when
  // it renders again. An invitation without a date doesn't expire, and one whose deadline is
  // exactly now already has.
  const isExpired = expiresAt !== null && Date.parse(expiresAt) <= Date.now();

  // Accepting goes through the list's `accept`, which also syncs and opens the item. Declining
  // only sends the answer.
  async function answer(choice: 'accept' | 'decline'): Promise<void> {
    setBusy(choice);
    try {
      await (choice === 'accept' ? accept() : invitations.respond(invitation, false));
    } catch (error) {
      console.warn('[invitations] an answer did not arrive:', messageOf(error));
      const message = teamRefusalText(error);
      addToast({ type: 'error', title: t(`inbox.${choice}Failed`), message, replaceKey: 'invitation-answer' });
    }
    // Also reached after a failure, because the catch block doesn't throw again. The buttons are
    // then ready for another attempt.
    setBusy(null);
  }

  // An expired invitation loses the button for accepting. The remaining button then says "dismiss"
  // but still sends a refusal.
  return (
    <li className={styles.invitation}>
      <Avatar name={owner.name} picture={owner.picture} size={32} />
      <div className={styles.text}>
        <p className={styles.from}>{t(`inbox.${kind}`, { owner: owner.name })}</p>
        <p className={styles.name}>{kind === 'folder' ? folderNameOf({ id: '', name, boards: [] }) : name}</p>
        <p className={styles.until} data-expired={isExpired || undefined}>
          {isExpired
            ? t('inbox.expired')
            : expiresAt && t('inbox.until', { date: deadlineOf(expiresAt, i18n.language) })}
        </p>
        <div className={styles.answers}>
          {!isExpired && (
            <Button size="sm" variant="primary" busy={busy === 'accept'} onClick={() => void answer('accept')}>
              {t(kind === 'ownership' ? 'team:transfer.accept' : 'inbox.accept')}
            </Button>
          )}
          <Button size="sm" busy={busy === 'decline'} onClick={() => void answer('decline')}>
            {t(isExpired ? 'inbox.dismiss' : 'inbox.decline')}
          </Button>
        </div>
      </div>
    </li>
  );
}
