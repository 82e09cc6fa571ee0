import { useTranslation } from 'react-i18next';
import type { Brush } from '../../canvas/far/brush.ts';
import type { SceneItem } from '../../canvas/scene.ts';
import { SymbolView } from '../../symbols/SymbolView.tsx';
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
  const { stickerShape: shape, bgColor } = stickerOf(item.node);
  surface.fillStyle = shape === 'note' ? bgColor : colors.raised;
  if (shape === 'symbol') surface.fillStyle = colors.muted;
  const inset = shape === 'symbol' ? item.width / 4 : 0;
  surface.fillRect(item.x + inset, item.y + inset, item.width - 2 * inset, item.height - 2 * inset);
  if (shape !== 'symbol') paintNodeText(brush, item, { padding: 12, centered: true });
}

export const stickerView: NodeView = {
  View: StickerNode,
  paint,
  hasEditableText: (node) => stickerOf(node).stickerShape !== 'symbol',
};
