import { useEffect, useRef, useState } from 'react';
import styles from './PageRuler.module.css';

/** The width between the margins of a printed page. */
const PAPER_WIDTH_CM = 17.8;

export interface PageRulerMarks {
  left: number;
  width: number;
  /** One mark for each half centimeter. */
  marks: { left: number; label: string }[];
}

/** `surface` is the text of the page, and `host` the element that contains the ruler. */
export function measurePageRuler(surface: Element | null, host: Element | null): PageRulerMarks {
  if (!surface || !host) return { left: 0, width: 0, marks: [] };
  const { left, width } = surface.getBoundingClientRect();
  const unit = width / PAPER_WIDTH_CM;
  if (!(unit > 0)) return { left: 0, width: 0, marks: [] };
  const marks = Array.from({ length: Math.floor(PAPER_WIDTH_CM * 2) + 1 }, (_, half) => ({
    left: (half * unit) / 2,
    label: half % 2 === 0 && half > 0 ? String(half / 2) : '',
  }));
  return { left: left - host.getBoundingClientRect().left - host.clientLeft, width, marks };
}

/** A ruler in centimeters of the printed page. */
export function PageRuler({ surface, isReady }: { surface: HTMLElement | null; isReady: boolean }) {
  const host = useRef<HTMLDivElement>(null);
  const [{ left, width, marks }, setRuler] = useState<PageRulerMarks>({ left: 0, width: 0, marks: [] });
  // biome-ignore lint/correctness/useExhaustiveDependencies: the editor is loaded after the page around it
  useEffect(() => {
    const text = surface?.querySelector('.bn-editor');
    if (!text) return;
    const observer = new ResizeObserver(() => setRuler(measurePageRuler(text, host.current)));
    // Observing the text is not enough: its size stays the same when it is zoomed, or moved by a scrollbar.
    for (const element of [surface, surface?.parentElement]) if (element) observer.observe(element);
    return () => observer.disconnect();
  }, [surface, isReady]);
  return (
    <div ref={host} className={styles.ruler} aria-hidden>
      <div style={{ left, width }}>
        {marks.map((mark) => (
          <span key={mark.left} data-whole={mark.label !== '' || undefined} style={{ left: mark.left }}>
            {mark.label}
          </span>
        ))}
      </div>
    </div>
  );
}
