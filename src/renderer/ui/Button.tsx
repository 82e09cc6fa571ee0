import { Tooltip } from '@mantine/core';
import type { LucideIcon } from 'lucide-react';
import type { ComponentProps, MouseEvent, ReactNode } from 'react';
import styles from './Button.module.css';
import { Shortcut } from './Shortcut.tsx';

type ControlSize = 'sm' | 'md';

export interface ButtonProps extends ComponentProps<'button'> {
  /** One primary button a view; `quiet` has no box until it is touched. */
  variant?: 'primary' | 'secondary' | 'quiet' | 'danger';
  size?: ControlSize;
  icon?: LucideIcon;
  /** Shows that its work runs and takes no second press. */
  busy?: boolean;
  fullWidth?: boolean;
}

export function Button({
  variant = 'secondary',
  size = 'md',
  icon: Icon,
  busy = false,
  fullWidth = false,
  onClick,
  className,
  children,
  ...rest
}: ButtonProps) {
  return (
    <button
      type="button"
      {...rest}
      className={classes(styles.press, styles.button, className)}
      data-variant={variant}
      data-size={size}
      data-full-width={fullWidth || undefined}
      // Not `disabled`, which would take the focus from whoever has just pressed it.
      aria-disabled={busy || undefined}
      aria-busy={busy || undefined}
      onClick={busy ? refusePress : onClick}
    >
      {Icon && <Icon size={16} strokeWidth={1.6} aria-hidden />}
      <span className={styles.label}>{children}</span>
    </button>
  );
}

/** Also keeps the button's form from being sent. */
function refusePress(event: MouseEvent): void {
  event.preventDefault();
}

/** Stands in a sentence. With an address it leads out of the program. */
export function TextButton({ href, onClick, children }: { href?: string; onClick?: () => void; children: string }) {
  if (href) {
    return (
      <a className={styles.text} href={href} target="_blank" rel="noreferrer">
        {children}
      </a>
    );
  }
  return (
    <button type="button" className={styles.text} onClick={onClick}>
      {children}
    </button>
  );
}

export interface IconButtonProps extends Omit<ComponentProps<'button'>, 'children' | 'aria-label'> {
  icon: LucideIcon;
  /** The accessible name, also shown as a tip. */
  label: string;
  /** As in `Shortcut`, for example "Mod+K". */
  shortcut?: string;
  size?: ControlSize;
  /** For a button that switches something on and off. */
  pressed?: boolean;
  tipSide?: 'top' | 'right' | 'bottom' | 'left';
}

export function IconButton({
  icon: Icon,
  label,
  shortcut,
  size = 'md',
  pressed,
  tipSide = 'bottom',
  className,
  ...rest
}: IconButtonProps) {
  return (
    <Tip label={label} shortcut={shortcut} side={tipSide} quiet={rest['aria-expanded'] === true}>
      <button
        type="button"
        {...rest}
        className={classes(styles.press, styles.iconButton, className)}
        data-size={size}
        aria-label={label}
        aria-pressed={pressed}
      >
        <Icon size={size === 'sm' ? 16 : 18} strokeWidth={1.6} aria-hidden />
      </button>
    </Tip>
  );
}

export interface TipProps {
  label: ReactNode;
  shortcut?: string | undefined;
  side?: 'top' | 'right' | 'bottom' | 'left';
  /** While the thing shows something of its own in the same place. */
  quiet?: boolean;
  children: ReactNode;
}

/** A short explanation beside the thing under the pointer or focus. Never the only place for something. */
export function Tip({ label, shortcut, side = 'bottom', quiet = false, children }: TipProps) {
  const text = shortcut ? (
    <span className={styles.tip}>
      {label} <Shortcut keys={shortcut} plain />
    </span>
  ) : (
    label
  );
  return (
    <Tooltip label={text} position={side} disabled={quiet} events={{ hover: true, focus: true, touch: false }}>
      {children}
    </Tooltip>
  );
}

function classes(...names: (string | undefined)[]): string {
  return names.filter(Boolean).join(' ');
}
