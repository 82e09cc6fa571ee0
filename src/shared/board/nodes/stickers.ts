/** Stickers: notes, callouts, labels and symbols. They are all the same kind of node with different shapes. */
import { recordOf } from '../../records/looseValues.ts';
import type { PlainRecord, Size } from '../model.ts';
import { DEFAULT_TEXT_STYLE } from './nodeFactories.ts';

interface StickerKind {
  size: Size;
  fontSize: number;
}

/** The stickers that contain text. */
const PAPER_KINDS = {
  note: { size: { width: 160, height: 160 }, fontSize: 16 },
  callout: { size: { width: 240, height: 88 }, fontSize: 14 },
  text: { size: { width: 200, height: 56 }, fontSize: 20 },
} satisfies Readonly<Record<string, StickerKind>>;

export const STICKER_KINDS = Object.freeze({
  ...PAPER_KINDS,
  symbol: { size: { width: 96, height: 96 }, fontSize: 12 },
} satisfies Readonly<Record<string, StickerKind>>);

export type PaperSticker = keyof typeof PAPER_KINDS;
export type StickerShape = keyof typeof STICKER_KINDS;
export const PAPER_STICKERS = Object.keys(PAPER_KINDS) as PaperSticker[];

export const CALLOUT_TONES = ['neutral', 'info', 'success', 'warning', 'danger'] as const;
export type CalloutTone = (typeof CALLOUT_TONES)[number];

/** The default font sizes. A font size that the user didn't change is adjusted to the new shape. */
const STOCK_FONT_SIZES: readonly unknown[] = Object.values(STICKER_KINDS).map(({ fontSize }) => fontSize);

export function normalizeStickerShape(shape: unknown): StickerShape {
  return typeof shape === 'string' && Object.hasOwn(STICKER_KINDS, shape) ? (shape as StickerShape) : 'note';
}

export function normalizeCalloutTone(tone: unknown): CalloutTone {
  return CALLOUT_TONES.find((known) => known === tone) ?? 'neutral';
}

/** Returns the changes for the new shape of a sticker. The caller provides the function that sanitizes HTML. */
export function normalizeStickerStyle(
  style: unknown,
  wantedShape: unknown,
  { sanitize }: { sanitize: (html: string) => string },
): { patch: PlainRecord; size: Size } {
  const { calloutTone, textHtml, textStyle } = recordOf(style);
  const shape = normalizeStickerShape(wantedShape);
  const { size, fontSize } = STICKER_KINDS[shape];
  const patch: PlainRecord = { stickerShape: shape };
  if (shape === 'callout') patch.calloutTone = normalizeCalloutTone(calloutTone);
  if (shape === 'text') {
    const html = typeof textHtml === 'string' ? textHtml : '';
    const clean = sanitize(html);
    if (clean !== html) patch.textHtml = clean;
  }
  const current = recordOf(textStyle).fontSize;
  const isChosen = Number.isFinite(current) && !STOCK_FONT_SIZES.includes(current);
  if (!isChosen && current !== fontSize) patch.textStyle = { ...(recordOf(textStyle) as PlainRecord), fontSize };
  return { patch, size: { ...size } };
}

export function stickerData(shape: StickerShape): PlainRecord {
  const textStyle = { ...DEFAULT_TEXT_STYLE, fontSize: STICKER_KINDS[shape].fontSize };
  const tone = shape === 'callout' && { calloutTone: 'neutral' };
  return { stickerShape: shape, ...tone, textHtml: '', textStyle, locked: false };
}
