import { useCallback, useEffect, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { useStore } from 'zustand';
import type { ProjectRecord } from '../../../shared/board/records.ts';
import type { SessionUser } from '../../../shared/channels/auth.ts';
import type { InspectedLinkInvite, LinkInviteTarget } from '../../../shared/channels/linkInvite.ts';
import { codedError, codeOf, messageOf } from '../../../shared/errors/codedError.ts';
import { invokeMain } from '../../bridge/index.ts';
import { commonFailureTextOr } from '../../platform/errors/commonFailures.ts';
import { useIsMounted } from '../../platform/useIsMounted.ts';
import type { Invitation } from '../../project/access/invitations.ts';
import { invitations, projects, syncSupabaseProjects, teams } from '../../project/index.ts';
import { findBoard } from '../../project/state/projectsState.ts';
import { accountOfCommand } from '../../project/teams/teamCommands.ts';
import { addToast, Button, Dialog, SkeletonRows } from '../../ui/index.ts';
import { deadlineOf } from '../../ui/timeAgo.ts';
import { openSharedItem } from '../Invitations.tsx';
import { closeOpenedLink, useOpenedLink } from './openedLink.ts';

interface InviteLinkDialogProps {
  user: SessionUser;
  signOut: () => Promise<unknown>;
}

/** Shows the invitation of the invite link that opened the program. */
export function InviteLinkDialog({ user, signOut }: InviteLinkDialogProps) {
  const token = useOpenedLink();
  return token && <OpenedInvite key={token} token={token} user={user} signOut={signOut} />;
}

/** With these codes, the state of the invitation is unknown. Reading it again would fail, too. */
const UNANSWERED: readonly string[] = ['link_invite_request_failed', 'network_unavailable'];

type Reading = { invite: InspectedLinkInvite } | { error: string } | null;

function OpenedInvite({ token, user, signOut }: InviteLinkDialogProps & { token: string }) {
  const { t } = useTranslation(['share', 'common']);
  const [reading, setReading] = useState<Reading>(null);
  const [isBusy, setBusy] = useState(false);
  const [refusal, setRefusal] = useState<string | null>(null);
  const isShown = useIsMounted();
  // The link may have started the program, which then still loads the projects.
  const { projects: folders, isComplete, isOffline } = useStore(projects.store);
  const inbox = useStore(invitations.inbox);
  const close = () => void closeOpenedLink(token);

  const inspect = useCallback(async () => {
    setReading(null);
    const answer = await invokeMain('link-invite:inspect', { ...accountOfCommand(), token });
    setReading(answer.success ? { invite: answer.invite } : { error: answer.error });
  }, [token]);
  useEffect(() => void inspect(), [inspect]);

  const opened = reading && 'invite' in reading ? reading.invite : null;
  const isUsed = opened !== null && opened.status !== 'pending' && opened.isForThisAccount;
  const isJoined = isUsed && opened.status === 'accepted' && hasAccess(folders, opened.target);
  // People who have left and are invited again may still open the link of the earlier invitation.
  const next = isUsed && !isJoined ? inbox.invitations.find((received) => isFor(received, opened.target)) : undefined;
  const invite = opened && next ? withNext(opened, next) : opened;

  async function accept(): Promise<void> {
    setBusy(true);
    const { hash } = location;
    const answer =
      opened && next
        ? await acceptReceived(next, opened.target)
        : await invokeMain('link-invite:accept', { ...accountOfCommand(), token });
    if (answer.success) {
      const { target } = answer;
      await Promise.allSettled([teams.read(), syncSupabaseProjects()]);
      await closeOpenedLink(token);
      // The user may have closed the dialog and gone to another page in the meantime.
      if (location.hash === hash) openTarget(target);
      return;
    }
    setBusy(false);
    setRefusal(answer.error);
    if (!isShown.current) {
      addToast({ type: 'error', title: t('inbox.acceptFailed'), message: textOf(answer.error) });
      return;
    }
    if (!UNANSWERED.includes(answer.error)) void inspect();
  }

  const textOf = (code: string) =>
    commonFailureTextOr(codedError(code), t(refusalTextOf(code), { owner: invite?.invitedBy }));
  const isOpen = invite?.status === 'pending' && invite.isForThisAccount;
  // While an invitation is being accepted, it is no longer listed, and the projects of the team are not listed yet.
  const isListing = !isComplete || inbox.status === 'loading' || isBusy;
  const isUndecided = isUsed && !isJoined && !next && !isOffline && isListing;
  const hasLeft = isUsed && opened.status === 'accepted' && !isJoined && !isOffline;
  const canRetry = reading && 'error' in reading && reading.error !== 'link_invite_not_found';
  return (
    <Dialog
      open
      onClose={close}
      title={invite?.name ? t('link.invited', { name: invite.name }) : t('link.invitation')}
      actions={
        <>
          {isOpen && <Button onClick={close}>{t('link.later')}</Button>}
          {isOpen && (
            <Button variant="primary" busy={isBusy} onClick={() => void accept()}>
              {t('inbox.accept')}
            </Button>
          )}
          {isJoined && (
            <Button variant="primary" onClick={() => void closeOpenedLink(token).then(() => openTarget(opened.target))}>
              {t('common:boardList.open')}
            </Button>
          )}
          {canRetry && (
            <Button variant="primary" onClick={() => void inspect()}>
              {t('common:actions.retry')}
            </Button>
          )}
          {invite?.status === 'pending' && !invite.isForThisAccount && (
            <Button variant="primary" onClick={() => void signOut()}>
              {t('link.changeAccount')}
            </Button>
          )}
        </>
      }
    >
      {/* Keep the initial focus off the close button, because its tooltip would cover the text. */}
      <span tabIndex={-1} data-autofocus />
      {reading && !isUndecided ? (
        <Explanation reading={invite ? { invite } : reading} user={user} hasLeft={hasLeft} />
      ) : (
        <SkeletonRows count={1} />
      )}
      {/* Otherwise, the text above already contains the reason. */}
      {refusal && isOpen && <p role="alert">{textOf(refusal)}</p>}
    </Dialog>
  );
}

function openTarget(target: LinkInviteTarget): void {
  if (target.targetKind === 'board') openSharedItem({ kind: 'project', boardId: target.boardId });
  else openSharedItem({ kind: 'team', organizationId: target.organizationId });
}

/** Returns false if the user has left or was removed since accepting the invitation. */
function hasAccess(folders: readonly ProjectRecord[], target: LinkInviteTarget): boolean {
  return target.targetKind === 'board'
    ? findBoard(folders, target.boardId) !== null
    : folders.some(({ organizationId }) => organizationId === target.organizationId);
}

function isFor({ kind, boardId, organizationId, expiresAt }: Invitation, target: LinkInviteTarget): boolean {
  if (expiresAt !== null && Date.parse(expiresAt) <= Date.now()) return false;
  return target.targetKind === 'board'
    ? boardId === target.boardId
    : kind === 'team' && organizationId === target.organizationId;
}

function withNext(invite: InspectedLinkInvite, { name, owner, expiresAt }: Invitation): InspectedLinkInvite {
  return { ...invite, status: 'pending', name, invitedBy: owner.name, expiresAt: expiresAt ?? invite.expiresAt };
}

async function acceptReceived(invitation: Invitation, target: LinkInviteTarget) {
  try {
    const answer = await invitations.respond(invitation, true);
    return answer === 'accepted' ? ({ success: true, target } as const) : ({ success: false, error: answer } as const);
  } catch (error) {
    return { success: false, error: codeOf(error) ?? messageOf(error) } as const;
  }
}

function refusalTextOf(code: string) {
  if (code === 'team_invite_board_close_required') return 'link.closeBoards';
  return code === 'link_invite_sharing_disabled' ? 'link.sharingDisabled' : 'link.acceptFailed';
}

interface ExplanationProps {
  reading: NonNullable<Reading>;
  user: SessionUser;
  hasLeft: boolean;
}

function Explanation({ reading, user, hasLeft }: ExplanationProps) {
  const { t, i18n } = useTranslation('share');
  if ('error' in reading) {
    return <p role="alert">{t(reading.error === 'link_invite_not_found' ? 'link.unknown' : 'link.readFailed')}</p>;
  }
  const { invite } = reading;
  const { status, invitedBy, target, expiresAt, email, isForThisAccount } = invite;
  if (status !== 'pending') return <p>{t(`link.ended.${hasLeft ? 'left' : status}`, { owner: invitedBy })}</p>;
  if (!isForThisAccount) return <p>{t('link.otherAccount', { email, current: user.email ?? '' })}</p>;
  const date = deadlineOf(expiresAt, i18n.language);
  return <p>{t(target.targetKind === 'team' ? 'link.toTeam' : 'link.toProject', { owner: invitedBy, date })}</p>;
}
