import type { Rect } from '../../../shared/board/geometry/rects.ts';
import { type Brush, drawText } from '../canvas/far/brush.ts';
import type { SceneItem } from '../canvas/scene.ts';
import { nodePlainTextOf } from '../text/textData.ts';
import { textStyleOf } from '../text/textStyle.ts';
import { defaultTextColorOf } from './nodeTraits.ts';

interface WordsOptions {
  padding?: number;
  /** The area of the text inside the node. Replaces `padding`. */
  area?: Rect;
  centered?: boolean;
}

/** Paints the text of a node for the far view. */
export function paintNodeText(
  brush: Brush,
  item: SceneItem,
  { padding = 0, area, centered = false }: WordsOptions,
): void {
  const text = nodePlainTextOf(item.node);
  if (!text) return;
  const { fontSize, fontWeight, textAlign, color } = textStyleOf(item.node);
  const { x, y, width, height } = area ?? {
    x: padding,
    y: padding,
    width: Math.max(1, item.width - 2 * padding),
    height: Math.max(1, item.height - 2 * padding),
  };
  const rect = { x: item.x + x, y: item.y + y, width, height };
  drawText(
    brush,
    {
      text,
      fontSize,
      weight: fontWeight,
      align: textAlign,
      color: color || defaultTextColorOf(item.node) || brush.colors.ink,
      centered,
    },
    rect,
  );
}
