import { useLayoutEffect, useRef } from 'react';
import { useCanvas } from './CanvasContext.ts';
import styles from './GridBackdrop.module.css';
import { gridAt, gridPath, MAJOR_EVERY } from './grid.ts';

/** The grid behind the board. Panning only moves it, because the pattern repeats; zooming draws it again. */
export function BoardGridBackdrop() {
  const { viewport } = useCanvas();
  const backdrop = useRef<SVGSVGElement>(null);
  const minor = useRef<SVGPathElement>(null);
  const major = useRef<SVGPathElement>(null);

  useLayoutEffect(() => {
    let drawn = '';
    const follow = () => {
      const { x, y, zoom } = viewport.get();
      const { width, height } = viewport.size();
      const { gap, strength } = gridAt(zoom);
      const step = gap * zoom;
      const period = step * MAJOR_EVERY;
      const key = [zoom, width, height].join();
      if (key !== drawn) {
        const size = { width: width + period, height: height + period };
        minor.current?.setAttribute('d', gridPath(step, size));
        minor.current?.setAttribute('stroke-opacity', `${strength}%`);
        major.current?.setAttribute('d', gridPath(period, size));
        drawn = key;
      }
      const offset = (place: number) => Math.round((((place % period) + period) % period) - period);
      backdrop.current?.style.setProperty('transform', `translate(${offset(x)}px,${offset(y)}px)`);
    };
    follow();
    return viewport.subscribe(follow);
  }, [viewport]);

  return (
    <svg ref={backdrop} className={styles.backdrop} aria-hidden="true">
      <path ref={minor} id="board-grid-minor" />
      <path ref={major} id="board-grid-major" />
    </svg>
  );
}
