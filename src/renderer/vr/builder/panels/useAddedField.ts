import { type RefCallback, useCallback, useRef } from 'react';

/** Returns a ref for the name fields of a list, and a function to call when the user adds an entry. Its name then gets the focus. */
export function useAddedField(): [RefCallback<HTMLInputElement>, () => void] {
  const isAdding = useRef(false);
  const focusAdded = useCallback((field: HTMLInputElement | null) => {
    if (!field || !isAdding.current) return;
    isAdding.current = false;
    field.select();
  }, []);
  const expectField = useCallback(() => {
    isAdding.current = true;
  }, []);
  return [focusAdded, expectField];
}
