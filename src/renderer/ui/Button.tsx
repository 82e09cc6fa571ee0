import { Tooltip } from '@mantine/core';
import type { LucideIcon } from 'lucide-react';
import type { ComponentProps, MouseEvent, ReactNode, Ref } from 'react';
import styles from './Button.module.css';
import { Shortcut } from './Shortcut.tsx';

type ControlSize = 'sm' | 'md';

export interface ButtonProps extends ComponentProps<'button'> {
  /** Use one primary button per view. `quiet` has no background until it is hovered. */
  variant?: 'primary' | 'secondary' | 'quiet' | 'danger';
  size?: ControlSize;
  icon?: LucideIcon;
  /** Shows that the action is running, and ignores further clicks. */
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
      // Not `disabled`: that would remove the focus from the button that was just pressed.
      aria-disabled={busy || undefined}
      aria-busy={busy || undefined}
      onClick={busy ? preventClick : onClick}
    >
      {Icon && <Icon size={16} strokeWidth={1.6} aria-hidden />}
      <span className={styles.label}>{children}</span>
    </button>
  );
}

/** Also prevents the submit of a form that the button belongs to. */
function preventClick(event: MouseEvent): void {
  event.preventDefault();
}

/** A button or link within a sentence. With `href` it opens in the browser. */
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
  /** The accessible name, also shown as a tooltip. */
  label: string;
  /** In the format of `Shortcut`, for example "Mod+K". */
  shortcut?: string;
  size?: ControlSize;
  /** For toggle buttons. */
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
  /** Hides the tooltip, for example while a menu is open in the same place. */
  quiet?: boolean;
  /** Refers to the child. A popover needs it to open beside a button with a tooltip. */
  ref?: Ref<HTMLDivElement>;
  children: ReactNode;
}

/** A tooltip on hover and focus. Never put information only here. */
export function Tip({ label, shortcut, side = 'bottom', quiet = false, ref, children }: TipProps) {
  const text = shortcut ? (
    <span className={styles.tip}>
      {label} <Shortcut keys={shortcut} plain />
    </span>
  ) : (
    label
  );
  return (
    <Tooltip
      ref={ref}
      label={text}
      position={side}
      disabled={quiet}
      events={{ hover: true, focus: true, touch: false }}
    >
      {children}
    </Tooltip>
  );
}

function classes(...names: (string | undefined)[]): string {
  return names.filter(Boolean).join(' ');
}
