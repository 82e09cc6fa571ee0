import { type MouseEvent, useEffect, useMemo, useRef, useState } from 'react';

export type ItemSelection<Item extends { id: string }> = ReturnType<typeof useItemSelection<Item>>;

/**
 * The selected items. They stay selected while the list loads more items. A new search clears the selection. Otherwise,
 * the next deletion would include items that the user no longer sees.
 */
export function useItemSelection<Item extends { id: string }>(
  list: ReadonlyMap<number, Item>,
  query: object,
  loadRange?: (from: number, to: number) => Promise<readonly Item[]>,
) {
  const [selected, setSelected] = useState<ReadonlyMap<string, Item>>(new Map());
  /** The id instead of the position, which changes when items are added, deleted or filtered. */
  const lastId = useRef<string | null>(null);
  const items = useMemo(() => [...selected.values()], [selected]);
  const queryKey = JSON.stringify(query);
  // biome-ignore lint/correctness/useExhaustiveDependencies: runs once for each new search
  useEffect(() => {
    lastId.current = null;
    setSelected((held) => (held.size ? new Map() : held));
  }, [queryKey]);
  return {
    items,
    has: (id: string) => selected.has(id),
    clear(): void {
      lastId.current = null;
      setSelected(new Map());
    },
    choose(item: Item): void {
      lastId.current = item.id;
      setSelected(new Map([[item.id, item]]));
    },
    toggle(item: Item): void {
      lastId.current = item.id;
      const next = new Map(selected);
      if (!next.delete(item.id)) next.set(item.id, item);
      setSelected(next);
    },
    /** `total` is the length of the list, including items that were never rendered. */
    async selectAll(total: number): Promise<void> {
      const anchor = lastId.current;
      const all = loadRange && list.size < total ? await loadRange(0, total - 1) : [...list.values()];
      if (lastId.current !== anchor) return; // The user has selected something else meanwhile.
      setSelected(new Map(all.map((item) => [item.id, item])));
    },
    /**
     * Extends the selection from the last selected item to this position. Items between them that the user has jumped
     * over with the scrollbar are loaded first.
     */
    async extendTo(position: number): Promise<void> {
      const anchor = lastId.current;
      const entries = [...list];
      const [last = position] = entries.find(([, { id }]) => id === anchor) ?? [];
      const [from, to] = [Math.min(last, position), Math.max(last, position)];
      let between = entries.filter(([at]) => at >= from && at <= to).map(([, item]) => item);
      if (loadRange && between.length <= to - from) between = [...(await loadRange(from, to))];
      if (lastId.current !== anchor) return; // The user has selected something else meanwhile.
      setSelected((held) => new Map([...held, ...between.map((item): [string, Item] => [item.id, item])]));
    },
  };
}

/** A click selects one item, Shift selects a range, and Ctrl or Cmd adds or removes an item. */
export function pressHandler<Item extends { id: string }>(
  selection: ItemSelection<Item>,
  item: Item,
  position: number,
): (event: MouseEvent) => void {
  return (event) => {
    if (event.shiftKey) void selection.extendTo(position);
    else if (event.ctrlKey || event.metaKey) selection.toggle(item);
    else selection.choose(item);
  };
}
