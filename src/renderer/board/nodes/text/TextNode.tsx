import { useTranslation } from 'react-i18next';
import type { Brush } from '../../canvas/far/brush.ts';
import type { SceneItem } from '../../canvas/scene.ts';
import { RichText } from '../../text/RichText.tsx';
import { fillOf } from '../nodeData.ts';
import type { NodeView, NodeViewProps } from '../nodeView.ts';
import { paintNodeText } from '../paintNodeText.ts';
import styles from './TextNode.module.css';

function TextNode({ node }: NodeViewProps) {
  const { t } = useTranslation('canvas');
  return (
    <div className={styles.text} style={{ backgroundColor: fillOf(node).bgColor }}>
      <RichText node={node} placeholder={t('text.placeholder')} />
    </div>
  );
}

function paint(brush: Brush, item: SceneItem): void {
  const fill = fillOf(item.node).bgColor;
  if (fill) {
    brush.surface.fillStyle = fill;
    brush.surface.fillRect(item.x, item.y, item.width, item.height);
  }
  paintNodeText(brush, item, { padding: 4 });
}

export const textView: NodeView = { View: TextNode, paint, hasEditableText: () => true };
