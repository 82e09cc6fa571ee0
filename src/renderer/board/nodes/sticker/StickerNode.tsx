import { useTranslation } from 'react-i18next';
import type { Brush } from '../../canvas/far/brush.ts';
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

function paint(brush: Brush, item: SceneItem): void {
  const { surface, colors } = brush;
  const sticker = stickerOf(item.node);
  if (sticker.stickerShape === 'symbol') {
    paintSymbol(brush, item, sticker);
    return;
  }
  surface.fillStyle = sticker.stickerShape === 'note' ? sticker.bgColor : colors.raised;
  surface.fillRect(item.x, item.y, item.width, item.height);
  paintNodeText(brush, item, { padding: 12, centered: true });
}

export const stickerView: NodeView = {
  View: StickerNode,
  paint,
  hasEditableText: (node) => stickerOf(node).stickerShape !== 'symbol',
};
