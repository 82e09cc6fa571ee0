import type { CSSProperties } from 'react';
import { useTranslation } from 'react-i18next';
import type { Brush } from '../../canvas/far/brush.ts';
import type { SceneItem } from '../../canvas/scene.ts';
import { paintSymbol, SymbolView } from '../../symbols/SymbolView.tsx';
import { RichText } from '../../text/RichText.tsx';
import type { NodeView, NodeViewProps } from '../nodeView.ts';
import { paintNodeText } from '../paintNodeText.ts';
import styles from './StickerNode.module.css';
import { CALLOUT_COLORS, calloutColorOf, stickerOf } from './stickerOf.ts';

function StickerNode({ node }: NodeViewProps) {
  const { t } = useTranslation('canvas');
  const sticker = stickerOf(node);
  const { stickerShape: shape, bgColor, calloutTone } = sticker;
  if (shape === 'symbol') return <SymbolView sticker={sticker} />;
  return (
    <div
      className={styles.sticker}
      data-shape={shape}
      style={
        shape === 'note' ? { backgroundColor: bgColor } : ({ '--tone': calloutColorOf(calloutTone) } as CSSProperties)
      }
    >
      <RichText node={node} placeholder={t('sticker.placeholder')} />
    </div>
  );
}

const CALLOUT_BAR = 6;

function paint(brush: Brush, item: SceneItem): void {
  const { surface, colors } = brush;
  const sticker = stickerOf(item.node);
  if (sticker.stickerShape === 'symbol') {
    paintSymbol(brush, item, sticker);
    return;
  }
  const tone = colors[CALLOUT_COLORS[sticker.calloutTone]];
  const fills = {
    note: sticker.bgColor,
    text: colors.raised,
    callout: `color-mix(in srgb, ${tone} 10%, ${colors.canvas})`,
  };
  surface.fillStyle = fills[sticker.stickerShape];
  surface.fillRect(item.x, item.y, item.width, item.height);
  if (sticker.stickerShape === 'callout') {
    surface.fillStyle = tone;
    surface.fillRect(item.x, item.y, CALLOUT_BAR, item.height);
  }
  paintNodeText(brush, item, { padding: 12, centered: true });
}

export const stickerView: NodeView = {
  View: StickerNode,
  paint,
  hasEditableText: (node) => stickerOf(node).stickerShape !== 'symbol',
};
