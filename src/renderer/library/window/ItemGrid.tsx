/** A virtualized grid of cards that supports the arrow keys. */
import { type KeyboardEvent, type ReactNode, useEffect, useLayoutEffect, useRef, useState } from 'react';
import { needsKey } from '../../board/keyboard/isEditableTarget.ts';
import { matchesShortcut } from '../../board/keyboard/shortcuts.ts';
import { useDeleteKey } from '../../ui/useDeleteKey.ts';
import { useIsPhone } from '../../ui/useIsPhone.ts';
import { gridStyle, useListWindow } from '../../ui/windowing.ts';
import styles from './ItemList.module.css';
import type { ItemSelection } from './useItemSelection.ts';

export const CARD_SHAPE = { height: 220, minWidth: 176 } as const;
const SHAPE = { ...CARD_SHAPE, gap: 20 };
/** The columns for narrow windows, which show two cards side by side. */
const PHONE_SHAPE = { ...SHAPE, minWidth: 140, gap: 12 };

interface ItemGridProps<Item extends { id: string }> {
  label: string;
  /** The scrolling element. The list itself is as high as all of its items. */
  scroller: HTMLElement | null;
  total: number;
  /** Keyed by the position in the whole list. Items that are still loading are missing. */
  items: ReadonlyMap<number, Item>;
  selection: ItemSelection<Item>;
  /** Called with the range of items that are rendered. */
  onSeen: (from: number, to: number) => void;
  onPut: (items: readonly Item[]) => void;
  /** Receives the selected items, or else the one that has the focus. Returns true if it has handled the key. */
  onKey?: (event: KeyboardEvent<HTMLElement>, items: readonly Item[]) => boolean;
  children: (item: Item, position: number) => ReactNode;
}

export function ItemGrid<Item extends { id: string }>(props: ItemGridProps<Item>) {
  const { label, scroller, total, items, selection, onSeen, onPut, onKey, children } = props;
  const list = useRef<HTMLUListElement>(null);
  const shape = useIsPhone() ? PHONE_SHAPE : SHAPE;
  const drawn = useListWindow(scroller, list, shape, total);
  const [focused, setFocused] = useState<{ position: number; isRange: boolean } | null>(null);
  const deleteKey = useDeleteKey();
  const { from, to } = drawn;

  useEffect(() => onSeen(from, to), [onSeen, from, to]);

  /** Returns the position of the next item in this direction that isn't removed, or of the last one. */
  function findRemaining(position: number, direction: number): number | undefined {
    const entries = list.current?.querySelectorAll<HTMLElement>('li:not([inert]) [data-entry]') ?? [];
    const remaining = [...entries].map(positionOf);
    return direction > 0
      ? (remaining.find((other) => other > position) ?? remaining.at(-1))
      : (remaining.findLast((other) => other < position) ?? remaining[0]);
  }

  /** A removed item loses the focus. Without this, the next arrow key or Delete would do nothing. */
  useLayoutEffect(() => {
    const removed = document.activeElement?.closest<HTMLElement>('[inert] [data-entry]');
    if (!removed || !list.current?.contains(removed)) return;
    const position = findRemaining(positionOf(removed), 1);
    if (position === undefined) return;
    deleteKey.block();
    setFocused({ position, isRange: false });
  });
  /** An item that is not rendered yet is scrolled into view first, then focused and selected. */
  useLayoutEffect(() => {
    const item = focused && items.get(focused.position);
    const entry = item && list.current?.querySelector<HTMLElement>(`[data-entry="${focused.position}"]`);
    if (!entry) return;
    entry.focus({ preventScroll: true });
    setFocused(null);
    // The selection moves with the focus. Otherwise, Delete would remove another item than the highlighted one.
    if (focused.isRange) void selection.extendTo(focused.position);
    else selection.choose(item);
  });

  const selectAll = useRef(() => {});
  selectAll.current = () => void selection.selectAll(total);
  useEffect(() => {
    const press = (event: globalThis.KeyboardEvent) => {
      if (needsKey(event.target, event.key) || !matchesShortcut(event, 'Mod+A')) return;
      // Otherwise, the browser selects the texts of the window.
      event.preventDefault();
      selectAll.current();
    };
    addEventListener('keydown', press);
    return () => removeEventListener('keydown', press);
  }, []);

  function onKeyDown(event: KeyboardEvent<HTMLElement>): void {
    const position = positionOf(event.target as HTMLElement);
    const item = items.get(position);
    if (!item || event.ctrlKey || event.metaKey || event.altKey) return;
    // An item that the user has just deselected still has the focus.
    const chosen = selection.items.length > 0 ? selection.items : [item];
    const isIgnored = event.key === 'Delete' && deleteKey.isBlocked(event);
    const step = { ArrowRight: 1, ArrowLeft: -1, ArrowDown: drawn.columns, ArrowUp: -drawn.columns }[event.key];
    if (step) {
      const wanted = Math.min(Math.max(position + step, 0), total - 1);
      // A removed item can't get the focus, so the arrow keys would stop there until it disappears.
      const isRemoved = list.current?.querySelector(`[inert] [data-entry="${wanted}"]`);
      const next = (isRemoved && findRemaining(wanted, step)) ?? wanted;
      drawn.showEntry(next);
      setFocused({ position: next, isRange: event.shiftKey });
    } else if (event.key === ' ') selection.toggle(item);
    else if (event.key === 'Enter') {
      // A held key is repeated many times per second, and each time would add the item again.
      if (!event.repeat) onPut(chosen);
    } else if (event.key === 'Escape' && selection.items.length) selection.clear();
    else if (!isIgnored && !onKey?.(event, chosen)) return;
    event.preventDefault();
  }

  const positions = Array.from({ length: Math.max(0, Math.min(to, total) - from) }, (_, offset) => from + offset);
  return (
    <ul
      ref={list}
      className={styles.list}
      aria-label={label}
      style={{ ...gridStyle(drawn, shape), columnGap: shape.gap }}
      onKeyDown={onKeyDown}
    >
      {positions.map((position) => {
        const item = items.get(position);
        return item ? children(item, position) : <li key={position} className={styles.waiting} />;
      })}
    </ul>
  );
}

const positionOf = ({ dataset }: HTMLElement) => Number(dataset.entry ?? Number.NaN);
