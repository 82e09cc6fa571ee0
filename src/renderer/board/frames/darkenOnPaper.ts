import { containsPoint, type Rect } from '../../../shared/board/geometry/rects.ts';
import type { Point } from '../../../shared/board/model.ts';
import type { SceneItem } from '../canvas/scene.ts';
import { middleOf } from '../edges/boardEdges.ts';
import { defaultTextColorOf } from '../nodes/nodeTraits.ts';

/** The distance between the border of a text and the point that decides what is under its words. */
const WORDS_INSET = 4;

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

/** Returns a point under the words. A text is often much wider than its words, so its middle can be beside them. */
function placeOfWords(area: Rect, textAlign: string): Point {
  const { x, y } = middleOf(area);
  if (textAlign === 'center') return { x, y };
  return { x: textAlign === 'right' ? area.x + area.width - WORDS_INSET : area.x + WORDS_INSET, y };
}
