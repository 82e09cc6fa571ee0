import type { NodeProps } from '@xyflow/react';
import { memo } from 'react';
import { ErrorBoundary } from '../../platform/errors/ErrorBoundary.tsx';
import { useCanvas } from '../canvas/CanvasContext.ts';
import type { FlowNode } from '../canvas/flowNodes.ts';
import styles from './BoardNodeView.module.css';
import { cardView } from './card/CardNode.tsx';

type BoardNodeViewProps = Pick<NodeProps<FlowNode>, 'data' | 'width' | 'height'>;

export const BoardNodeView = memo(function BoardNodeView({ data: node, width = 0, height = 0 }: BoardNodeViewProps) {
  const { View } = useCanvas().features.viewOf(node);
  const { opacity } = node.data;
  const shown = { node, size: { width, height } };
  return (
    <div className={styles.node} style={typeof opacity === 'number' ? { opacity } : undefined}>
      {/* Others wrote it: one node that cannot be shown must not close the board to everybody. */}
      <ErrorBoundary screen="board-node" fallback={<cardView.View {...shown} />}>
        <View {...shown} />
      </ErrorBoundary>
      {/* Where the flow library fastens the edges; they run from border to border by themselves. */}
      <i className={`source target ${styles.end}`} data-handlepos="right" />
    </div>
  );
}, isSameContent);

/** A node that only moved is not drawn again. */
function isSameContent(before: BoardNodeViewProps, next: BoardNodeViewProps): boolean {
  return (
    before.data.data === next.data.data &&
    before.data.type === next.data.type &&
    before.width === next.width &&
    before.height === next.height
  );
}
