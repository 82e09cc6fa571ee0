import { useMemo, useRef, useState } from 'react';
import type { LibraryFile } from '../../../shared/fileLibrary/libraryFiles.ts';

export type FileSelection = ReturnType<typeof useFileSelection>;

/** Files chosen together. Those that a filter hides no longer count. */
export function useFileSelection(shown: readonly LibraryFile[]) {
  const [ids, setIds] = useState<ReadonlySet<string>>(new Set());
  const anchor = useRef<string | null>(null);
  const files = useMemo(() => (ids.size ? shown.filter(({ id }) => ids.has(id)) : []), [shown, ids]);
  return {
    files,
    has: (id: string) => ids.has(id),
    clear: () => setIds(new Set()),
    press({ id }: LibraryFile, { isRange, isToggle }: { isRange: boolean; isToggle: boolean }): void {
      const [from, to] = [anchor.current, id].map((end) => shown.findIndex((file) => file.id === end));
      if (isRange && from !== undefined && to !== undefined && from >= 0) {
        const between = shown.slice(Math.min(from, to), Math.max(from, to) + 1);
        setIds(new Set([...ids, ...between.map((file) => file.id)]));
        return;
      }
      anchor.current = id;
      const next = new Set(isToggle ? ids : []);
      if (!isToggle || !next.delete(id)) next.add(id);
      setIds(next);
    },
  };
}
