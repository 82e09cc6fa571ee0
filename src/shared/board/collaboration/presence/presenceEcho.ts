/**
 * The provider sends every presence change to the server, including those that it has just received from there. This
 * guard limits it to the user's own presence; otherwise each client would echo the presence of all others.
 */
import type { HocuspocusProvider } from '@hocuspocus/provider';
import type { Awareness } from 'y-protocols/awareness';
import { codedError } from '../../../errors/codedError.ts';

interface AwarenessChange {
  added: number[];
  updated: number[];
  removed: number[];
}

export function guardRemoteAwarenessEcho(
  provider: Pick<HocuspocusProvider, 'boundAwarenessUpdateHandler'>,
  awareness: Awareness,
  { required = false } = {},
): boolean {
  const sendToServer = provider.boundAwarenessUpdateHandler;
  if (typeof sendToServer !== 'function' || !Number.isInteger(awareness.clientID)) {
    if (required) throw codedError('board_collaboration_awareness_guard_unavailable');
    return false;
  }
  const own = (clients: number[]) => clients.filter((client) => client === awareness.clientID);
  const sendOwnToServer = (change: AwarenessChange, origin: unknown) => {
    if (origin === provider) {
      // The provider removes all others when the connection is lost. With their old clocks, their presence would be
      // ignored after the reconnect, and they would stay invisible until they move.
      for (const client of change.removed) if (client !== awareness.clientID) awareness.meta.delete(client);
      return;
    }
    const ours = { added: own(change.added), updated: own(change.updated), removed: own(change.removed) };
    if (ours.added.length + ours.updated.length + ours.removed.length > 0) sendToServer(ours, origin);
  };
  awareness.off('update', sendToServer);
  awareness.on('update', sendOwnToServer);
  // The provider removes this handler when it is destroyed.
  provider.boundAwarenessUpdateHandler = sendOwnToServer;
  return true;
}
