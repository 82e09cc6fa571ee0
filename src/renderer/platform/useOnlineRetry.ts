import { useEffect, useState } from 'react';

/**
 * Returns a number that increases when the connection is back after a failure. Use it as a dependency of the effect that
 * loads something. Otherwise, the failure would stay on the screen until the user leaves it.
 */
export function useOnlineRetry(hasFailed: boolean): number {
  const [attempt, setAttempt] = useState(0);
  useEffect(() => {
    if (!hasFailed) return;
    const retry = () => setAttempt((count) => count + 1);
    addEventListener('online', retry);
    return () => removeEventListener('online', retry);
  }, [hasFailed]);
  return attempt;
}
