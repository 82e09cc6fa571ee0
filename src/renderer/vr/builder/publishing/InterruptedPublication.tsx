import { useEffect, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { invokeMain } from '../../../bridge/index.ts';
import { Dialog } from '../../../ui/index.ts';
import styles from './Publishing.module.css';
import { publication, startPublication } from './publication.ts';
import { publishAnswerOf } from './publishCalls.ts';
import { Recovery } from './Recovery.tsx';

/**
 * Offers to finish an interrupted publication when the builder opens. Until then, nothing new can be published. If one is
 * still running that was started before the builder was closed, its progress is shown again.
 */
export function InterruptedPublication() {
  const { t } = useTranslation('vrPublishing');
  const [shown, setShown] = useState<{ isRecovering?: boolean } | null>(null);
  useEffect(() => {
    const check = async () => {
      const { pending, isRecovering, running } = publishAnswerOf(await invokeMain('vr-builder:publish-v2-pending'));
      if (pending) setShown({ isRecovering });
      // After the user has signed in again, this window may still show it.
      const isFollowed = publication.getState().status === 'running';
      if (running && !isFollowed) await startPublication({ ...running, follow: true });
    };
    check().catch(() => undefined); // The publish dialog repeats the check.
  }, []);
  const close = () => setShown(null);
  if (!shown) return null;
  return (
    <Dialog open title={t('title')} onClose={close}>
      <div className={styles.body}>
        <Recovery isRunning={shown.isRecovering} onDone={close} onLater={close} />
      </div>
    </Dialog>
  );
}
