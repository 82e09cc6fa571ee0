import { useContext, useEffect, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { HelpGuideContext } from '../../home/help/helpGuideContext.ts';
import { accountOf, useSession } from '../../platform/session/session.ts';
import { Button, Dialog } from '../../ui/index.ts';
import styles from './account.module.css';

const OPEN_EVENT = 'tarvexbrd:ai-connect-notice';

/** Opens the explanation of how to connect AI programs to the account. */
export function openAiConnectNotice(): void {
  dispatchEvent(new Event(OPEN_EVENT));
}

export function AiConnectNotice() {
  const { t } = useTranslation('account');
  const user = accountOf(useSession());
  const userId = user?.id;
  /** The account for which the notice was opened, so that it is not shown to the next one. */
  const [openFor, setOpenFor] = useState<string | null>(null);
  const isOpen = userId !== undefined && openFor === userId;
  const markAiConnectSeen = useContext(HelpGuideContext)?.markAiConnectSeen;

  useEffect(() => {
    if (!userId) return;
    const open = () => setOpenFor(userId);
    addEventListener(OPEN_EVENT, open);
    return () => removeEventListener(OPEN_EVENT, open);
  }, [userId]);
  // biome-ignore lint/correctness/useExhaustiveDependencies: runs once each time that the notice opens
  useEffect(() => {
    if (isOpen) markAiConnectSeen?.();
  }, [isOpen]);

  const close = () => setOpenFor(null);
  return (
    <Dialog
      open={isOpen}
      onClose={close}
      title={t('connections.notice.title')}
      actions={
        <Button variant="primary" onClick={close}>
          {t('connections.notice.done')}
        </Button>
      }
    >
      <ol className={styles.steps}>
        <li>{t('connections.notice.steps.signIn', { email: user?.email ?? '' })}</li>
        <li>{t('connections.notice.steps.ask')}</li>
      </ol>
      <p>{t('connections.notice.rights')}</p>
    </Dialog>
  );
}
