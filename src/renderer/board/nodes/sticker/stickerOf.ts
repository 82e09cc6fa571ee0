import type { BoardNode } from '../../../../shared/board/model.ts';
import {
  type CalloutTone,
  normalizeCalloutTone,
  normalizeStickerShape,
  type StickerShape,
} from '../../../../shared/board/nodes/stickers.ts';
import { textOf } from '../../../../shared/records/looseValues.ts';
import { type BoardColors, themeColorOf } from '../../canvas/far/brush.ts';
import type { SymbolLanguage } from '../../symbols/symbolCatalog.ts';
import { plainColorOf } from '../colors.ts';
import { NOTE_COLORS } from './noteColors.ts';

export type StickerData = {
  stickerShape: StickerShape;
  /** The paper color of a note. */
  bgColor: string;
  calloutTone: CalloutTone;
  symbolId: string;
  /** Empty for the language of the user interface. */
  symbolLang: SymbolLanguage | '';
  /** The color of a symbol. Empty for the theme's text color. */
  color: string;
};

/** The colors of the theme for callouts. */
export const CALLOUT_COLORS: Readonly<Record<CalloutTone, keyof BoardColors>> = {
  neutral: 'muted',
  info: 'accent',
  success: 'success',
  warning: 'warning',
  danger: 'danger',
};

export const calloutColorOf = (tone: CalloutTone): string => themeColorOf(CALLOUT_COLORS[tone]);

export function stickerOf({ data }: BoardNode): StickerData {
  const { stickerShape, bgColor, calloutTone, symbolId, symbolLang, color } = data;
  return {
    stickerShape: normalizeStickerShape(stickerShape),
    bgColor: plainColorOf(bgColor) || NOTE_COLORS[0],
    calloutTone: normalizeCalloutTone(calloutTone),
    symbolId: textOf(symbolId),
    symbolLang: symbolLang === 'ko' || symbolLang === 'en' ? symbolLang : '',
    color: plainColorOf(color),
  };
}
