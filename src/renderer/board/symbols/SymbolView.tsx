import { MapPin } from 'lucide-react';
import type { PlainRecord } from '../../../shared/board/model.ts';
import { textOf } from '../../../shared/records/looseValues.ts';
import { languageSetting } from '../../platform/language.ts';
import { colourOf } from '../nodes/colours.ts';
import styles from './SymbolView.module.css';
import { BOARD_SYMBOLS, type SymbolLanguage } from './symbolCatalogue.ts';

/** The symbol fills its node, with its name under it. */
export function SymbolView({ data }: { data: PlainRecord }) {
  const symbol = BOARD_SYMBOLS.get(textOf(data.symbolId));
  const Icon = symbol?.icon ?? MapPin;
  return (
    <div className={styles.symbol} style={{ color: colourOf(data.color) }}>
      <Icon strokeWidth={1.4} aria-hidden />
      {symbol && <span>{symbol.name[symbolLanguageOf(data)]}</span>}
    </div>
  );
}

/** A symbol keeps the language in which it was placed, so that a plan reads the same to everybody. */
export function symbolLanguageOf({ symbolLang }: PlainRecord): SymbolLanguage {
  return symbolLang === 'ko' || symbolLang === 'en' ? symbolLang : languageSetting.value();
}
