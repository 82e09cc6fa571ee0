import { useEffect, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { Dialog } from '../../../ui/index.ts';
import styles from './Publishing.module.css';
import { hasInterruptedPublication, Recovery } from './Recovery.tsx';

/** Offers to finish an interrupted publication when the builder opens. Until then, nothing new can be published. */
export function InterruptedPublication() {
  const { t } = useTranslation('vrPublishing');
  const [isShown, setShown] = useState(false);
  useEffect(() => {
    // If the check fails, the publish dialog repeats it.
    void hasInterruptedPublication().then(setShown, () => undefined);
  }, []);
  const close = () => setShown(false);
  if (!isShown) return null;
  return (
    <Dialog open title={t('title')} onClose={close}>
      <div className={styles.body}>
        <Recovery onDone={close} onLater={close} />
      </div>
    </Dialog>
  );
}
