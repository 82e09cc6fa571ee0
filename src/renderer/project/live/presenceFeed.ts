/** Shows the others where this person is: at most so often, and the last place always. */
import type { CollaborationPresence } from '../../../shared/channels/boardCollaboration.ts';

/** Below what the main process takes in a second, or the last place of a drag would be lost. */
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
