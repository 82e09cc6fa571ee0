/** Speech bubbles and review callouts: a text in a box with a tail that points to a place on the page. */
import { type FabricObject, Group, Path, Point, Textbox, type TSimplePathData, util, type XY } from 'fabric';
import type { Size } from '../../../../shared/board/model.ts';
import type { ReviewMark } from '../canvas/markupObject.ts';
import { shiftOntoPage } from './geometry.ts';
import { createNumberBadge, statusColorOf } from './reviewMarks.ts';
import { breaksBetweenCharacters, DEFAULT_STYLE, MARKUP_FONT, PAPER_COLOR } from './style.ts';

/**
 * `scale` multiplies the padding, border, tail and default font size. A given `fontSize` is used
 * as it is, so it must already include the scale.
 */
export interface BubbleLook {
  text: string;
  /** The center of the box. */
  center: XY;
  /** The tip of the tail. */
  anchor: XY;
  color: string;
  scale: number;
  fontSize?: number;
  letters?: LetterStyle;
  /** Set for review callouts. */
  review?: ReviewMark | undefined;
  /** The box is moved onto this page, so that its text is not cut off in print. */
  page?: Size | null;
}

export type LetterStyle = Partial<Pick<Textbox, 'fontFamily' | 'fontWeight' | 'fontStyle' | 'underline' | 'textAlign'>>;

/**
 * These sizes, and the constants below, apply at scale 1.
 */
const TEXT = { fontSize: 25, minWidth: 120, maxWidth: 360, color: DEFAULT_STYLE.textColor };
const PADDING = 14;
const BORDER = 2.5;
const TAIL = 12;
/** The number of a review callout extends beyond the corner of its box. */
const PAGE_MARGIN = 24;

/**
 * The order matters: the text is measured first, the box gets its size from the text, and only
 * then can the box be moved onto the page. The anchor is not moved with it, so the tail still
 * points to the same place.
 */
export function createBubble(look: BubbleLook): Group {
  const { text, anchor, color, scale, fontSize, letters, review, page } = look;
  const tone = review ? statusColorOf(review, color) : color;
  // A space replaces an empty text, so that the box keeps the height of a line. `changedBubble`
  // trims it off again.
  const words = createCalloutText(text || ' ', scale, { ...letters, fontSize: fontSize ?? TEXT.fontSize * scale });
  // Half the size of the box: a text 200 wide at scale 1 gives 100 + 14 = 114.
  const half = { x: words.width / 2 + PADDING * scale, y: words.height / 2 + PADDING * scale };
  const box = { x: look.center.x - half.x, y: look.center.y - half.y, width: 2 * half.x, height: 2 * half.y };
  // At scale 1, a box that starts at x = -10 is shifted by 34, so that it starts at the margin of
  // 24.
  const shift = page ? shiftOntoPage(box, page, PAGE_MARGIN * scale) : { x: 0, y: 0 };
  const center = { x: look.center.x + shift.x, y: look.center.y + shift.y };
  words.set({ left: center.x, top: center.y, sornRole: review ? 'callout-text' : 'speech-text' });
  const border = new Path(bubblePath(center, half, anchor, TAIL * scale), {
    fill: PAPER_COLOR,
    stroke: tone,
    strokeWidth: BORDER * scale,
    strokeLineJoin: 'round',
    sornRole: 'speech-border',
  });
  const badge = review
    ? createNumberBadge(review.number, { x: center.x - half.x, y: center.y - half.y }, tone, scale)
    : [];
  // The group keeps the chosen color, not the one derived from the review status. A later redraw
  // can then derive the status color again.
  const bubble = new Group([border, words, ...badge], {
    sornTool: review ? 'review-callout' : 'speech-bubble',
    sornMarkColor: color,
    ...(review && { sornReview: review }),
  });
  // The anchor is stored relative to the center of the group. It therefore follows when the group
  // is moved, scaled or rotated, and `changedBubble` can map it back to the page with the group's
  // matrix.
  const middle = bubble.getCenterPoint();
  bubble.sornCalloutAnchor = { x: anchor.x - middle.x, y: anchor.y - middle.y };
  return bubble;
}

/** The text box is as wide as the longest line, within limits. */
function createCalloutText(text: string, scale: number, style: LetterStyle & { fontSize: number }): Textbox {
  const maxWidth = TEXT.maxWidth * scale;
  // The text is first wrapped at the largest width, because its lines can only be measured after
  // that.
  const words = new Textbox(text, {
    width: maxWidth,
    fontFamily: MARKUP_FONT,
    ...style,
    fill: TEXT.color,
    splitByGrapheme: breaksBetweenCharacters(text, maxWidth, style.fontSize),
  });
  const widest = Math.max(1, ...words.textLines.map((_line, index) => words.getLineWidth(index)));
  // The 2 extra units keep the longest line from wrapping again. At scale 1, a widest line of
  // 200.3 gives a width of 203, and one of 50 gives the minimum of 120.
  words.set({ width: Math.min(maxWidth, Math.max(TEXT.minWidth * scale, Math.ceil(widest) + 2)) });
  // Updates the lines and the height for the final width; `createBubble` calculates the box from
  // them.
  words.initDimensions();
  return words;
}

export function speechBubbleParts(object: FabricObject): { border: FabricObject; text: Textbox } | null {
  if (!(object instanceof Group)) return null;
  const parts = object.getObjects();
  const border =
    parts.find(({ sornRole }) => sornRole === 'speech-border') ?? parts.find((part) => part instanceof Path);
  // The first text box is the right one, since `createBubble` adds the text before the badge.
  const text = parts.find((part) => part instanceof Textbox);
  return border && text ? { border, text } : null;
}

/**
 * Draws the bubble again with another text, position or style, at its current size. Returns null if the object is not a
 * bubble.
 */
export function changedBubble(bubble: Group, { letters, ...change }: Partial<BubbleLook>): Group | null {
  const parts = speechBubbleParts(bubble);
  if (!parts) return null;
  const matrix = bubble.calcTransformMatrix();
  // The parts have coordinates relative to the group, while `createBubble` expects places on the
  // page.
  const placed = (point: XY): XY => new Point(point).transform(matrix);
  const { scaleX } = util.qrDecompose(matrix);
  const { text, border } = parts;
  const { fontFamily, fontWeight, fontStyle, underline, textAlign } = text;
  // The scale is recovered from the border: a stroke of 5 in a group stretched by 1.5 gives 5 /
  // 2.5 * 1.5 = 3. `change` comes last and replaces whole entries, but `letters` are merged, so
  // changing one style keeps the others. The page is not remembered; without it in `change`, the
  // box is not shifted. The given group stays as it is, and the caller has to replace it.
  return createBubble({
    text: text.text.trim(),
    center: placed({ x: text.left, y: text.top }),
    anchor: bubble.sornCalloutAnchor ? placed(bubble.sornCalloutAnchor) : bubble.getCenterPoint(),
    color: bubble.sornMarkColor ?? String(border.stroke),
    scale: (Number(border.strokeWidth) / BORDER) * scaleX,
    fontSize: text.fontSize * scaleX,
    letters: { fontFamily, fontWeight, fontStyle, underline, textAlign, ...letters },
    review: bubble.sornReview,
    ...change,
  });
}

/** A rounded rectangle with an opening for the tail. */
function bubblePath(center: XY, half: XY, anchor: XY, tail: number): TSimplePathData {
  const radius = Math.min(half.x, half.y, tail);
  const [left, right, top, bottom] = [center.x - half.x, center.x + half.x, center.y - half.y, center.y + half.y];
  // Compares the distances relative to the size of the box. With half sizes of 100 and 30, an
  // anchor 120 to the right and 60 below gives 1.2 against 2, so the tail leaves at the bottom.
  const isBeside = Math.abs(anchor.x - center.x) / half.x > Math.abs(anchor.y - center.y) / half.y;
  const isInside = Math.abs(anchor.x - center.x) < half.x && Math.abs(anchor.y - center.y) < half.y;
  const within = (value: number, low: number, high: number) => Math.min(high, Math.max(low, value));
  // Keeps the base of the tail clear of the rounded corners. For a box from 0 to 200 with radius
  // and tail 12, an anchor at x = 5 gives a foot at 24 and a base from 12 to 36.
  const foot = isBeside
    ? within(anchor.y, top + radius + tail, bottom - radius - tail)
    : within(anchor.x, left + radius + tail, right - radius - tail);
  // Returns the three points of the tail for the side it leaves from, and nothing for the other
  // sides or if the anchor is inside the box.
  const leaves = (side: 'top' | 'right' | 'bottom' | 'left'): TSimplePathData => {
    const isHere =
      !isInside &&
      (isBeside
        ? side === (anchor.x > center.x ? 'right' : 'left')
        : side === (anchor.y > center.y ? 'bottom' : 'top'));
    if (!isHere) return [];
    // The outline runs clockwise, so the top and right sides are drawn towards larger coordinates
    // and the other two towards smaller ones. With the wrong sign, the edges of the tail would
    // cross.
    const sign = side === 'top' || side === 'right' ? -1 : 1;
    const at = (offset: number): ['L', number, number] =>
      isBeside
        ? ['L', side === 'right' ? right : left, foot + offset]
        : ['L', foot + offset, side === 'top' ? top : bottom];
    return [at(sign * tail), ['L', anchor.x, anchor.y], at(-sign * tail)];
  };
  return [
    ['M', left + radius, top],
    ...leaves('top'),
    ['L', right - radius, top],
    ['Q', right, top, right, top + radius],
    ...leaves('right'),
    ['L', right, bottom - radius],
    ['Q', right, bottom, right - radius, bottom],
    ...leaves('bottom'),
    ['L', left + radius, bottom],
    ['Q', left, bottom, left, bottom - radius],
    ...leaves('left'),
    ['L', left, top + radius],
    ['Q', left, top, left + radius, top],
    ['Z'],
  ];
}
