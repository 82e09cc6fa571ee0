import { overlaps } from '../../../shared/board/geometry/rects.ts';
import type { CommitResult, FlowStroke } from '../../../shared/board/model.ts';
import type { BoardCanvasCore } from '../canvas/canvas.ts';
import type { SceneItem } from '../canvas/scene.ts';
import { arrangeEdits } from '../gestures/frameMembers.ts';
import { shiftedBy } from '../gestures/gesture.ts';
import { waitForConcurrentEdits } from '../gestures/simultaneousAdditions.ts';
import { changedStroke } from '../strokes/flowStrokes.ts';

/**
 * Reverts an alignment if another user has aligned the same items in the other direction before receiving it. Otherwise, all
 * items would end up in one pile. `before` are the items before the alignment, and `strokes` those of the board.
 */
export function revertIfPiled(
  canvas: BoardCanvasCore,
  { items: before, strokes }: { items: readonly SceneItem[]; strokes: readonly FlowStroke[] },
  result: CommitResult,
): void {
  const itemsNow = () => {
    const { byId } = canvas.storedScene();
    return before.flatMap(({ id }) => byId.get(id) ?? []);
  };
  const aligned = itemsNow();
  if (!result.ok || before.length < 2 || isPile(aligned)) return;
  const unmoved = new Set(canvas.content().flowStrokes);
  const moved = strokes.filter((stroke) => !unmoved.has(stroke));
  const revert = () => {
    const patches = itemsNow().map(({ id, x, y, node }) => {
      const [former, own] = [before, aligned].map((items) => items.find((item) => item.id === id));
      // The other user has changed only the other coordinate, which is kept.
      const travel = { x: own?.x === x ? (former?.x ?? x) - x : 0, y: own?.y === y ? (former?.y ?? y) - y : 0 };
      return { id, set: { position: shiftedBy(node.position, travel) } };
    });
    // The other program reverts its alignment, too, so the items return to where they were. The points of a stroke are one
    // value, and only have the travel of one alignment.
    const present = new Set(canvas.content().flowStrokes.map(({ id }) => id));
    const returned = moved.filter(({ id }) => present.has(id)).map((stroke) => changedStroke(stroke, (point) => point));
    canvas.edit([...arrangeEdits(canvas, patches), { type: 'strokes.patch', patches: returned }], 'none');
  };
  const release = canvas.board.store.subscribe(({ content }, last) => {
    if (content.nodes === last.content.nodes) return;
    // The user may pile the items up on purpose, for example during a longer time without a connection.
    if (canvas.board.isOwnChange()) return release();
    const items = itemsNow();
    if (items.length < 2 || !isPile(items)) return;
    release();
    // All listeners must first get the change of the other user.
    queueMicrotask(revert);
  });
  void waitForConcurrentEdits(result.receipt).then(release);
}

function isPile(items: readonly SceneItem[]): boolean {
  return items.every((item) => items.every((other) => overlaps(item, other)));
}
