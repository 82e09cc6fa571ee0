import { useTranslation } from 'react-i18next';
import type { Brush } from '../../canvas/far/brush.ts';
import type { SceneItem } from '../../canvas/scene.ts';
import { RichText } from '../../text/RichText.tsx';
import type { NodeView, NodeViewProps } from '../nodeView.ts';
import { paintWords } from '../paintWords.ts';
import styles from './TextNode.module.css';

function TextNode({ node }: NodeViewProps) {
  const { t } = useTranslation('canvas');
  const { bgColor } = node.data;
  return (
    <div className={styles.text} style={typeof bgColor === 'string' ? { backgroundColor: bgColor } : undefined}>
      <RichText node={node} placeholder={t('text.placeholder')} />
    </div>
  );
}

function paint(brush: Brush, item: SceneItem): void {
  paintWords(brush, item, { padding: 4 });
}

export const textView: NodeView = { View: TextNode, paint, isWritable: () => true };
