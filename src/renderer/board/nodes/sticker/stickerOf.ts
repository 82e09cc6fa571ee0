import type { BoardNode } from '../../../../shared/board/model.ts';
import {
  type CalloutTone,
  normalizeCalloutTone,
  normalizeStickerShape,
  type StickerShape,
} from '../../../../shared/board/nodes/stickers.ts';
import { textOf } from '../../../../shared/records/looseValues.ts';
import type { SymbolLanguage } from '../../symbols/symbolCatalogue.ts';
import { colourOf } from '../colours.ts';
import { NOTE_COLOURS } from './noteColours.ts';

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

export function stickerOf({ data }: BoardNode): StickerData {
  const { stickerShape, bgColor, calloutTone, symbolId, symbolLang, color } = data;
  return {
    stickerShape: normalizeStickerShape(stickerShape),
    bgColor: colourOf(bgColor) || NOTE_COLOURS[0],
    calloutTone: normalizeCalloutTone(calloutTone),
    symbolId: textOf(symbolId),
    symbolLang: symbolLang === 'ko' || symbolLang === 'en' ? symbolLang : '',
    color: colourOf(color),
  };
}
