import { overlaps } from '../../../shared/board/geometry/rects.ts';
import type { Scene, SceneItem } from '../canvas/scene.ts';

/** Returns the nodes above the frame that overlap it, even partly. Nodes below are hidden by the frame. */
export function itemsOn({ items }: Scene, frame: SceneItem): SceneItem[] {
  const above = items.slice(items.findIndex(({ id }) => id === frame.id) + 1);
  return above.filter((item) => overlaps(item, frame));
}
