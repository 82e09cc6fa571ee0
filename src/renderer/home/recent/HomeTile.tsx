import type { ReactNode } from 'react';
import { Badge } from '../../ui/index.ts';
import styles from './HomePanel.module.css';

export interface HomeTileProps {
  caption: string;
  /** Distinguishes tiles with the same caption. */
  label?: string | undefined;
  onClick: () => void;
  disabled?: boolean;
  /** Null if no status is shown. */
  status: string | null;
  statusLabel?: string;
  picture: ReactNode;
}

export function HomeTile({ caption, label, onClick, disabled = false, status, statusLabel, picture }: HomeTileProps) {
  const name = label && label !== caption ? `${label} · ${caption}` : caption;
  return (
    <li className={styles.tile}>
      <button type="button" aria-label={name} title={name} disabled={disabled} onClick={onClick}>
        {picture}
        {status !== null && (
          <span className={styles.status}>
            <Badge tone={status === 'failed' ? 'danger' : 'neutral'}>{statusLabel}</Badge>
          </span>
        )}
      </button>
      <p>{caption}</p>
      <small>{label}</small>
    </li>
  );
}
