import { useLayoutEffect, useRef } from 'react';
import { themeSetting } from '../../ui/appearance.ts';
import { useCanvas } from './CanvasContext.ts';
import styles from './GridBackdrop.module.css';
import { drawGrids } from './grid.ts';

/** The lines behind the board. Drawn anew at every frame of a moving view: that is cheaper than pushing a large picture. */
export function BoardGridBackdrop() {
  const { viewport } = useCanvas();
  const backdrop = useRef<HTMLCanvasElement>(null);

  useLayoutEffect(() => {
    const surface = backdrop.current;
    const context = surface?.getContext('2d');
    if (!surface || !context) return;
    let colours = gridColours(surface);
    const draw = () => drawGrids(context, viewport.get(), viewport.size(), colours);
    draw();
    const releases = [
      viewport.subscribe(draw),
      themeSetting.subscribe(() =>
        // The new colours are there once the page has drawn itself in them.
        requestAnimationFrame(() => {
          colours = gridColours(surface);
          draw();
        }),
      ),
    ];
    return () => {
      for (const release of releases) release();
    };
  }, [viewport]);

  return <canvas ref={backdrop} className={styles.backdrop} aria-hidden />;
}

function gridColours(element: Element) {
  const style = getComputedStyle(element);
  return {
    line: style.getPropertyValue('--board-grid-line'),
    strong: style.getPropertyValue('--board-grid-line-strong'),
  };
}
