import type { NodeProps } from '@xyflow/react';
import { memo } from 'react';
import type { FlowNode } from '../canvas/flowNodes.ts';
import styles from './BoardNodeView.module.css';
import { PictureView } from './picture/PictureView.tsx';

export const BoardNodeView = memo(
  function BoardNodeView({ data: node }: NodeProps<FlowNode>) {
    const { data } = node;
    if (typeof data.assetId === 'string') return <PictureView node={node} />;
    return <div className={styles.simple}>{String(data.textHtml ?? data.label ?? '')}</div>;
  },
  (before, next) => before.data === next.data && before.width === next.width && before.height === next.height,
);
