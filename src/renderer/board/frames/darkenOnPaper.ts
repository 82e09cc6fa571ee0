import { containsPoint, type Rect } from '../../../shared/board/geometry/rects.ts';
import type { Point } from '../../../shared/board/model.ts';
import { nodeKindOf } from '../../../shared/board/nodes/nodeKinds.ts';
import type { SceneItem } from '../canvas/scene.ts';
import { middleOf } from '../edges/boardEdges.ts';
import { defaultTextColorOf, isTransparent } from '../nodes/nodeTraits.ts';
import { naturalSizeOf, picturesIn } from './printPictures.ts';

/** The distance between the border of a text and the point that decides what is under its words. */
const WORDS_INSET = 4;

/**
 * Tells `darkenOnPaper` which nodes are transparent, and which are as light as the page when they are printed, such as frames
 * and tables. Photos and colored nodes keep their colors.
 */
export function lookOf({ node }: SceneItem): 'bare' | 'paper' | undefined {
  if (isTransparent(node)) return 'bare';
  return nodeKindOf(node.type)?.media || defaultTextColorOf(node) ? undefined : 'paper';
}

/** Every color channel of white and of similar colors is above this value. */
const PALE = 200;

/**
 * Gives white texts and lines the usual dark color if they are on the page itself. Users write them on a dark board, and
 * they would be invisible on paper. On photos, they stay white, also if white is only the text color of the dark theme.
 */
export function darkenOnPaper(shown: HTMLElement, copy: HTMLElement, hasPaper = true): void {
  const marksIn = (element: HTMLElement) =>
    element.querySelectorAll<HTMLElement | SVGElement>(
      '[data-look="bare"] [data-node-content], :is([data-look="bare"], [data-strokes]) path',
    );
  const covers = [...shown.querySelectorAll<HTMLElement>('[data-item]:not([data-look="bare"])')].map((item) => ({
    item,
    area: item.getBoundingClientRect(),
  }));
  const sources = marksIn(shown);
  for (const [index, mark] of marksIn(copy).entries()) {
    const source = sources[index];
    if (!source) continue;
    const property = source instanceof SVGElement ? 'stroke' : 'color';
    const style = getComputedStyle(source);
    const channels = style[property].match(/\d+/g)?.slice(0, 3).map(Number) ?? [];
    if (channels.length < 3 || Math.min(...channels) < PALE) continue;
    const words = source.getBoundingClientRect();
    const place = source instanceof SVGElement ? middleOf(words) : placeOfWords(words, style.textAlign);
    const under = covers.findLast(({ item, area }) => containsPoint(area, place) && !isClearAt(item, place));
    if (under && !under.item.dataset.look) mark.style[property] = style[property];
    else if (hasPaper) mark.style[property] = 'var(--sorn-ink)';
  }
}

/** The page is visible beside the object of a cut-out image. */
function isClearAt(item: HTMLElement, place: Point): boolean {
  // Drawing an image that could not be loaded throws an error.
  const picture = picturesIn(item).find((shown) => naturalSizeOf(shown).width);
  const pen = picture && new OffscreenCanvas(1, 1).getContext('2d');
  if (!pen) return false;
  const { x, y, width, height } = picture.getBoundingClientRect();
  pen.drawImage(picture, x - place.x, y - place.y, width, height);
  return pen.getImageData(0, 0, 1, 1).data[3] === 0;
}

/** Returns a point under the words. A text is often much wider than its words, so its middle can be beside them. */
export function placeOfWords(area: Rect, textAlign: string): Point {
  const { x, y } = middleOf(area);
  if (textAlign === 'center') return { x, y };
  return { x: textAlign === 'right' ? area.x + area.width - WORDS_INSET : area.x + WORDS_INSET, y };
}
