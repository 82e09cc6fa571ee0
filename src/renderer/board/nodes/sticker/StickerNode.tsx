import { useTranslation } from 'react-i18next';
import type { CalloutTone } from '../../../../shared/board/nodes/stickers.ts';
import type { BoardColors, Brush } from '../../canvas/far/brush.ts';
import type { SceneItem } from '../../canvas/scene.ts';
import { paintSymbol, SymbolView } from '../../symbols/SymbolView.tsx';
import { RichText } from '../../text/RichText.tsx';
import type { NodeView, NodeViewProps } from '../nodeView.ts';
import { paintNodeText } from '../paintNodeText.ts';
import styles from './StickerNode.module.css';
import { stickerOf } from './stickerOf.ts';

function StickerNode({ node }: NodeViewProps) {
  const { t } = useTranslation('canvas');
  const sticker = stickerOf(node);
  const { stickerShape: shape, bgColor, calloutTone } = sticker;
  if (shape === 'symbol') return <SymbolView sticker={sticker} />;
  return (
    <div
      className={styles.sticker}
      data-shape={shape}
      data-tone={shape === 'callout' ? calloutTone : undefined}
      style={shape === 'note' ? { backgroundColor: bgColor } : undefined}
    >
      <RichText node={node} placeholder={t('sticker.placeholder')} />
    </div>
  );
}

/** For the far view, the same as in the style sheet. */
const TONE_COLORS: Readonly<Record<CalloutTone, keyof BoardColors>> = {
  neutral: 'muted',
  info: 'accent',
  success: 'success',
  warning: 'warning',
  danger: 'danger',
};
const CALLOUT_BAR = 6;

function paint(brush: Brush, item: SceneItem): void {
  const { surface, colors } = brush;
  const sticker = stickerOf(item.node);
  if (sticker.stickerShape === 'symbol') {
    paintSymbol(brush, item, sticker);
    return;
  }
  const tone = colors[TONE_COLORS[sticker.calloutTone]];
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
