import { useEffect, useState } from 'react';
import { useStore } from 'zustand';
import { createStore } from 'zustand/vanilla';

/** True while an item is renamed in place. The field has the focus, so there is never a second one. */
const renaming = createStore(() => false);

export function useRenaming(): void {
  useEffect(() => {
    renaming.setState(true);
    return () => renaming.setState(false);
  }, []);
}

/**
 * Returns the list as it was before the user began to rename an item. Otherwise, new entries, for example those of a
 * running upload, push the field out of a long list, and the rest of the typed name is lost.
 */
export function useUnchangedWhileRenaming<List>(list: List): List {
  const isRenaming = useStore(renaming);
  const [held, setHeld] = useState({ list });
  if (!isRenaming && held.list !== list) setHeld({ list });
  return isRenaming ? held.list : list;
}
