import { type RefObject, useEffect, useRef } from 'react';

/** For answers that arrive after the user has closed a dialog: they must not be applied anymore. */
export function useIsMounted(): Readonly<RefObject<boolean>> {
  const isMounted = useRef(true);
  useEffect(() => {
    isMounted.current = true;
    return () => {
      isMounted.current = false;
    };
  }, []);
  return isMounted;
}
