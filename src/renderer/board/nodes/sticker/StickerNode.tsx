import { useTranslation } from 'react-i18next';
import { normalizeCalloutTone, normalizeStickerShape } from '../../../../shared/board/nodes/stickers.ts';
import type { Brush } from '../../canvas/far/brush.ts';
import type { SceneItem } from '../../canvas/scene.ts';
import { SymbolView } from '../../symbols/SymbolView.tsx';
import { RichText } from '../../text/RichText.tsx';
import type { NodeView, NodeViewProps } from '../nodeView.ts';
import { paintWords } from '../paintWords.ts';
import { noteColourOf } from './noteColours.ts';
import styles from './StickerNode.module.css';

function StickerNode({ node }: NodeViewProps) {
  const { t } = useTranslation('canvas');
  const shape = normalizeStickerShape(node.data.stickerShape);
  if (shape === 'symbol') return <SymbolView data={node.data} />;
  const colour = shape === 'note' ? { backgroundColor: noteColourOf(node.data) } : undefined;
  return (
    <div
      className={styles.sticker}
      data-shape={shape}
      data-tone={shape === 'callout' ? normalizeCalloutTone(node.data.calloutTone) : undefined}
      style={colour}
    >
      <RichText node={node} placeholder={t('sticker.placeholder')} />
    </div>
  );
}

function paint(brush: Brush, item: SceneItem): void {
  const { surface, colours } = brush;
  const shape = normalizeStickerShape(item.node.data.stickerShape);
  surface.fillStyle = shape === 'note' ? noteColourOf(item.node.data) : colours.raised;
  if (shape === 'symbol') surface.fillStyle = colours.muted;
  const inset = shape === 'symbol' ? item.width / 4 : 0;
  surface.fillRect(item.x + inset, item.y + inset, item.width - 2 * inset, item.height - 2 * inset);
  if (shape !== 'symbol') paintWords(brush, item, { padding: 12, centred: true });
}

export const stickerView: NodeView = {
  View: StickerNode,
  paint,
  isWritable: ({ data }) => data.stickerShape !== 'symbol',
};
