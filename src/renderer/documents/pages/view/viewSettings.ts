/** Settings for how pages are shown on this computer. */
import { useState } from 'react';
import { recall, remember } from '../../../bridge/remembered.ts';

/** A boolean state that is kept after the window is closed. */
export function usePersistedFlag(key: string, fallback: boolean): [boolean, (value: boolean) => void] {
  const [value, setValue] = useState(() => {
    const stored = recall(key);
    return typeof stored === 'boolean' ? stored : fallback;
  });
  const change = (next: boolean) => {
    setValue(next);
    remember(key, next);
  };
  return [value, change];
}
