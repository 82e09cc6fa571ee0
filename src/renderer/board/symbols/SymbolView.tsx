import { MapPin } from 'lucide-react';
import { languageSetting } from '../../platform/language.ts';
import { dataUrlOf } from '../assets/dataUrlOf.ts';
import { type Brush, drawText } from '../canvas/far/brush.ts';
import type { SceneItem } from '../canvas/scene.ts';
import type { StickerData } from '../nodes/sticker/stickerOf.ts';
import styles from './SymbolView.module.css';
import { BOARD_SYMBOLS, type SymbolLanguage } from './symbolCatalog.ts';

/** Parts of the node's shorter side, as in the style sheet. */
const ICON = 0.78;
const NAME = 0.13;
const ICON_STROKE = 1.4;
/** In pixels, for the far view. */
const PAINTED_ICON = 128;

/** Shows a symbol that fills its node, with its name below. */
export function SymbolView({ sticker }: { sticker: StickerData }) {
  const { Icon, name } = symbolOf(sticker);
  return (
    <div className={styles.symbol} style={{ color: sticker.color }}>
      <Icon strokeWidth={ICON_STROKE} aria-hidden />
      {name && <span>{name}</span>}
    </div>
  );
}

/** Paints the same for the far view. */
export function paintSymbol(brush: Brush, { x, y, width, height }: SceneItem, sticker: StickerData): void {
  const { Icon, name } = symbolOf(sticker);
  const color = sticker.color || brush.colors.ink;
  const side = Math.min(width, height);
  const iconSide = side * ICON;
  const icon = brush.picture(`symbol ${sticker.symbolId} ${color}`, async () => {
    const { renderToStaticMarkup } = await import('react-dom/server');
    const image = new Image();
    const svg = renderToStaticMarkup(<Icon size={PAINTED_ICON} color={color} strokeWidth={ICON_STROKE} />);
    image.src = `data:image/svg+xml,${encodeURIComponent(svg)}`;
    await image.decode();
    const surface = new OffscreenCanvas(PAINTED_ICON, PAINTED_ICON);
    surface.getContext('2d')?.drawImage(image, 0, 0);
    return dataUrlOf(await surface.convertToBlob());
  });
  if (icon) brush.surface.drawImage(icon, x + (width - iconSide) / 2, y, iconSide, iconSide);
  const text = { text: name, fontSize: side * NAME, weight: 500, align: 'center', color } as const;
  drawText(brush, text, { x, y: y + iconSide, width, height: side - iconSide });
}

function symbolOf(sticker: StickerData) {
  const symbol = BOARD_SYMBOLS.get(sticker.symbolId);
  return { Icon: symbol?.icon ?? MapPin, name: symbol?.name[symbolLanguageOf(sticker)] ?? '' };
}

/** A symbol keeps the language in which it was added, so that a plan has the same text for every reader. */
export function symbolLanguageOf({ symbolLang }: StickerData): SymbolLanguage {
  return symbolLang || languageSetting.value();
}
