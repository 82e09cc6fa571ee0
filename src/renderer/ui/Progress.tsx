import { X } from 'lucide-react';
import { useTranslation } from 'react-i18next';
import { IconButton } from './Button.tsx';
import styles from './Progress.module.css';

export interface ProgressProps {
  /** What the program is doing. */
  label: string;
  /** From 0 to 100, or null if it is unknown. */
  percent: number | null;
  /** Replaces the percentage with something more exact, such as "3 of 12". */
  detail?: string;
  /** Leave it out if the work cannot be canceled. */
  onCancel?: () => void;
}

export function Progress({ label, percent, detail, onCancel }: ProgressProps) {
  const { t } = useTranslation();
  const known = percent === null ? null : Math.round(Math.min(100, Math.max(0, percent)));
  return (
    <div className={styles.progress}>
      <div className={styles.line}>
        <span className={styles.label}>{label}</span>
        <span className={styles.number}>{detail ?? (known === null ? '' : `${known}%`)}</span>
        {onCancel && <IconButton icon={X} size="sm" label={t('actions.cancel')} onClick={onCancel} />}
      </div>
      <div
        className={styles.track}
        role="progressbar"
        aria-label={label}
        aria-valuemin={0}
        aria-valuemax={100}
        aria-valuenow={known ?? undefined}
        aria-valuetext={detail}
      >
        <div className={styles.bar} data-unknown={known === null || undefined} style={{ width: `${known ?? 30}%` }} />
      </div>
    </div>
  );
}
