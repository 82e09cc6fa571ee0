import { useMemo, useRef, useState } from 'react';

interface Listed {
  id: string;
}

export interface FileSelection<File extends Listed> {
  files: readonly File[];
  has(id: string): boolean;
  clear(): void;
  selectAll(): void;
  press(file: File, keys: { isRange: boolean; isToggle: boolean }): void;
}

/** The selected files. Files that are hidden by a filter are not included. */
export function useFileSelection<File extends Listed>(shown: readonly File[]): FileSelection<File> {
  const [ids, setIds] = useState<ReadonlySet<string>>(new Set());
  const anchor = useRef<string | null>(null);
  const files = useMemo(() => (ids.size ? shown.filter(({ id }) => ids.has(id)) : []), [shown, ids]);

  return {
    files,
    has: (id) => ids.has(id),
    clear: () => setIds(new Set()),
    selectAll: () => setIds(new Set(shown.map(({ id }) => id))),
    press({ id }, { isRange, isToggle }) {
      const [from, to] = [anchor.current, id].map((end) => shown.findIndex((file) => file.id === end));
      if (isRange && from !== undefined && to !== undefined && from >= 0) {
        const between = shown.slice(Math.min(from, to), Math.max(from, to) + 1);
        setIds(new Set([...files, ...between].map((file) => file.id)));
        return;
      }
      anchor.current = id;
      const next = new Set(isToggle ? files.map((file) => file.id) : []);
      if (!isToggle || !next.delete(id)) next.add(id);
      setIds(next);
    },
  };
}
