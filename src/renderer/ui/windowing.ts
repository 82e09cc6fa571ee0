/** Renders only the entries near the visible part of a long list, so that thousands of entries scroll smoothly. */
import { type CSSProperties, type RefObject, useCallback, useEffect, useLayoutEffect, useRef, useState } from 'react';

export interface GridShape {
  /** The height of one entry, without the gap. */
  height: number;
  gap: number;
  /** Without it, the list has one column. */
  minWidth?: number;
}

export interface ListWindow {
  columns: number;
  /** The range of entries to render. */
  from: number;
  to: number;
  /** The height of the whole list, so that the scrollbar has the right size. */
  height: number;
  offset: number;
  showEntry(position: number): void;
}

const ROWS_BEYOND_EDGE = 3;
const RETRY_MS = 5_000;

export function windowOf(
  { height, gap, minWidth }: GridShape,
  view: { width: number; height: number; scrolled: number },
  count: number,
): Omit<ListWindow, 'showEntry'> {
  const columns = minWidth ? Math.max(1, Math.floor((view.width + gap) / (minWidth + gap))) : 1;
  const step = height + gap;
  const rows = Math.ceil(count / columns);
  const first = Math.min(Math.max(0, Math.floor(view.scrolled / step) - ROWS_BEYOND_EDGE), Math.max(0, rows - 1));
  const last = Math.ceil((view.scrolled + view.height) / step) + ROWS_BEYOND_EDGE;
  return {
    columns,
    from: first * columns,
    to: Math.min(count, last * columns),
    height: Math.max(0, rows * step - gap),
    offset: first * step,
  };
}

/** `list` is somewhere inside `scroller`. The content above it scrolls along. */
export function useListWindow(
  scroller: HTMLElement | null,
  list: RefObject<HTMLElement | null>,
  shape: GridShape,
  count: number,
): ListWindow {
  const { height, gap } = shape;
  const [view, setView] = useState({ width: 0, height: 0, scrolled: 0 });

  useLayoutEffect(() => {
    const [outer, inner] = [scroller, list.current];
    if (!outer || !inner) return;
    const measure = () => {
      const scrolled = outer.getBoundingClientRect().top - inner.getBoundingClientRect().top;
      // Rounded to whole rows: in between, the same entries are rendered, and a re-render would be wasted.
      const next = {
        width: inner.clientWidth,
        height: outer.clientHeight,
        scrolled: Math.floor(scrolled / (height + gap)) * (height + gap),
      };
      setView((held) =>
        held.width === next.width && held.height === next.height && held.scrolled === next.scrolled ? held : next,
      );
    };
    measure();
    const observer = new ResizeObserver(measure);
    observer.observe(outer);
    observer.observe(inner);
    outer.addEventListener('scroll', measure, { passive: true });
    return () => {
      observer.disconnect();
      outer.removeEventListener('scroll', measure);
    };
  }, [scroller, list, height, gap]);

  const drawn = windowOf(shape, view, count);
  const { columns } = drawn;
  const showEntry = useCallback(
    (position: number) => {
      const [outer, inner] = [scroller, list.current];
      if (!outer || !inner) return;
      const listTop = inner.getBoundingClientRect().top - outer.getBoundingClientRect().top + outer.scrollTop;
      const top = listTop + Math.floor(position / columns) * (height + gap);
      const covered = Number.parseFloat(getComputedStyle(outer).scrollPaddingTop) || 0;
      if (top < outer.scrollTop + covered) outer.scrollTop = top - covered;
      else if (top + height > outer.scrollTop + outer.clientHeight) {
        outer.scrollTop = top + height + gap - outer.clientHeight;
      }
    },
    [scroller, list, columns, height, gap],
  );
  return { ...drawn, showEntry };
}

/**
 * Scrolls to the top when the search, a filter or the order changes. Otherwise, the list would show the middle of the new
 * results.
 */
export function useTopOfNewResults(scroller: HTMLElement | null, query: object): void {
  const key = JSON.stringify(query);
  const shown = useRef(key);
  useEffect(() => {
    if (shown.current === key) return;
    shown.current = key;
    scroller?.scrollTo({ top: 0 });
  }, [scroller, key]);
}

/** The styles of a CSS grid that renders only the entries of `drawn`. */
export function gridStyle(drawn: ListWindow, { height, gap }: GridShape): CSSProperties {
  return {
    height: drawn.height,
    paddingTop: drawn.offset,
    gridTemplateColumns: `repeat(${drawn.columns}, minmax(0, 1fr))`,
    gridAutoRows: height,
    rowGap: gap,
  };
}

/**
 * Loads the next page of a list while the user is near its end. `loaded` must change with every page that arrives:
 * after a short page the end may still be in view, and the next one has to be loaded. If `loadMore` ends without a new
 * page, for example because the connection was lost, it is called again later. Otherwise, the list would seem to end there.
 */
export function useLoadMore(isNearEnd: boolean, loaded: unknown, loadMore: () => unknown): void {
  const latest = useRef(loadMore);
  latest.current = loadMore;
  // biome-ignore lint/correctness/useExhaustiveDependencies: a change of `loaded` has to repeat the check
  useEffect(() => {
    if (!isNearEnd) return;
    let isOver = false;
    let retry: ReturnType<typeof setTimeout> | undefined;
    const load = async () => {
      await latest.current();
      if (!isOver) retry = setTimeout(() => void load(), RETRY_MS);
    };
    void load();
    return () => {
      isOver = true;
      clearTimeout(retry);
    };
  }, [isNearEnd, loaded]);
}
