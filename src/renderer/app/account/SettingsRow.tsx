import type { ReactNode } from 'react';
import styles from './account.module.css';

export interface SettingsRowProps {
  label: string;
  /** The current value, or the field that changes it. */
  children?: ReactNode;
  hint?: string;
  /** The button at the end of the row. */
  action?: ReactNode;
}

/** A label and its control side by side. */
export function SettingsRow({ label, children, hint, action }: SettingsRowProps) {
  return (
    <div className={styles.row}>
      <span className={styles.label}>{label}</span>
      <div className={styles.control}>
        <div className={styles.value}>
          {children}
          {hint && <p className={styles.hint}>{hint}</p>}
        </div>
        {action}
      </div>
    </div>
  );
}
