import { useEffect, useState } from 'react';

/** The time during which a new view ignores taps, because the finger that opened it may still be down. */
const FIRST_DELAY_MS = 400;
/** The shorter time after the finger was lifted. */
const LIFTED_DELAY_MS = 60;

/** Prevents the tap that opened a view from also activating a control in that view. */
export function createTapGuard(now: () => number = () => performance.now()) {
  let opensAt = now() + FIRST_DELAY_MS;
  return {
    fingerLifted(): void {
      opensAt = Math.min(opensAt, now() + LIFTED_DELAY_MS);
    },
    guard:
      <Arguments extends unknown[]>(handler: (...values: Arguments) => void) =>
      (...values: Arguments): void => {
        if (now() >= opensAt) handler(...values);
      },
  };
}

export function useTapGuard() {
  const [{ fingerLifted, guard }] = useState(() => createTapGuard());
  useEffect(() => {
    const ends = ['pointerup', 'pointercancel'] as const;
    for (const end of ends) addEventListener(end, fingerLifted, { capture: true });
    return () => {
      for (const end of ends) removeEventListener(end, fingerLifted, { capture: true });
    };
  }, [fingerLifted]);
  return guard;
}
