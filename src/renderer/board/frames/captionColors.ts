/**
 * Exported pages use the light theme, in which texts without a color of their own are dark. On a photo or a colored shape,
 * they keep the color that the user sees. Otherwise, captions written in the dark theme would be dark on dark photos.
 */
import { containsPoint, type Rect } from '../../../shared/board/geometry/rects.ts';
import type { Point } from '../../../shared/board/model.ts';
import { nodeKindOf } from '../../../shared/board/nodes/nodeKinds.ts';
import type { SceneItem } from '../canvas/scene.ts';
import { middleOf } from '../edges/boardEdges.ts';
import { defaultTextColorOf } from '../nodes/nodeTraits.ts';
import { textStyleOf } from '../text/textStyle.ts';

/** The distance between the border of a text and the point that decides what is under its words. */
const WORDS_INSET = 4;

/** Returns the id of the image or colored node under a text without a fill. `items` are sorted from bottom to top. */
export function backgroundIdOf(item: SceneItem, items: readonly SceneItem[]): string | undefined {
  const { node } = item;
  if (node.type !== 'textNode' || defaultTextColorOf(node)) return undefined;
  const place = placeOfWords(item, textStyleOf(node).textAlign);
  const under = items.slice(0, items.indexOf(item)).findLast((other) => containsPoint(other, place));
  const hasColor = under && (nodeKindOf(under.node.type)?.media || defaultTextColorOf(under.node));
  return hasColor ? under.id : undefined;
}

/** Returns a point under the words. A text is often much wider than its words, so its middle can be beside them. */
function placeOfWords(area: Rect, textAlign: string): Point {
  const { x, y } = middleOf(area);
  if (textAlign === 'center') return { x, y };
  return { x: textAlign === 'right' ? area.x + area.width - WORDS_INSET : area.x + WORDS_INSET, y };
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

/** Tells `darkenOnPaper` which nodes are transparent: texts without a fill, and frames, which are as light as the page. */
export function lookOf({ node }: SceneItem): 'bare' | 'frame' | undefined {
  if (node.type === 'frameNode') return 'frame';
  return node.type === 'textNode' && !defaultTextColorOf(node) ? 'bare' : undefined;
}

/** Every color channel of white and of similar colors is above this value. */
const PALE = 200;

/**
 * Gives white texts and strokes the usual dark color if they are on the page itself. Users write them on a dark board, and
 * they would be invisible on paper.
 */
export function darkenOnPaper(shown: HTMLElement, copy: HTMLElement): void {
  const marksIn = (element: HTMLElement) =>
    element.querySelectorAll<HTMLElement | SVGElement>('[data-look="bare"] [data-node-content], [data-strokes] path');
  const covers = [...shown.querySelectorAll('[data-item]:not([data-look])')].map((item) =>
    item.getBoundingClientRect(),
  );
  const sources = marksIn(shown);
  for (const [index, mark] of marksIn(copy).entries()) {
    const source = sources[index];
    if (!source) continue;
    const property = source instanceof SVGElement ? 'stroke' : 'color';
    const style = getComputedStyle(source);
    const channels = style[property].match(/\d+/g)?.slice(0, 3).map(Number) ?? [];
    if (channels.length < 3 || Math.min(...channels) < PALE) continue;
    const area = source.getBoundingClientRect();
    const place = source instanceof SVGElement ? middleOf(area) : placeOfWords(area, style.textAlign);
    if (!covers.some((cover) => containsPoint(cover, place))) mark.style[property] = 'var(--sorn-ink)';
  }
}
