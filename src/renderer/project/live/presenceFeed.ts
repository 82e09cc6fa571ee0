/** Sends the user's pointer and selection to the others, throttled. The last position is always sent. */
import type { CollaborationPresence } from '../../../shared/channels/boardCollaboration.ts';

/** Stays below the rate limit of the main process, which would drop the last position of a drag. */
const PRESENCE_INTERVAL_MS = 50;

export function createPresenceFeed(publish: (presence: CollaborationPresence) => void) {
  let timer: ReturnType<typeof setTimeout> | undefined;
  let latest: CollaborationPresence | null = null;
  let isPublished = true;
  const flush = () => {
    timer = undefined;
    if (!latest || isPublished) return;
    isPublished = true;
    publish(latest);
    timer = setTimeout(flush, PRESENCE_INTERVAL_MS);
  };
  const publishSoon = () => {
    isPublished = false;
    timer ??= setTimeout(flush, 0);
  };
  return {
    show(presence: CollaborationPresence): void {
      latest = presence;
      publishSoon();
    },
    /** Call this after a reconnect, because what was shown meanwhile has not been sent. */
    repeat: publishSoon,
    stop: () => clearTimeout(timer),
  };
}
