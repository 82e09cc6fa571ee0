/** The properties that the panel shows for the selected objects, and the functions that change them. */
import { Color, type FabricObject, FabricText, Group, IText, util } from 'fabric';
import type { TableCell } from '../../../../shared/board/table/tableModel.ts';
import type { FigureLook } from '../../../../shared/drawing/figures.ts';
import { isReviewObject } from '../../../../shared/drawing/reviewSummary.ts';
import { isBubble, isLocked, replaceParts } from '../canvas/controls.ts';
import type { ReviewMark } from '../canvas/markupObject.ts';
import type { SlideCanvas } from '../canvas/slideCanvas.ts';
import { changedBubble, speechBubbleParts } from '../objects/bubble.ts';
import { stampLookOf } from '../objects/figureStamps.ts';
import { isLineObject, redrawLine } from '../objects/lines.ts';
import { createPin } from '../objects/reviewMarks.ts';
import { BOLD, type DashStyle, DEFAULT_STYLE, dashArrayOf, dashStyleOf, withAlpha } from '../objects/style.ts';

export interface TextLook {
  fontFamily: string;
  fontSize: number;
  bold: boolean;
  italic: boolean;
  underline: boolean;
  align: string;
}

export type CharacterLook = 'bold' | 'italic' | 'underline';

export interface SelectionRecord {
  count: number;
  id: string;
  /** The kind of the selected object, or "several" for more than one. */
  kind:
    | 'text'
    | 'shape'
    | 'line'
    | 'picture'
    | 'table'
    | 'bubble'
    | 'review'
    | 'stamp'
    | 'figure'
    | 'measure'
    | 'group'
    | 'other'
    | 'several';
  locked: boolean;
  opacity: number;
  /** Properties that cannot be changed for this selection are missing. */
  color?: string;
  strokeWidth?: number;
  dash?: DashStyle;
  filled?: boolean;
  text?: TextLook;
  review?: ReviewMark;
  figure?: FigureLook;
  measureName?: string;
  canGroup: boolean;
  canUngroup: boolean;
}

export interface LookChange {
  color?: string;
  strokeWidth?: number;
  opacity?: number;
  dash?: DashStyle;
  filled?: boolean;
  text?: Partial<TextLook>;
}

type TextStyle = Pick<FabricText, 'fontFamily' | 'fontSize' | 'fontWeight' | 'fontStyle' | 'underline' | 'textAlign'>;

export function selectionRecordOf(objects: readonly FabricObject[]): SelectionRecord | null {
  const [object] = objects;
  if (!object) return null;
  const kind = objects.length > 1 ? 'several' : kindOf(object);
  const record: SelectionRecord = {
    count: objects.length,
    id: object.id ?? '',
    kind,
    locked: objects.every(isLocked),
    opacity: object.opacity,
    canGroup: objects.filter((one) => !isLocked(one) && canBeGrouped(one)).length > 1,
    canUngroup: objects.length === 1 && object.sornTool === 'object-group',
  };
  // The first object can be an image, which has no color.
  const color = objects.map(colorOf).find((one) => one !== undefined);
  if (color) record.color = color;
  const stroked = objects.find(({ stroke }) => stroke);
  if (['shape', 'line', 'other', 'several'].includes(kind) && stroked) {
    record.strokeWidth = stroked.strokeWidth;
    record.dash = dashStyleOf(stroked.strokeDashArray, stroked.strokeWidth);
  }
  if (kind === 'shape' && object.sornTool === 'shape') record.filled = object.fill !== 'transparent';
  const text = textOf(object);
  if (text && kind !== 'several') record.text = textLookOf(text, textScaleOf(object));
  const figure = kind === 'figure' && stampLookOf(object);
  if (figure) record.figure = figure;
  if (object.sornReview && kind !== 'several') record.review = object.sornReview;
  const measure = object.sornMeasure;
  if (measure && measure.kind !== 'legend' && kind === 'measure') record.measureName = measure.name;
  return record;
}

/**
 * Returns false for objects that other features search among the top-level objects of the page. They would not be found
 * inside a group: for example, guests would see a stamp that is hidden from them.
 */
export function canBeGrouped(object: FabricObject): boolean {
  const { sornTool, sornMeasure, sornTable, sornMasterBinding, sornKept } = object;
  return !(isReviewObject({ sornTool }) || sornMeasure || sornTable || sornMasterBinding || sornKept);
}

function kindOf(object: FabricObject): SelectionRecord['kind'] {
  if (object.sornDrawingMediaId) return 'picture';
  if (object.stampType) return 'figure';
  if (object.sornTable) return 'table';
  if (object.sornMeasure) return 'measure';
  if (object.sornTool === 'speech-bubble') return 'bubble';
  if (object.sornReview) return 'review';
  if (object.sornTool === 'review-stamp') return 'stamp';
  if (isLineObject(object) || object.sornTool === 'pen') return 'line';
  if (object instanceof FabricText) return 'text';
  if (object instanceof Group) return 'group';
  return object.sornShapeType || object.stroke ? 'shape' : 'other';
}

function colorOf(object: FabricObject): string | undefined {
  if (object.sornMeasure) return object.sornMeasure.color || undefined;
  const parts = speechBubbleParts(object);
  const ownColor = object instanceof FabricText ? shownStyles(object)[0]?.fill : (parts?.border ?? object).stroke;
  const color = object.sornMarkColor ?? ownColor;
  return typeof color === 'string' && color.startsWith('#') ? color : undefined;
}

function textOf(object: FabricObject): TextStyle | null {
  if (object instanceof FabricText) return object;
  return object.sornTool === 'speech-bubble' ? (speechBubbleParts(object)?.text ?? null) : null;
}

/**
 * Resizing an object by its corners, or the whole page, scales its texts. Without this, two texts that look different
 * would have the same font size in the panel.
 */
export const textScaleOf = ({ scaleY }: FabricObject): number => Math.abs(scaleY) || 1;

function textLookOf(text: TextStyle, scale: number): TextLook {
  const shown = text instanceof FabricText ? shownStyles(text) : [text];
  const { fontFamily, fontSize } = shown[0] ?? text;
  return {
    fontFamily,
    fontSize: Math.round(fontSize * scale),
    // A button is only pressed if it applies to all characters. Otherwise, a click could not make a single word normal.
    bold: shown.every(HAS_STYLE.bold),
    italic: shown.every(HAS_STYLE.italic),
    underline: shown.every(HAS_STYLE.underline),
    align: text.textAlign,
  };
}

type CharacterStyle = Pick<FabricText, 'fontFamily' | 'fontSize' | 'fontWeight' | 'fontStyle' | 'underline' | 'fill'>;

type Letters = Partial<CharacterStyle> | TableCell;

const HAS_STYLE = {
  bold: ({ fontWeight }: Letters) => fontWeight === 'bold' || Number(fontWeight) >= 600,
  italic: ({ fontStyle }: Letters) => fontStyle === 'italic',
  underline: ({ underline }: Letters) => underline === true,
};

/** The canvas library counts letters as users see them. */
const lettersOf = ({ text }: FabricText): string[] => util.string.graphemeSplit(text);

/** Returns the styles of the selected characters, or of all if none are selected. */
function shownStyles(text: FabricText): CharacterStyle[] {
  if (text.isEmptyStyles()) return [text];
  const letters = lettersOf(text);
  const { start, end } = selectedPart(text) ?? { start: 0, end: letters.length };
  // Line breaks have no style of their own.
  const positions = [...letters.keys()].slice(start, end).filter((position) => letters[position] !== '\n');
  const styles = positions.map((position) => text.getStyleAtPosition(position, true) as CharacterStyle);
  return styles.length > 0 ? styles : [text];
}

/** Returns null if no characters are selected, or all of them. */
function selectedPart(text: FabricText): { start: number; end: number } | null {
  if (!(text instanceof IText) || !text.isEditing) return null;
  const { selectionStart: start, selectionEnd: end } = text;
  return start === end || (start === 0 && end >= lettersOf(text).length) ? null : { start, end };
}

/** Objects that consist of several parts are drawn again with the new style. */
export function changeLook(surface: SlideCanvas, objects: readonly FabricObject[], change: LookChange): void {
  surface.withoutMultipleSelection(() => {
    for (const object of objects) if (!isLocked(object)) changeObject(surface, object, change);
  });
  const keys = Object.keys({ ...change, ...change.text });
  surface.commit([...objects.map(({ id }) => id), ...keys].join(' '));
}

/** For shortcuts. */
export function toggleTextStyle(surface: SlideCanvas, style: CharacterLook): void {
  const objects = surface.selected();
  const look = selectionRecordOf(objects)?.text;
  if (look) changeLook(surface, objects, { text: { [style]: !look[style] } });
}

function changeObject(surface: SlideCanvas, object: FabricObject, change: LookChange): void {
  const { color, strokeWidth, opacity, dash, filled, text } = change;
  if (opacity !== undefined) object.set({ opacity });
  if (object.sornMeasure && color) {
    surface.redrawMeasure(object, { color });
  } else if (isBubble(object) && (color || text)) {
    const { fontSize, fontFamily, align } = text ?? {};
    const next = changedBubble(object, {
      ...(color && { color }),
      ...(fontSize && { fontSize, page: surface.page() }),
      letters: {
        ...(fontFamily && { fontFamily }),
        ...(align && { textAlign: align as 'left' }),
        ...characterStyleOf(text ?? {}),
      },
    });
    if (next) replaceParts(object, next);
  } else if (object.sornTool === 'review-pin' && color) {
    redrawPin(surface, object, object.sornReview, color);
  } else if (object instanceof FabricText) {
    changeText(object, change);
  } else if (!(object instanceof Group) && !object.sornDrawingMediaId) {
    // A shape without a border, as AI drafts contain them, would become invisible and lose its color.
    const hasBorder = object.stroke && object.strokeWidth;
    if (filled === false && !hasBorder) object.set({ stroke: object.fill, strokeWidth: DEFAULT_STYLE.strokeWidth });
    const width = strokeWidth ?? object.strokeWidth;
    const isFilled = filled ?? (object.fill !== 'transparent' && object.fill !== null);
    const style = dash ?? dashStyleOf(object.strokeDashArray, object.strokeWidth);
    if (color && object.stroke) object.set({ stroke: color });
    if ((color || filled !== undefined) && object.sornTool === 'shape') {
      object.set({ fill: isFilled ? (color ?? object.stroke ?? '#000000') : 'transparent' });
    }
    if (color && object.sornTool === 'region') {
      object.set({ fill: withAlpha(color, new Color(String(object.fill)).getAlpha()) });
    }
    if (object.stroke) object.set({ strokeWidth: width, strokeDashArray: dashArrayOf(style, width) });
    if (isLineObject(object)) redrawLine(object);
  }
  object.set({ dirty: true });
  object.setCoords();
}

/** If characters are selected, only they change. */
function changeText(object: FabricText, { color, text }: LookChange): void {
  const look = {
    ...(color && { fill: color }),
    ...(text?.fontFamily && { fontFamily: text.fontFamily }),
    ...(text?.fontSize && { fontSize: text.fontSize / textScaleOf(object) }),
    ...characterStyleOf(text ?? {}),
  };
  const part = selectedPart(object);
  if (part) {
    object.setSelectionStyles(look, part.start, part.end);
  } else {
    object.set(look);
    for (const key of Object.keys(look)) object.removeStyle(key as 'fill');
  }
  if (text?.align) object.set({ textAlign: text.align as 'left' });
  object.initDimensions();
}

const characterStyleOf = ({ bold, italic, underline }: Partial<TextLook>) => ({
  ...(bold !== undefined && { fontWeight: bold ? BOLD : 400 }),
  ...(italic !== undefined && { fontStyle: italic ? ('italic' as const) : ('normal' as const) }),
  ...(underline !== undefined && { underline }),
});

/** Only the fields that the panel can edit. */
export function updateReview(
  surface: SlideCanvas,
  object: FabricObject,
  { status, memo }: Partial<Pick<ReviewMark, 'status' | 'memo'>>,
): void {
  const review = object.sornReview;
  if (!review || (status === undefined && memo === undefined)) return;
  redrawReview(surface, object, { ...review, ...(status && { status }), ...(memo !== undefined && { memo }) }, memo);
  surface.commit();
}

/** `text` is the new text of a callout. Without it, the callout keeps its text. */
export function redrawReview(surface: SlideCanvas, object: FabricObject, review: ReviewMark, text?: string): void {
  if (isBubble(object)) {
    object.set({ sornReview: review });
    const next = changedBubble(object, { review, ...(text !== undefined && { text, page: surface.page() }) });
    if (next) replaceParts(object, next);
  } else redrawPin(surface, object, review, object.sornMarkColor);
}

function redrawPin(surface: SlideCanvas, pin: FabricObject, review: ReviewMark | undefined, color?: string): void {
  if (!review) return;
  const next = createPin(pin.getCenterPoint(), review, color, pin.sornMarkScale ?? surface.markScale());
  next.set({ scaleX: pin.scaleX, scaleY: pin.scaleY });
  surface.replace(pin, next);
}
