/*
 * Draws the history as a grid that only contains the cards of the current window. useListWindow
 * gives the range to draw, and the card callback gets each entry with its position in the whole
 * list. The cards must carry that position in data-entry, because the arrow keys read it from the
 * focused card and find the next card by it.
 */
import { type KeyboardEvent, type ReactElement, useRef } from 'react';
import { useTranslation } from 'react-i18next';
import type { HistoryEntry } from '../../../shared/history/historyEntry.ts';
import { gridStyle, useListWindow, useLoadMore } from '../../ui/windowing.ts';
import styles from './HistoryPage.module.css';
import type { useHistoryList } from './historyList.ts';

export const HISTORY_CARD_SHAPE = { height: 210, minWidth: 184, gap: 20 };

interface HistoryCardsProps {
  scroller: HTMLElement | null;
  list: ReturnType<typeof useHistoryList>;
  card: (entry: HistoryEntry, position: number) => ReactElement;
}

/** Only renders the cards near the visible part, and loads more before the user reaches the end. */
export function HistoryCards({ scroller, list, card }: HistoryCardsProps) {
  const { t } = useTranslation('history');
  const { entries, hasMore } = list;
  const grid = useRef<HTMLUListElement>(null);
  const drawn = useListWindow(scroller, grid, HISTORY_CARD_SHAPE, entries.length);
  // Loads more once the window reaches the last two rows: with 50 entries in 5 columns, from a
  // drawn.to of 40.
  useLoadMore(hasMore && drawn.to >= entries.length - 2 * drawn.columns, entries, list.more);

  function onKeyDown(event: KeyboardEvent<HTMLElement>): void {
    const position = Number((event.target as HTMLElement).dataset.entry ?? Number.NaN);
    // Up and down move by a whole row. Keys other than the arrows give undefined and keep their
    // normal effect.
    const step = { ArrowRight: 1, ArrowLeft: -1, ArrowDown: drawn.columns, ArrowUp: -drawn.columns }[event.key];
    if (Number.isNaN(position) || !step) return;
    event.preventDefault();
    // Stays inside the loaded entries: with 10 entries in 4 columns, down from 8 gives 12, which
    // becomes 9.
    const next = Math.min(Math.max(position + step, 0), entries.length - 1);
    drawn.showEntry(next);
    // Wait for the next frame, because the card may not be rendered yet.
    requestAnimationFrame(() =>
      grid.current?.querySelector<HTMLElement>(`[data-entry="${next}"]`)?.focus({ preventScroll: true }),
    );
  }

  return (
    <ul
      ref={grid}
      className={styles.list}
      aria-label={t('title')}
      onKeyDown={onKeyDown}
      style={gridStyle(drawn, HISTORY_CARD_SHAPE)}
    >
      {entries.slice(drawn.from, drawn.to).map((entry, offset) => card(entry, drawn.from + offset))}
    </ul>
  );
}
