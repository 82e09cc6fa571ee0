import { notifications } from '@mantine/notifications';
import { CircleAlert, CircleCheck, Info, type LucideIcon, TriangleAlert } from 'lucide-react';
import { getI18n } from 'react-i18next';
import { Button } from './Button.tsx';
import styles from './toasts.module.css';

export type ToastType = 'info' | 'success' | 'warning' | 'error';

export interface Toast {
  type?: ToastType;
  title?: string;
  message?: string;
  /** In milliseconds. With 0, the toast stays until the user answers or closes it. */
  duration?: number;
  /** Clicking an action closes the toast. */
  actions?: { label: string; onClick: () => void }[];
  /** A new toast replaces the one on the screen that has the same key. */
  replaceKey?: string;
  /** Called whenever the toast disappears: answered, closed, replaced or timed out. */
  onClose?: () => void;
}

const ICONS: Readonly<Record<ToastType, LucideIcon>> = {
  info: Info,
  success: CircleCheck,
  warning: TriangleAlert,
  error: CircleAlert,
};
const DEFAULT_DURATION_MS = 5_000;
/** Errors stay longer, so that users have time to read them. */
const ERROR_DURATION_MS = 9_000;

type Notification = Parameters<typeof notifications.show>[0];

const shown = new Map<string, { toast: Toast; notification: Notification }>();
/** The number of toasts that were shown so far. */
let count = 0;

/** Shows a toast. Returns the id for `dismissToast`. */
export function addToast(toast: Toast): string {
  const { type = 'info', title, message, actions = [], replaceKey } = toast;
  const id = replaceKey ?? crypto.randomUUID();
  const duration = toast.duration ?? (type === 'error' ? ERROR_DURATION_MS : DEFAULT_DURATION_MS);
  const Icon = ICONS[type];
  count += 1;
  const notification = {
    id,
    title,
    role: type === 'error' ? 'alert' : 'status',
    // The timer of a replaced toast only restarts if the duration differs. Otherwise, the new text could disappear at
    // once.
    autoClose: duration > 0 ? duration + (count % 100) : (false as const),
    // Only some toasts fit on the screen. Those that wait for the user must not hide all others until they are closed.
    priority: duration > 0 ? 1 : 0,
    icon: <Icon size={18} strokeWidth={1.6} aria-hidden />,
    classNames: {
      root: styles.toast,
      title: styles.title,
      icon: styles.icon,
      description: styles.message,
      closeButton: styles.close,
    },
    closeButtonProps: { 'aria-label': getI18n()?.t('actions.dismiss') },
    'data-type': type,
    onClose: () => {
      shown.delete(id);
      toast.onClose?.();
    },
    message: (
      <>
        {message}
        {actions.length > 0 && (
          <span className={styles.actions}>
            {actions.map(({ label, onClick }) => (
              <Button
                key={label}
                size="sm"
                onClick={() => {
                  // A closed toast can still be clicked while it slides out.
                  if (shown.get(id)?.toast !== toast) return;
                  onClick();
                  // The action may have replaced this toast, for example with its progress.
                  if (shown.get(id)?.toast === toast) dismissToast(id);
                }}
              >
                {label}
              </Button>
            ))}
          </span>
        )}
      </>
    ),
  };
  const replaced = shown.get(id);
  shown.set(id, { toast, notification });
  const next = isLookedAt ? notification : { ...notification, autoClose: false as const };
  if (replaced) notifications.update(next);
  else notifications.show(next);
  replaced?.toast.onClose?.();
  return id;
}

let isLookedAt = true;

/**
 * Stops the timers of all toasts while the user works in another window, and starts them again afterwards. Otherwise the
 * user would miss that a long export has finished.
 */
export function followWindowFocus(): () => void {
  const update = () => {
    isLookedAt = document.hasFocus();
    for (const { notification } of shown.values())
      notifications.update(isLookedAt ? notification : { ...notification, autoClose: false });
  };
  isLookedAt = document.hasFocus();
  addEventListener('focus', update);
  addEventListener('blur', update);
  return () => {
    removeEventListener('focus', update);
    removeEventListener('blur', update);
  };
}

export const isToastShown = (id: string): boolean => shown.has(id);

export function dismissToast(id: string): void {
  notifications.hide(id);
}
