import { useEffect, useRef } from 'react';

/** Calls `refresh` when the user returns to the window. Others may have changed what it shows. */
export function useReturnToWindow(refresh: () => unknown): void {
  const newest = useRef(refresh);
  newest.current = refresh;
  useEffect(() => {
    const run = () => void newest.current();
    addEventListener('focus', run);
    return () => removeEventListener('focus', run);
  }, []);
}
