/** How this computer shows pages. */
import { useState } from 'react';
import { recall, remember } from '../../../bridge/remembered.ts';

/** A switch that outlasts the window. */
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
