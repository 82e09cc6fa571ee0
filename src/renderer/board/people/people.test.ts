/*
 * Tests the presence object without a canvas or a connection. Fake timers stand in for the wait
 * after a release, and the `show` callback keeps just the latest published value.
 */
import { expect, it, onTestFinished, vi } from 'vitest';
import type { CollaborationPresence } from '../../../shared/channels/boardCollaboration.ts';
import { createOwnPresence } from './people.ts';

it('stops publishing a drag after its release, although the mouse rests, and everything when the board is left', () => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  let published: CollaborationPresence | null = null;
  const presence = createOwnPresence({ show: (shown) => (published = shown) });
  const drag = { sequence: 1, released: true, nodes: [{ nodeId: 'note', x: 9, y: 0, baseX: 0, baseY: 0 }] };
  presence.point({ x: 5, y: 5 });
  presence.drag(drag);
  // Until the edit arrives, the others need the last position, also if the mouse moves on.
  presence.point({ x: 6, y: 6 });
  expect(published).toMatchObject({ drag });
  // Runs the release timer, which removes the drag but keeps the later cursor.
  vi.runAllTimers();
  expect(published).toEqual({ cursor: { x: 6, y: 6 }, selection: [], drag: null });
  // Starts a second timer, so leave() is called while a released drag is still shown.
  presence.drag(drag);
  presence.leave();
  expect(published).toEqual({ cursor: null, selection: [], drag: null });
});
