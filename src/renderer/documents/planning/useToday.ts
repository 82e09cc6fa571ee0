import { useEffect, useState } from 'react';
import { dateKeyOf } from '../../../shared/records/dateKeys.ts';

const CHECK_MS = 60_000;

/** Returns the current day. Renders again when the next one begins, because many users leave the program open overnight. */
export function useToday(): string {
  const [today, setToday] = useState(() => dateKeyOf(new Date()));
  useEffect(() => {
    const timer = setInterval(() => setToday(dateKeyOf(new Date())), CHECK_MS);
    return () => clearInterval(timer);
  }, []);
  return today;
}
