/**
 * A client of the collaboration protocol passes every change of the shared presence on, also what it just learned from
 * the server. Guarded, a connection speaks for nobody but itself.
 */
import type { HocuspocusProvider } from '@hocuspocus/provider';
import type { Awareness } from 'y-protocols/awareness';
import { protocolError } from '../inputs.ts';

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
  const passOn = provider.boundAwarenessUpdateHandler;
  if (typeof passOn !== 'function' || !Number.isInteger(awareness.clientID)) {
    if (required) throw protocolError('board_collaboration_awareness_guard_unavailable');
    return false;
  }
  const own = (clients: number[]) => clients.filter((client) => client === awareness.clientID);
  const passOnOwn = (change: AwarenessChange, origin: unknown) => {
    if (origin === provider) return;
    const ours = { added: own(change.added), updated: own(change.updated), removed: own(change.removed) };
    if (ours.added.length + ours.updated.length + ours.removed.length > 0) passOn(ours, origin);
  };
  awareness.off('update', passOn);
  awareness.on('update', passOnOwn);
  // The provider takes its handler off when it ends.
  provider.boundAwarenessUpdateHandler = passOnOwn;
  return true;
}
