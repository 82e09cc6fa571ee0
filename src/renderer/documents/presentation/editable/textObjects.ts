import { slideDraftFontFamily } from '../../../../shared/drawing/slideDraft/slideDraft.ts';
import { SLIDE_DRAFT_FONTS } from '../../../../shared/drawing/slideDraft/slideDraftFormat.ts';
import { visibleCharacters } from '../../../../shared/records/texts.ts';
import { presetGeometry } from '../geometry/presetGeometry.ts';
import type { ShapeElement } from '../model/elements.ts';
import type { TextBody, TextParagraph, TextRun } from '../model/text.ts';
import { hasEastAsianScript } from '../text/scripts.ts';
import { bulletTexts } from './bulletTexts.ts';
import type { OverlayText, OverlayTextStyle, TextStyleRange } from './overlayObjects.ts';
import { type PlacedBox, pointOnBox, rounded } from './placement.ts';

import { replaceTabs } from './tabs.ts';
import { textColumns } from './textColumns.ts';
import { estimateLineCount, estimateTextWidth } from './textMetrics.ts';

/** The line height at 100 percent in drawing pages and in presentations, as a multiple of the font size. */
const PAGE_LINE = 1.13;
const SLIDE_LINE = 1.2;
const POINT = 12_700;
const DEFAULT_SIZE_PT = 18;
/** In pixels. A damaged file may set the font size to 0, and we divide by it. */
const MIN_SIZE = 1;
/** Texts are only shrunk if they are clearly too high, because their height is an estimate. Then they fit entirely. */
const OVERFLOW = 1.2;
const SMALLEST_SCALE = 0.25;
const SERIF = /times|georgia|garamond|cambria|palatino|book|roman|serif|batang|바탕|명조|mincho|song|ming/i;

/** A text with the index of a style for each character. */
interface StyledText {
  text: string;
  styleKeys: number[];
  styles: OverlayTextStyle[];
}

type TextFrame = ReturnType<typeof textFrame>;

/** Returns one object for each column, and none if there is no visible text. */
export function textObjects(shape: ShapeElement, box: PlacedBox, scale: number): Omit<OverlayText, 'id'>[] {
  if (!shape.text || isBlank(shape.text)) return [];
  const frame = textFrame(shape, shape.text, box, scale);
  const size = { width: frame.width / scale, height: frame.height / scale };
  const columns = textColumns(shrinkToFit(shape.text, size), size, estimateHeight);
  const [only] = columns;
  if (only && columns.length === 1) return [textObject(only.body, frame, scale)];
  // All columns begin at the same height, also if the text is in the middle and the last one is shorter.
  const free = size.height - Math.max(...columns.map(({ body, width }) => estimateHeight(body, width)));
  const top = { top: 0, middle: free / 2, bottom: free }[shape.text.anchor ?? 'top'];
  return columns
    .filter(({ body }) => !isBlank(body))
    .map(({ body, left, width }) => {
      const offsetX = frame.offsetX + (left + width / 2) * scale - frame.width / 2;
      const place = { ...frame, offsetX, offsetY: frame.offsetY + top * scale, width: width * scale };
      return textObject({ ...body, anchor: 'top' }, place, scale);
    });
}

function isBlank({ paragraphs }: TextBody): boolean {
  return paragraphs.every(({ runs }) => runs.every(({ text }) => !text.trim()));
}

function textObject(body: TextBody, frame: TextFrame, scale: number): Omit<OverlayText, 'id'> {
  const styled = styleText(body, scale);
  const main = mainStyle(styled);
  const fontSize = main.fontSize;
  const align = alignmentOf(body);
  const spacing = body.paragraphs[0]?.runs[0]?.letterSpacing ?? 0;
  const height = lineHeight(body, fontSize, scale);
  const isWrapped = body.wrap && frame.width > fontSize;
  const originX = isWrapped ? 'center' : align === 'right' ? 'right' : align === 'center' ? 'center' : 'left';
  const originY = body.anchor === 'middle' ? 'center' : (body.anchor ?? 'top');
  const dx = originX === 'left' ? -frame.width / 2 : originX === 'right' ? frame.width / 2 : 0;
  const dy = originY === 'top' ? -frame.height / 2 : originY === 'bottom' ? frame.height / 2 : 0;
  const place = pointOnBox(frame.box, frame.offsetX + dx, frame.offsetY + dy);
  return {
    type: isWrapped ? 'textbox' : 'i-text',
    sornTool: 'text',
    left: rounded(place.x),
    top: rounded(place.y),
    originX,
    originY,
    angle: frame.box.angle,
    ...(isWrapped && { width: rounded(frame.width) }),
    text: styled.text,
    ...main,
    textAlign: align,
    lineHeight: rounded(height),
    charSpacing: Math.round((spacing * POINT * scale * 1000) / fontSize),
    splitByGrapheme: breaksAnywhere(styled.text),
    styles: textStyleRanges(styled.text, styled.styleKeys, new Map(styled.styles.entries()), main),
  };
}

/**
 * PowerPoint stores how much it has shrunk a text. Other programs leave that to the reader, and the text would cover the
 * objects below. `frame` is in EMU.
 */
function shrinkToFit(body: TextBody, frame: { width: number; height: number }): TextBody {
  if (body.autofit !== 'shrink' || body.fontScale || !body.wrap) return body;
  const { numCol = 1, spcCol = 0 } = body;
  const width = frame.width / numCol - spcCol;
  const height = frame.height * numCol;
  if (estimateHeight(body, width) <= height * OVERFLOW) return body;
  let fontScale = 1;
  while (fontScale > SMALLEST_SCALE && estimateHeight({ ...body, fontScale }, width) > height) fontScale *= 0.95;
  return { ...body, fontScale };
}

function estimateHeight({ paragraphs, fontScale = 1 }: TextBody, width: number): number {
  const heights = paragraphs.map(({ runs, marL = 0, lineHeight = 100, ...distances }) => {
    const { spaceBefore = 0, spaceAfter = 0, spaceBeforePct = 0, spaceAfterPct = 0 } = distances;
    const fontSize = Math.max(...runs.map((run) => run.fontSize ?? DEFAULT_SIZE_PT), MIN_SIZE) * fontScale * POINT;
    const lines = estimateLineCount(runs.map(({ text }) => text).join(''), fontSize, Math.max(fontSize, width - marL));
    const spacing =
      (spaceBefore + spaceAfter) * POINT * fontScale + ((spaceBeforePct + spaceAfterPct) / 100) * fontSize;
    return (lines * fontSize * SLIDE_LINE * lineHeight) / 100 + spacing;
  });
  return heights.reduce((sum, height) => sum + height, 0);
}

/** Chinese and Japanese have no spaces to break at. */
function breaksAnywhere(text: string): boolean {
  return hasEastAsianScript(text) && !/[\uac00-\ud7a3]/.test(text);
}

/** The area for the text inside the shape, relative to the center of the box. */
function textFrame(shape: ShapeElement, { insets, vert }: TextBody, shapeBox: PlacedBox, scale: number) {
  const turns: Readonly<Record<string, number>> = { vert: 90, eaVert: 90, vert270: -90 };
  const turn = turns[vert ?? ''] ?? 0;
  const { w, h, flipV } = shapeBox;
  const rect = presetGeometry(shape.presetGeometry ?? 'rect', { w, h }, shape.adjust)?.textRect ?? {
    l: 0,
    t: 0,
    r: w,
    b: h,
  };
  // Flipping a shape vertically rotates its text by 180 degrees. Text is never mirrored.
  const angle = shapeBox.angle + (flipV ? 180 : 0) + turn;
  const width = Math.max(1, rect.r - rect.l - (insets.l + insets.r) * scale);
  const height = Math.max(1, rect.b - rect.t - (insets.t + insets.b) * scale);
  const middle = {
    x: (rect.l + rect.r) / 2 - w / 2 + ((insets.l - insets.r) * scale) / 2,
    y: (rect.t + rect.b) / 2 - h / 2 + ((insets.t - insets.b) * scale) / 2,
  };
  const box = { ...shapeBox, angle, flipH: false, flipV: false };
  if (turn === 0) return { box, width, height, offsetX: middle.x, offsetY: middle.y };
  const sign = Math.sign(turn);
  return { box, width: height, height: width, offsetX: middle.y * sign, offsetY: -middle.x * sign };
}

/** Joins all paragraphs and their bullets into one text with a style for each character. */
function styleText(body: TextBody, scale: number): StyledText {
  const styles: OverlayTextStyle[] = [];
  const knownKeys = new Map<string, number>();
  const styleKeys: number[] = [];
  const bullets = bulletTexts(body.paragraphs);
  let text = '';
  const add = (piece: string, style: OverlayTextStyle) => {
    const serialized = JSON.stringify(style);
    const key = knownKeys.get(serialized) ?? styles.push(style) - 1;
    knownKeys.set(serialized, key);
    for (const _character of piece) styleKeys.push(key);
    text += piece;
  };
  for (const [index, paragraph] of body.paragraphs.entries()) {
    const [first] = paragraph.runs;
    if (index > 0) add('\n', runStyle(first, body, scale));
    const lead = first ? paragraphLead(paragraph, bullets[index] ?? '', first) : '';
    for (const piece of lead.split(/(\u00a0+)/).filter(Boolean)) {
      const style = { ...runStyle(first, body, scale), underline: false };
      add(piece, piece.startsWith('\u00a0') ? style : { ...style, ...bulletStyle(paragraph, style.fontSize) });
    }
    let isAfterBreak = false;
    for (const run of replaceTabs(paragraph)) {
      if (isAfterBreak && !run.text.startsWith('\n'))
        add(hangingIndent(paragraph), { ...runStyle(run, body, scale), underline: false });
      isAfterBreak = run.text.endsWith('\n');
      const shown = run.cap === 'all' || run.cap === 'small' ? run.text.toUpperCase() : run.text;
      for (const piece of piecesByFont(shown, run))
        add(piece.text, runStyle({ ...run, fontFamily: piece.family }, body, scale));
    }
  }
  return { text, styleKeys, styles };
}

/** A text on a page has one alignment, which is that of its first paragraph. */
function alignmentOf({ paragraphs }: TextBody): OverlayText['textAlign'] {
  const { align = 'left' } = paragraphs.find(({ runs }) => runs.some(({ text }) => text)) ?? {};
  // The canvas would also stretch the last line of a "justify" paragraph.
  return align === 'justify' ? 'justify-left' : align;
}

/**
 * Drawing pages don't store indents, so no-break spaces replace them.
 */
function paragraphLead(paragraph: TextParagraph, bullet: string, run: TextRun): string {
  const { marL = 0, indent = 0 } = paragraph;
  const fontSize = (run.fontSize ?? DEFAULT_SIZE_PT) * POINT;
  const spaces = (length: number) => spacesFor(length, fontSize);
  const start = marL + indent;
  if (!bullet) return spaces(start);
  const gap = Math.max(
    1,
    spaces(-indent - estimateTextWidth(bullet, bulletStyle(paragraph, fontSize).fontSize)).length,
  );
  return spaces(start) + bullet + '\u00a0'.repeat(gap);
}

/** The lines after a line break within a paragraph begin below its text, not below its bullet. */
function hangingIndent({ marL = 0, align = 'left', runs: [run] }: TextParagraph): string {
  const isAtMargin = align === 'left' || align === 'justify';
  return isAtMargin ? spacesFor(marL, (run?.fontSize ?? DEFAULT_SIZE_PT) * POINT) : '';
}

function spacesFor(length: number, fontSize: number): string {
  return '\u00a0'.repeat(Math.max(0, Math.min(40, Math.round(length / (fontSize * 0.3)))));
}

/** A size in points can't be compared with the pixels of the page, so both are relative to the text. */
function bulletStyle({ bullet, runs }: TextParagraph, fontSize: number) {
  const { color, sizePct = 100, sizePt } = bullet ?? {};
  const share = sizePt ? sizePt / (runs[0]?.fontSize ?? DEFAULT_SIZE_PT) : sizePct / 100;
  return { fontSize: rounded(fontSize * share), ...(color && { fill: color }) };
}

/** Splits a run, because Latin letters in an East Asian text use a different font. */
function piecesByFont(text: string, { fontFamily, latinFamily }: TextRun): { text: string; family?: string }[] {
  if (!latinFamily) return [{ text, family: fontFamily }];
  const pieces: { text: string; family?: string }[] = [];
  for (const character of text) {
    const last = pieces.at(-1);
    const family = hasEastAsianScript(character) ? fontFamily : latinFamily;
    if (last && (last.family === family || character === ' ')) last.text += character;
    else pieces.push({ text: character, family });
  }
  return pieces;
}

function runStyle(run: TextRun | undefined, { fontScale = 1 }: TextBody, scale: number): OverlayTextStyle {
  const size = Math.max(MIN_SIZE, (run?.fontSize ?? DEFAULT_SIZE_PT) * fontScale * POINT * scale);
  const baseline = run?.baseline ?? 0;
  return {
    fontFamily: pageFontFamily(run?.fontFamily),
    fontSize: rounded(baseline ? size * 0.66 : size),
    fontWeight: run?.bold ? 'bold' : 'normal',
    fontStyle: run?.italic ? 'italic' : 'normal',
    underline: run?.underline ?? false,
    linethrough: run?.strike ?? false,
    fill: run?.color ?? '#000000',
    textBackgroundColor: run?.highlight ?? '',
    stroke: run?.outline?.color ?? null,
    strokeWidth: run?.outline ? rounded(Math.max(0.5, run.outline.widthEmu * scale)) : 1,
    deltaY: rounded((-baseline / 100) * size),
  };
}

/** Fonts of the page's font list use its CSS value. All others get a generic fallback. */
export function pageFontFamily(family: string | undefined): string {
  const name = family === '맑은 고딕' ? 'Malgun Gothic' : family;
  if (!name || Object.hasOwn(SLIDE_DRAFT_FONTS, name)) return slideDraftFontFamily(name ?? 'Pretendard');
  const generic = SERIF.test(name) ? 'serif' : 'sans-serif';
  return `"${name.replace(/["\\]/g, '')}", ${generic}`;
}

/** The most frequent style becomes that of the object, which keeps the list of styled ranges short. */
function mainStyle({ styleKeys, styles }: StyledText): OverlayTextStyle {
  const counts = new Map<number, number>();
  for (const key of styleKeys) counts.set(key, (counts.get(key) ?? 0) + 1);
  const [[most] = [0]] = [...counts].sort(([, a], [, b]) => b - a);
  const main = styles[most] ?? runStyle(undefined, { paragraphs: [] } as unknown as TextBody, 1);
  // In PDFs of older versions, single words can't remove a line that belongs to the whole text.
  return {
    ...main,
    underline: styles.every(({ underline }) => underline),
    linethrough: styles.every(({ linethrough }) => linethrough),
  };
}

function lineHeight({ paragraphs, lnSpcReduction = 0 }: TextBody, fontSize: number, scale: number): number {
  const first = paragraphs.find(({ runs }) => runs.some((run) => run.text)) ?? paragraphs[0];
  const percent = (first?.lineHeight ?? 100) / 100 - lnSpcReduction;
  const line = first?.lineExact ? first.lineExact * POINT * scale : percent * SLIDE_LINE * fontSize;
  return Math.max(0.5, line / (fontSize * PAGE_LINE));
}

/** Line breaks don't count in the positions of the ranges. */
export function textStyleRanges(
  text: string,
  styleKeys: readonly number[],
  styles: ReadonlyMap<number, Partial<OverlayTextStyle>>,
  defaults: OverlayTextStyle,
): TextStyleRange[] {
  const ranges: TextStyleRange[] = [];
  const differing = new Map([...styles].map(([key, style]) => [key, differingStyle(style, defaults)]));
  const serialized = new Map([...differing].map(([key, style]) => [key, JSON.stringify(style)]));
  let position = -1;
  let index = 0;
  let lastLook: string | undefined;
  // The canvas counts characters as a reader sees them, and `styleKeys` has one entry for each code point.
  for (const character of visibleCharacters(text)) {
    const key = styleKeys[index] ?? -1;
    index += [...character].length;
    if (character === '\n') continue;
    position++;
    const style = differing.get(key) ?? {};
    if (Object.keys(style).length === 0) continue;
    const last = ranges.at(-1);
    if (last?.end === position && lastLook === serialized.get(key)) last.end++;
    else ranges.push({ start: position, end: position + 1, style });
    lastLook = serialized.get(key);
  }
  return ranges;
}

function differingStyle(style: Partial<OverlayTextStyle> = {}, defaults: OverlayTextStyle): Partial<OverlayTextStyle> {
  const keys = Object.keys(defaults) as (keyof OverlayTextStyle)[];
  return Object.fromEntries(
    keys.flatMap((key) => (key in style && style[key] !== defaults[key] ? [[key, style[key]]] : [])),
  );
}
