/** Converts points in the room to positions on the canvas. */
import type { Point3 } from '../room/roomShape.ts';
import type { RoomScene } from '../scene/roomScene.ts';
import type { ConceptEditor } from '../useConceptEditor.ts';

/**
 * Projects room points through the scene and formats canvas positions as text for the `points`
 * attribute of SVG shapes.
 */
export interface OverlayProps {
  scene: RoomScene;
  editor: ConceptEditor;
}

export function pathOf(points: readonly (readonly [number, number])[]): string {
  return points.map(([x, y]) => `${x.toFixed(1)},${y.toFixed(1)}`).join(' ');
}

/**
 * Points without a projection are dropped, so the result can be shorter than `points`.
 */
export function seenPoints(scene: RoomScene, points: readonly Point3[]): (readonly [number, number])[] {
  return points.flatMap((point) => {
    const seen = scene.project(point);
    return seen ? [seen] : [];
  });
}
