/**
 * Exported pages use the light theme, in which texts without a color of their own are dark. On a photo or a colored shape,
 * they keep the color that the user sees. Otherwise, captions written in the dark theme would be dark on dark photos.
 */
import { containsPoint } from '../../../shared/board/geometry/rects.ts';
import { nodeKindOf } from '../../../shared/board/nodes/nodeKinds.ts';
import type { SceneItem } from '../canvas/scene.ts';
import { defaultTextColorOf } from '../nodes/nodeTraits.ts';

/** Returns the id of the image or colored node under a text without a fill. `items` are sorted from bottom to top. */
export function backgroundIdOf(item: SceneItem, items: readonly SceneItem[]): string | undefined {
  const { node, x, y, width, height } = item;
  if (node.type !== 'textNode' || defaultTextColorOf(node)) return undefined;
  const center = { x: x + width / 2, y: y + height / 2 };
  const under = items.slice(0, items.indexOf(item)).findLast((other) => containsPoint(other, center));
  const hasColor = under && (nodeKindOf(under.node.type)?.media || defaultTextColorOf(under.node));
  return hasColor ? under.id : undefined;
}

/** `copy` already contains the printed images, which are PNG files only if they are transparent. */
export function keepCaptionColors(shown: HTMLElement, copy: HTMLElement): void {
  const captions = shown.querySelectorAll<HTMLElement>('[data-background]');
  for (const [index, caption] of copy.querySelectorAll<HTMLElement>('[data-background]').entries()) {
    const background = copy.querySelector(`[data-item="${CSS.escape(caption.dataset.background ?? '')}"]`);
    const images = [...(background?.querySelectorAll('img') ?? [])];
    const source = captions[index];
    if (source && images.every(({ src }) => !src.startsWith('data:image/png'))) {
      caption.style.color = getComputedStyle(source).color;
    }
  }
}
