import { useLayoutEffect, useRef } from 'react';
import { useCanvas } from './CanvasContext.ts';
import styles from './GridBackdrop.module.css';
import { gridAt, MAJOR_EVERY } from './grid.ts';

/** Two line grids, the coarse one four times as wide as the fine one. Pushing the board only pushes them. */
export function GridBackdrop() {
  const { viewport } = useCanvas();
  const backdrop = useRef<HTMLDivElement>(null);

  useLayoutEffect(() => {
    const element = backdrop.current;
    if (!element) return;
    let drawnFor = '';
    const follow = () => {
      const { x, y, zoom } = viewport.get();
      const { gap, strength } = gridAt(zoom);
      const key = `${gap * zoom}:${strength}`;
      if (key !== drawnFor) {
        drawnFor = key;
        element.style.setProperty('--grid-gap', `${gap * zoom}px`);
        element.style.setProperty('--grid-strength', `${strength}%`);
      }
      const period = gap * zoom * MAJOR_EVERY;
      element.style.transform = `translate(${(x % period) - period}px,${(y % period) - period}px)`;
    };
    follow();
    return viewport.subscribe(follow);
  }, [viewport]);

  return (
    <div ref={backdrop} className={styles.backdrop} aria-hidden>
      <div id="board-grid-minor" className={styles.minor} />
      <div id="board-grid-major" className={styles.major} />
    </div>
  );
}
