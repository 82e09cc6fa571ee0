import { Check } from 'lucide-react';
import type { ReactNode } from 'react';
import styles from './marks.module.css';

export interface AvatarProps {
  /** Also the accessible name. */
  name: string;
  picture?: string | null;
  size?: 20 | 24 | 28 | 32 | 48;
}

export function Avatar({ name, picture, size = 28 }: AvatarProps) {
  return (
    <span
      className={styles.avatar}
      role="img"
      aria-label={name}
      style={{ width: size, height: size, fontSize: size * 0.44 }}
    >
      {picture ? <img src={picture} alt="" draggable={false} /> : initialOf(name)}
    </span>
  );
}

/** Uses the first code point, because a name can begin with an emoji, which has more than one code unit. */
function initialOf(name: string): string {
  return [...name.trim()][0]?.toUpperCase() ?? '·';
}

export interface BadgeProps {
  tone?: 'neutral' | 'accent' | 'success' | 'warning' | 'danger';
  children: ReactNode;
}

export function Badge({ tone = 'neutral', children }: BadgeProps) {
  return (
    <span className={styles.badge} data-tone={tone}>
      {children}
    </span>
  );
}

/** A number at the corner of a button. Name it in the label of the button, because screen readers skip it. */
export function CountBadge({ isFailure = false, children }: { isFailure?: boolean; children: ReactNode }) {
  return (
    <span className={styles.count} data-failure={isFailure || undefined} aria-hidden>
      {children}
    </span>
  );
}

export interface ColorSwatchProps {
  color: string;
  /** The name of the color, or its value. */
  label: string;
  selected?: boolean;
  onClick?: () => void;
}

/** Put the swatches into an element with the role "radiogroup". */
export function ColorSwatch({ color, label, selected = false, onClick }: ColorSwatchProps) {
  return (
    // biome-ignore lint/a11y/useSemanticElements: a focused form field would take the keys from the board
    <button
      type="button"
      role="radio"
      className={styles.swatch}
      style={{ '--swatch': color } as React.CSSProperties}
      aria-label={label}
      aria-checked={selected}
      title={label}
      onClick={onClick}
    >
      {selected && <Check size={14} strokeWidth={2.4} aria-hidden />}
    </button>
  );
}
