/** Sends the user's pointer and selection to the others, throttled. The last position is always sent. */
import type { CollaborationPresence } from '../../../shared/channels/boardCollaboration.ts';

/** Stays below the rate limit of the main process, which would drop the last position of a drag. */
const PRESENCE_INTERVAL_MS = 50;

export function createPresenceFeed(publish: (presence: CollaborationPresence) => void) {
  let timer: ReturnType<typeof setTimeout> | undefined;
  let latest: CollaborationPresence | null = null;
  const flush = () => {
    timer = undefined;
    if (!latest) return;
    publish(latest);
    latest = null;
    timer = setTimeout(flush, PRESENCE_INTERVAL_MS);
  };
  return {
    show(presence: CollaborationPresence): void {
      latest = presence;
      timer ??= setTimeout(flush, 0);
    },
    stop: () => clearTimeout(timer),
  };
}
