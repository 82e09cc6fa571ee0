import { useEffect, useState } from 'react';
import { useOnlineRetry } from '../../../platform/useOnlineRetry.ts';
import { useReturnToWindow } from '../../../platform/useReturnToWindow.ts';

/**
 * Loads the content that the card of a document shows. `version` changes with the content, and is null while the document is
 * unknown. If a newer version can't be read, the earlier one stays until the server answers.
 */
export function useCardExcerpt<Excerpt>(version: string | null, read: () => Promise<Excerpt | null>): Excerpt | null {
  const [excerpt, setExcerpt] = useState<Excerpt | null>(null);
  const [hasFailed, setFailed] = useState(false);
  const attempt = useOnlineRetry(hasFailed);
  const [repeats, setRepeats] = useState(0);
  // If only the server was away, the computer doesn't report a new connection.
  useReturnToWindow(() => hasFailed && setRepeats((count) => count + 1));
  // biome-ignore lint/correctness/useExhaustiveDependencies: `attempt` and `repeats` repeat the request
  useEffect(() => {
    if (version === null) return;
    let isShown = true;
    void read()
      .catch(() => null)
      .then((loaded) => {
        if (!isShown) return;
        setFailed(loaded === null);
        if (loaded !== null) setExcerpt(() => loaded);
      });
    return () => {
      isShown = false;
    };
  }, [version, attempt, repeats]);
  return excerpt;
}
