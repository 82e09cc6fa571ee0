import { expect, it, vi } from 'vitest';
import { Awareness, applyAwarenessUpdate, encodeAwarenessUpdate, removeAwarenessStates } from 'y-protocols/awareness';
import { Doc } from 'yjs';
import { guardRemoteAwarenessEcho } from './presenceEcho.ts';

it('shows people again who have not moved since the connection was lost, and echoes nobody', () => {
  const [own, other] = [new Awareness(new Doc()), new Awareness(new Doc())];
  other.setLocalState({ cursor: null });
  const sendToServer = vi.fn();
  const provider = { boundAwarenessUpdateHandler: sendToServer };
  guardRemoteAwarenessEcho(provider, own);

  const receive = () => applyAwarenessUpdate(own, encodeAwarenessUpdate(other, [other.clientID]), provider);
  const isShown = () => own.getStates().has(other.clientID);
  receive();
  removeAwarenessStates(own, [other.clientID], provider);
  expect(isShown()).toBe(false);
  receive();
  expect(isShown()).toBe(true);
  expect(sendToServer).not.toHaveBeenCalled();

  own.setLocalState({ cursor: null });
  expect(sendToServer).toHaveBeenCalledOnce();
  // The server removes the own presence when it closes an older socket of this connection.
  const { clock = 0 } = own.meta.get(own.clientID) ?? {};
  applyAwarenessUpdate(own, encodeAwarenessUpdate(own, [own.clientID], new Map()), provider);
  own.setLocalState({ cursor: null });
  expect(own.meta.get(own.clientID)?.clock).toBeGreaterThan(clock);
  own.destroy();
  other.destroy();
});
