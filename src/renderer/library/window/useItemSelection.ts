import { useMemo, useRef, useState } from 'react';
import type { LibraryItem } from '../../../shared/library/libraryRecords.ts';

export type ItemSelection = ReturnType<typeof useItemSelection>;

/** Items chosen together. They stay chosen while the list scrolls on. */
export function useItemSelection(list: ReadonlyMap<number, LibraryItem>) {
  const [selected, setSelected] = useState<ReadonlyMap<string, LibraryItem>>(new Map());
  const last = useRef(0);
  const items = useMemo(() => [...selected.values()], [selected]);
  return {
    items,
    has: (id: string) => selected.has(id),
    clear: () => setSelected(new Map()),
    choose(item: LibraryItem, position: number): void {
      last.current = position;
      setSelected(new Map([[item.id, item]]));
    },
    toggle(item: LibraryItem, position: number): void {
      last.current = position;
      const next = new Map(selected);
      if (!next.delete(item.id)) next.set(item.id, item);
      setSelected(next);
    },
    /** From where something was chosen last. */
    extendTo(position: number): void {
      const [from, to] = [Math.min(last.current, position), Math.max(last.current, position)];
      const between = [...list].filter(([at]) => at >= from && at <= to).map(([, item]) => item);
      setSelected(new Map([...selected, ...between.map((item): [string, LibraryItem] => [item.id, item])]));
    },
  };
}
