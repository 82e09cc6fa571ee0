import { MapPin } from 'lucide-react';
import { languageSetting } from '../../platform/language.ts';
import type { StickerData } from '../nodes/sticker/stickerOf.ts';
import styles from './SymbolView.module.css';
import { BOARD_SYMBOLS, type SymbolLanguage } from './symbolCatalog.ts';

/** Shows a symbol that fills its node, with its name below. */
export function SymbolView({ sticker }: { sticker: StickerData }) {
  const symbol = BOARD_SYMBOLS.get(sticker.symbolId);
  const Icon = symbol?.icon ?? MapPin;
  return (
    <div className={styles.symbol} style={{ color: sticker.color }}>
      <Icon strokeWidth={1.4} aria-hidden />
      {symbol && <span>{symbol.name[symbolLanguageOf(sticker)]}</span>}
    </div>
  );
}

/** A symbol keeps the language in which it was added, so that a plan has the same text for every reader. */
export function symbolLanguageOf({ symbolLang }: StickerData): SymbolLanguage {
  return symbolLang || languageSetting.value();
}
