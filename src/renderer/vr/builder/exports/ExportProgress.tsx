/*
 * Shows the job in the `exporting` store as a card with a progress bar, and nothing while no job
 * runs.
 */
import { useTranslation } from 'react-i18next';
import { useStore } from 'zustand';
import { Progress } from '../../../ui/Progress.tsx';
import styles from './ExportProgress.module.css';
import { cancelExport, exporting } from './exporting.ts';

/** Shown above the list of tours and above an open tour. */
export function ExportProgress() {
  const { t } = useTranslation('vrExports');
  const running = useStore(exporting, (state) => state.running);
  if (!running) return null;
  // After a cancel, the handler is withheld, so the request isn't sent twice. The card stays until
  // the job has ended.
  const { kind, name, percent, isCanceling } = running;
  return (
    <section className={styles.card}>
      <Progress
        label={t(`running.${kind}`, { name })}
        percent={percent}
        onCancel={isCanceling ? undefined : cancelExport}
      />
    </section>
  );
}
