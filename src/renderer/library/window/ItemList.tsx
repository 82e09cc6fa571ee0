import { type KeyboardEvent, useEffect, useLayoutEffect, useRef, useState } from 'react';
import { useStore } from 'zustand';
import type { LibraryItem } from '../../../shared/library/libraryRecords.ts';
import type { MenuAnchor } from '../../ui/index.ts';
import { gridStyle, useListWindow } from '../../ui/windowing.ts';
import { ItemCard } from './ItemCard.tsx';
import styles from './ItemList.module.css';
import { renameItem } from './itemCommands.ts';
import { itemList, removals } from './libraryStore.ts';
import type { ItemSelection } from './useItemSelection.ts';

export const CARD_SHAPE = { height: 220, minWidth: 176 } as const;
const SHAPE = { ...CARD_SHAPE, gap: 20 };

interface ItemListProps {
  label: string;
  /** What scrolls; the list itself is as high as all of its items. */
  scroller: HTMLElement | null;
  selection: ItemSelection;
  /** The item whose menu is open. */
  menuOf: string | null;
  naming: string | null;
  onNaming: (itemId: string | null) => void;
  onMenu: (menu: { item: LibraryItem; anchor: MenuAnchor } | null) => void;
  onPut: (items: readonly LibraryItem[]) => void;
  onRemove: (items: readonly LibraryItem[]) => void;
}

export function ItemList(props: ItemListProps) {
  const { label, scroller, selection, menuOf, naming, onNaming, onMenu, onPut, onRemove } = props;
  const { total, items } = useStore(itemList.store);
  const removed = useStore(removals, ({ ids }) => ids);
  const list = useRef<HTMLUListElement>(null);
  const drawn = useListWindow(scroller, list, SHAPE, total);
  const [focused, setFocused] = useState<number | null>(null);
  const { from, to } = drawn;

  useEffect(() => itemList.see(from, to), [from, to]);
  /** An entry far away is drawn first and focused then. */
  useLayoutEffect(() => {
    const entry = focused === null ? null : list.current?.querySelector<HTMLElement>(`[data-entry="${focused}"]`);
    entry?.focus({ preventScroll: true });
    if (entry) setFocused(null);
  });

  function onKeyDown(event: KeyboardEvent<HTMLElement>): void {
    const position = Number((event.target as HTMLElement).dataset.entry ?? Number.NaN);
    const item = items.get(position);
    if (!item || event.ctrlKey || event.metaKey || event.altKey) return;
    const step = { ArrowRight: 1, ArrowLeft: -1, ArrowDown: drawn.columns, ArrowUp: -drawn.columns }[event.key];
    if (step) {
      const next = Math.min(Math.max(position + step, 0), total - 1);
      drawn.showEntry(next);
      setFocused(next);
    } else if (event.key === ' ') selection.toggle(item, position);
    else if (event.key === 'Enter') onPut(selection.has(item.id) ? selection.items : [item]);
    else if (event.key === 'F2') onNaming(item.id);
    else if (event.key === 'Delete') onRemove(selection.items.length ? selection.items : [item]);
    else if (event.key === 'Escape' && selection.items.length) selection.clear();
    else return;
    event.preventDefault();
  }

  const positions = Array.from({ length: Math.max(0, Math.min(to, total) - from) }, (_, offset) => from + offset);
  return (
    <ul
      ref={list}
      className={styles.list}
      aria-label={label}
      style={{ ...gridStyle(drawn, SHAPE), columnGap: SHAPE.gap }}
      onKeyDown={onKeyDown}
    >
      {positions.map((position) => {
        const item = items.get(position);
        if (!item) return <li key={position} className={styles.waiting} />;
        const isSelected = selection.has(item.id);
        return (
          <ItemCard
            key={item.id}
            item={item}
            position={position}
            count={total}
            isRemoved={removed.has(item.id)}
            isSelected={isSelected}
            isNaming={naming === item.id}
            menuIsOpen={menuOf === item.id}
            dragged={isSelected ? selection.items : [item]}
            onPress={(event) => {
              if (event.shiftKey) selection.extendTo(position);
              else if (event.ctrlKey || event.metaKey) selection.toggle(item, position);
              else selection.choose(item, position);
            }}
            onOpen={() => onPut([item])}
            onToggle={() => selection.toggle(item, position)}
            onMenu={(anchor) => onMenu(anchor && { item, anchor })}
            onNamed={(name) => {
              onNaming(null);
              if (name && name !== item.name) void renameItem(item.id, name);
            }}
          />
        );
      })}
    </ul>
  );
}
