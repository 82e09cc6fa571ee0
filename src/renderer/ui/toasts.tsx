import { notifications } from '@mantine/notifications';
import { CircleAlert, CircleCheck, Info, type LucideIcon, TriangleAlert } from 'lucide-react';
import { Button } from './Button.tsx';
import styles from './toasts.module.css';

export type ToastType = 'info' | 'success' | 'warning' | 'error';

export interface Toast {
  type?: ToastType;
  title?: string;
  message?: string;
  /** Milliseconds; 0 keeps it until it is answered or closed. */
  duration?: number;
  /** Pressing one closes the toast. */
  actions?: { label: string; onClick: () => void }[];
  /** A toast with the same key takes the place of the one that is still shown. */
  replaceKey?: string;
  /** Gone in any way: answered, closed, replaced or timed out. */
  onClose?: () => void;
}

const ICONS: Readonly<Record<ToastType, LucideIcon>> = {
  info: Info,
  success: CircleCheck,
  warning: TriangleAlert,
  error: CircleAlert,
};
const DEFAULT_DURATION_MS = 5_000;
/** Long enough to find and read what went wrong. */
const ERROR_DURATION_MS = 9_000;

const shown = new Map<string, Toast>();

/** Tells something beside the work. Returns the id that `dismissToast` takes. */
export function addToast(toast: Toast): string {
  const { type = 'info', title, message, actions = [], replaceKey } = toast;
  const id = replaceKey ?? crypto.randomUUID();
  const duration = toast.duration ?? (type === 'error' ? ERROR_DURATION_MS : DEFAULT_DURATION_MS);
  const Icon = ICONS[type];
  const notification = {
    id,
    title,
    role: type === 'error' ? 'alert' : 'status',
    autoClose: duration > 0 ? duration : false,
    icon: <Icon size={18} strokeWidth={1.6} aria-hidden />,
    classNames: {
      root: styles.toast,
      title: styles.title,
      icon: styles.icon,
      description: styles.message,
      closeButton: styles.close,
    },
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
                  onClick();
                  dismissToast(id);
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
  shown.set(id, toast);
  if (replaced) notifications.update(notification);
  else notifications.show(notification);
  replaced?.onClose?.();
  return id;
}

export function dismissToast(id: string): void {
  notifications.hide(id);
}
