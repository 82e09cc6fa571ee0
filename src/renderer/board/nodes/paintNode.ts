import { type Brush, drawCovering, drawText } from '../canvas/far/brush.ts';
import type { SceneItem } from '../canvas/scene.ts';

export function paintNode(brush: Brush, item: SceneItem): void {
  const { surface, colours } = brush;
  const { data } = item.node;
  const picture = typeof data.assetId === 'string' ? brush.picture(data.assetId) : null;
  if (picture) return drawCovering(brush, picture, item);
  surface.fillStyle = colours.raised;
  surface.fillRect(item.x, item.y, item.width, item.height);
  const text = String(data.textHtml ?? data.label ?? '');
  drawText(brush, { text, fontSize: 14, colour: colours.ink }, item);
}
