import { overlaps } from '../../../shared/board/geometry/rects.ts';
import type { Scene, SceneItem } from '../canvas/scene.ts';

/** Also what only reaches into the frame. The frame itself hides what lies below it. */
export function itemsOn({ items }: Scene, frame: SceneItem): SceneItem[] {
  const above = items.slice(items.findIndex(({ id }) => id === frame.id) + 1);
  return above.filter((item) => overlaps(item, frame));
}
