/** The settings of the current tool, shown beside the tool rail. */
import {
  ArrowUpRight,
  Circle,
  Diamond,
  Highlighter,
  type LucideIcon,
  Minus,
  PencilLine,
  Square,
  Squircle,
  Triangle,
} from 'lucide-react';
import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import { useStore } from 'zustand';
import type { FramePreset } from '../../../shared/board/nodes/framePresets.ts';
import { PAPER_STICKERS } from '../../../shared/board/nodes/stickers.ts';
import { ColorSwatch, IconButton, SearchField } from '../../ui/index.ts';
import { useCanvas } from '../canvas/CanvasContext.ts';
import { SHAPES, type ShapeKind } from '../nodes/shape/shapes.ts';
import { NOTE_COLORS } from '../nodes/sticker/noteColors.ts';
import { BOARD_SYMBOLS, SYMBOL_GROUPS, searchSymbols } from '../symbols/symbolCatalog.ts';
import { Choices } from '../toolbar/Choices.tsx';
import { dragOntoBoard } from './dragOntoBoard.ts';
import { FramePresets } from './FramePresets.tsx';
import { newSymbol } from './newNodes.ts';
import styles from './ToolOptionPanels.module.css';
import { BRUSH_SIZES, PEN_COLORS, type ToolOptions, toolOptions } from './toolOptions.ts';

function choose(options: Partial<ToolOptions>): void {
  toolOptions.setState(options);
}

export interface OptionPanelProps {
  /** Called when the user has chosen what the tool adds. */
  onChoose?: () => void;
}

export function StickerOptions({ onChoose }: OptionPanelProps) {
  const { t } = useTranslation('canvas');
  const { sticker, noteColor } = useStore(toolOptions);
  return (
    <div className={styles.column}>
      <Choices
        label={t('tools.sticker')}
        value={sticker}
        choices={PAPER_STICKERS.map((kind) => [kind, t(`sticker.shapes.${kind}`)])}
        onChange={(kind) => {
          choose({ sticker: kind });
          onChoose?.();
        }}
      />
      {sticker === 'note' && (
        <div className={styles.swatches} role="radiogroup" aria-label={t('style.colour')}>
          {NOTE_COLORS.map((color) => (
            <ColorSwatch
              key={color}
              color={color}
              label={color}
              selected={color === noteColor}
              onClick={() => {
                choose({ noteColor: color });
                onChoose?.();
              }}
            />
          ))}
        </div>
      )}
    </div>
  );
}

export const SHAPE_ICONS: Readonly<Record<ShapeKind, LucideIcon>> = {
  rectangle: Square,
  rounded: Squircle,
  ellipse: Circle,
  triangle: Triangle,
  diamond: Diamond,
  line: Minus,
  arrow: ArrowUpRight,
};

export function ShapeOptions({ onChoose }: OptionPanelProps) {
  const { t } = useTranslation('canvas');
  const { shape } = useStore(toolOptions);
  return (
    <div className={styles.row}>
      {SHAPES.map((kind) => (
        <IconButton
          key={kind}
          icon={SHAPE_ICONS[kind]}
          label={t(`shape.kinds.${kind}`)}
          pressed={kind === shape}
          onClick={() => {
            choose({ shape: kind });
            onChoose?.();
          }}
        />
      ))}
    </div>
  );
}

export function PenOptions() {
  const { t } = useTranslation('canvas');
  const { pen, penColors, brushSize } = useStore(toolOptions);
  return (
    <div className={styles.column}>
      <div className={styles.row}>
        <IconButton
          icon={PencilLine}
          label={t('pen.pen')}
          pressed={pen === 'pen'}
          onClick={() => choose({ pen: 'pen' })}
        />
        <IconButton
          icon={Highlighter}
          label={t('pen.highlighter')}
          pressed={pen === 'highlighter'}
          onClick={() => choose({ pen: 'highlighter' })}
        />
        <span className={styles.gap} />
        {BRUSH_SIZES.map((size) => (
          <button
            key={size}
            type="button"
            className={styles.brush}
            aria-label={t('pen.size', { size })}
            aria-pressed={size === brushSize}
            onClick={() => choose({ brushSize: size })}
          >
            <span style={{ width: size + 4, height: size + 4 }} />
          </button>
        ))}
      </div>
      <div className={styles.swatches} role="radiogroup" aria-label={t('style.colour')}>
        {PEN_COLORS.map((color) => (
          <ColorSwatch
            key={color}
            color={color}
            label={color}
            selected={color === penColors[pen]}
            onClick={() => choose({ penColors: { ...penColors, [pen]: color } })}
          />
        ))}
      </div>
    </div>
  );
}

export function FrameOptions({ onChoose }: OptionPanelProps) {
  const { framePresetId } = useStore(toolOptions);
  const choosePreset = ({ id }: FramePreset) => {
    choose({ framePresetId: id });
    onChoose?.();
  };
  return <FramePresets chosen={framePresetId} onChoose={choosePreset} />;
}

export function SymbolOptions({ onChoose }: OptionPanelProps) {
  const { t, i18n } = useTranslation('canvas');
  const canvas = useCanvas();
  const { symbolId } = useStore(toolOptions);
  const [query, setQuery] = useState('');
  const found = [...new Set(searchSymbols(query))];
  const search = (words: string) => {
    setQuery(words);
    // Select the first search result if the current symbol is not among the results. Otherwise the tool would add an
    // invisible choice.
    const [best, ...others] = searchSymbols(words);
    if (best && ![best, ...others].includes(symbolId)) choose({ symbolId: best });
  };
  const groups = query.trim() ? [{ id: null, symbolIds: found }] : SYMBOL_GROUPS;
  return (
    <div className={styles.symbols}>
      <SearchField label={t('symbol.search')} value={query} onChange={search} />
      <div className={styles.list}>
        {groups.map(({ id, symbolIds }) => (
          <section key={id}>
            {id && <h3>{t(`symbol.groups.${id}`)}</h3>}
            <div className={styles.grid}>
              {symbolIds.map((symbol) => {
                const { icon, name } = BOARD_SYMBOLS.get(symbol) ?? {};
                if (!icon || !name) return null;
                return (
                  <IconButton
                    key={symbol}
                    icon={icon}
                    label={i18n.language === 'ko' ? name.ko : name.en}
                    pressed={symbol === symbolId}
                    onClick={() => {
                      choose({ symbolId: symbol });
                      onChoose?.();
                    }}
                    onMouseDown={({ nativeEvent, currentTarget }) => {
                      choose({ symbolId: symbol });
                      dragOntoBoard({ canvas, start: nativeEvent, element: currentTarget, create: newSymbol });
                    }}
                  />
                );
              })}
            </div>
          </section>
        ))}
        {query.trim() && !found.length && <p>{t('symbol.nothing')}</p>}
      </div>
    </div>
  );
}
