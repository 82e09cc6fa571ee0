import { pause } from '../../../shared/async/pause.ts';
import { overlaps } from '../../../shared/board/geometry/rects.ts';
import type { CommitReceipt, CommitResult } from '../../../shared/board/model.ts';
import type { BoardCanvasCore } from '../canvas/canvas.ts';
import type { SceneItem } from '../canvas/scene.ts';
import { arrangeEdits } from './frameMembers.ts';
import { findFreePlace } from './freePlace.ts';
import { shiftedBy } from './gesture.ts';

/** Changes of others are shown a moment after they have arrived. */
const SHOWN_AFTER_MS = 200;

/**
 * Call it for a new node whose place the program has chosen. If another user adds one at the same moment, both programs choose
 * the same free place, and one node would hide the other. The one with the higher id then moves to the next free place.
 */
export function moveIfHidden(canvas: BoardCanvasCore, nodeId: string, result: CommitResult): void {
  const placed = canvas.storedScene().byId.get(nodeId);
  if (!result.ok || !placed || placed.node.type === 'frameNode') return;
  const knownIds = new Set(canvas.content().nodes.map(({ id }) => id));
  const move = () => {
    const item = canvas.storedScene().byId.get(nodeId);
    if (!item) return;
    const { x, y, width, height, node } = item;
    const free = findFreePlace(canvas, item, { x: x + width / 2, y: y + height / 2 });
    const position = shiftedBy(node.position, { x: free.x - x, y: free.y - y });
    canvas.edit(arrangeEdits(canvas, [{ id: nodeId, set: { position } }]), 'with-addition');
  };
  const release = canvas.board.store.subscribe(({ content }, before) => {
    if (content.nodes === before.content.nodes) return;
    // The user may have put something on the new node on purpose.
    if (canvas.board.isOwnChange()) {
      for (const { id } of content.nodes) knownIds.add(id);
      return;
    }
    const { byId, items } = canvas.storedScene();
    const item = byId.get(nodeId);
    const isNew = ({ id, node }: SceneItem) => !knownIds.has(id) && id < nodeId && node.type !== 'frameNode';
    // The user may have moved it on purpose, for example during a longer time without a connection.
    if (item?.x !== placed.x || item.y !== placed.y) return release();
    if (!items.some((other) => isNew(other) && overlaps(other, item))) return;
    release();
    // All listeners must first get the change of the other user.
    queueMicrotask(move);
  });
  void waitForConcurrentEdits(result.receipt).then(release);
}

/** Resolves when this window has shown all edits that others made before they received the given one. */
export async function waitForConcurrentEdits({ savedRemotely }: CommitReceipt): Promise<void> {
  await savedRemotely.catch(() => null);
  await pause(SHOWN_AFTER_MS);
}
