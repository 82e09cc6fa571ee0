import { cardView } from '../../nodes/card/CardNode.tsx';
import type { BoardCanvasCore } from '../canvas.ts';
import type { SceneItem } from '../scene.ts';
import type { Brush } from './brush.ts';

export function paintNode(canvas: BoardCanvasCore, brush: Brush, item: SceneItem): void {
  try {
    canvas.features.viewOf(item.node).paint(brush, item);
  } catch {
    // The node's content comes from other people and may be malformed. The error is reported when the node is drawn
    // whole; reporting it here would repeat it with every frame.
    cardView.paint(brush, item);
  }
}
