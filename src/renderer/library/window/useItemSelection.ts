import { type MouseEvent, useMemo, useRef, useState } from 'react';

export type ItemSelection<Item extends { id: string }> = ReturnType<typeof useItemSelection<Item>>;

/** Items chosen together. They stay chosen while the list scrolls on. */
export function useItemSelection<Item extends { id: string }>(list: ReadonlyMap<number, Item>) {
  const [selected, setSelected] = useState<ReadonlyMap<string, Item>>(new Map());
  const last = useRef(0);
  const items = useMemo(() => [...selected.values()], [selected]);
  return {
    items,
    has: (id: string) => selected.has(id),
    clear: () => setSelected(new Map()),
    choose(item: Item, position: number): void {
      last.current = position;
      setSelected(new Map([[item.id, item]]));
    },
    toggle(item: Item, position: number): void {
      last.current = position;
      const next = new Map(selected);
      if (!next.delete(item.id)) next.set(item.id, item);
      setSelected(next);
    },
    /** From where something was chosen last. */
    extendTo(position: number): void {
      const [from, to] = [Math.min(last.current, position), Math.max(last.current, position)];
      const between = [...list].filter(([at]) => at >= from && at <= to).map(([, item]) => item);
      setSelected(new Map([...selected, ...between.map((item): [string, Item] => [item.id, item])]));
    },
  };
}

/** A press selects one item; with Shift it selects a range, with Ctrl or Cmd it adds and removes. */
export function pressHandler<Item extends { id: string }>(
  selection: ItemSelection<Item>,
  item: Item,
  position: number,
): (event: MouseEvent) => void {
  return (event) => {
    if (event.shiftKey) selection.extendTo(position);
    else if (event.ctrlKey || event.metaKey) selection.toggle(item, position);
    else selection.choose(item, position);
  };
}
