import { useState } from 'react';
import { dateKeyOf } from '../../../shared/records/dateKeys.ts';
import { useChecksWhileVisible } from '../../platform/useChecksWhileVisible.ts';

const CHECK_MS = 60_000;

/** Returns the current day. Renders again when the next one begins, because many users leave the program open overnight. */
export function useToday(): string {
  const [today, setToday] = useState(() => dateKeyOf(new Date()));
  useChecksWhileVisible(() => setToday(dateKeyOf(new Date())), null, CHECK_MS);
  return today;
}
