/** Creates, lists and revokes invite links. */
import { useCallback, useEffect, useState } from 'react';
import type { LinkInvite, LinkInviteTarget } from '../../../shared/channels/linkInvite.ts';
import { codedError, codeOf, messageOf } from '../../../shared/errors/codedError.ts';
import { invokeMain, useMainEvent } from '../../bridge/index.ts';
import { i18n } from '../../locales/index.ts';
import { commonFailureTextOr } from '../../platform/errors/commonFailures.ts';
import { accountOfCommand } from '../../project/teams/teamCommands.ts';
import { addToast } from '../../ui/index.ts';
import { copyLink } from './copyLink.ts';
import { answerOrNull, useRetry } from './readLinks.ts';

export interface InviteLinks {
  status: 'loading' | 'failed' | 'ready';
  invites: readonly LinkInvite[];
  reload: () => Promise<void>;
}

export function useInviteLinks(target: LinkInviteTarget): InviteLinks {
  const [state, setState] = useState<Omit<InviteLinks, 'reload'>>({ status: 'loading', invites: [] });
  const reload = useCallback(async () => {
    const answer = await answerOrNull(() => invokeMain('link-invite:list', { ...accountOfCommand(), ...target }));
    if (answer) setState({ status: 'ready', invites: answer.invites });
    else setState((held) => (held.status === 'ready' ? held : { ...held, status: 'failed' }));
  }, [target]);
  useEffect(() => void reload(), [reload]);
  // Somebody may have joined through a link.
  useMainEvent('board-share:invites-changed', () => void reload());
  useRetry(state.status === 'failed', reload);
  return { ...state, reload };
}

/** Returns the link. Returns null after a failure, which is already shown to the user. */
export async function createInviteLink(
  target: LinkInviteTarget,
  invitee: { email: string; role?: 'admin' | 'editor' },
): Promise<string | null> {
  try {
    const answer = await invokeMain('link-invite:create', { ...accountOfCommand(), ...target, ...invitee });
    if (!answer.success) throw codedError(answer.error);
    const { email } = answer.invite;
    addToast(
      answer.isMailed === false
        ? { type: 'warning', message: i18n.t('share:link.notMailed', { email }), replaceKey: 'share-invited' }
        : { type: 'success', message: i18n.t('share:link.sent', { email }), replaceKey: 'share-invited' },
    );
    return answer.link;
  } catch (error) {
    showFailure(error);
    return null;
  }
}

export async function revokeInviteLink(inviteId: string): Promise<void> {
  try {
    const answer = await invokeMain('link-invite:revoke', { ...accountOfCommand(), inviteId });
    if (!answer.success) throw codedError(answer.error);
  } catch (error) {
    showFailure(error);
  }
}

export function copyInviteLink(link: string): Promise<void> {
  return copyLink(link, i18n.t('share:link.copied'));
}

const FAILURES = {
  link_invite_email_invalid: 'email',
  link_invite_member_exists: 'member',
  team_member_exists: 'member',
  team_permission_denied: 'notAllowed',
} as const;

function showFailure(error: unknown): void {
  console.warn('[share] an invite link was not changed:', messageOf(error));
  const code = codeOf(error) ?? '';
  const failure = code in FAILURES ? FAILURES[code as keyof typeof FAILURES] : 'other';
  const message = commonFailureTextOr(error, i18n.t(`share:link.failed.${failure}`));
  addToast({ type: 'error', message, replaceKey: 'share-link' });
}
