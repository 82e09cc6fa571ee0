/** Nobody can join through a link yet. Whoever opens one is told so, and what to do instead. */
import { useEffect } from 'react';
import { messageOf } from '../../shared/errors/codedError.ts';
import { invokeMain, useMainEvent } from '../bridge/index.ts';
import { i18n } from '../locales/index.ts';
import { addToast } from '../ui/index.ts';

export function useInviteLinks(): void {
  // The link may have started the program.
  useEffect(() => void answerInviteLink(), []);
  useMainEvent('link-invite:opened', () => void answerInviteLink());
}

async function answerInviteLink(): Promise<void> {
  try {
    const { token } = await invokeMain('link-invite:peek-pending');
    if (!token) return;
    await i18n.loadNamespaces('share');
    const texts = { title: i18n.t('share:link.unavailable'), message: i18n.t('share:link.instead') };
    addToast({ type: 'warning', ...texts, duration: 0, replaceKey: 'invite-link' });
    await invokeMain('link-invite:clear-pending', { token });
  } catch (error) {
    console.warn('[share] an invite link was not answered:', messageOf(error));
  }
}
