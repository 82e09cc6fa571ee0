import { useRef } from 'react';
import styles from './NodeToolbar.module.css';

/** The longest time and distance between the two taps of a double tap. */
const DOUBLE_TAP = { ms: 400, distance: 24 };

/**
 * Ignores the tap that selected the item. The browser sends its click only after the toolbar has appeared, possibly under
 * the finger, so the tap would also press a button, for example "Cut". So would the second half of a double tap.
 */
export function TapGuard({ children }: { children: React.ReactNode }) {
  const isPressed = useRef(false);
  const earlierTap = useRef<React.MouseEvent | null>(null);
  const press = (event: React.PointerEvent) => {
    const { timeStamp, clientX, clientY } = earlierTap.current ?? { timeStamp: 0, clientX: 0, clientY: 0 };
    const isSecondTap =
      event.timeStamp - timeStamp < DOUBLE_TAP.ms &&
      Math.hypot(event.clientX - clientX, event.clientY - clientY) < DOUBLE_TAP.distance;
    isPressed.current = !isSecondTap;
  };
  const ignoreEarlierTap = (event: React.MouseEvent) => {
    // The keyboard and assistive technology send clicks without a pointer.
    if (isPressed.current || event.detail === 0) return;
    earlierTap.current = event;
    event.preventDefault();
    event.stopPropagation();
  };
  return (
    <div
      className={styles.guard}
      onPointerDownCapture={press}
      onMouseDownCapture={ignoreEarlierTap}
      onClickCapture={ignoreEarlierTap}
    >
      {children}
    </div>
  );
}
