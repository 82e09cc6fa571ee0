import { useEffect, useState } from 'react';
import { useLoaded } from '../../../platform/useLoaded.ts';

interface Page<Item> {
  items: readonly Item[];
  /** The number of all items. */
  total: number;
}

/** Loads a long list page by page. For another search, mount the component with another key. */
export function usePages<Item>(pageSize: number, readPage: (offset: number) => Promise<Page<Item>>) {
  const [count, setCount] = useState(1);
  const [loaded, reload] = useLoaded(async () => {
    const offsets = Array.from({ length: count }, (_, index) => index * pageSize);
    const pages = await Promise.all(offsets.map(readPage));
    return { items: pages.flatMap(({ items }) => items), total: pages[0]?.total ?? 0 };
  });
  // biome-ignore lint/correctness/useExhaustiveDependencies: a higher count loads more items
  useEffect(() => {
    if (count > 1) void reload();
  }, [count]);
  const { items, total } = loaded.status === 'ready' ? loaded.value : { items: [], total: 0 };
  return {
    status: loaded.status,
    items,
    /** The number of items that are not loaded yet. */
    left: total - items.length,
    more: () => setCount(count + 1),
    reload: () => void reload(),
  };
}
