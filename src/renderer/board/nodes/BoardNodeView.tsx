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
      {/* The content may come from another user. A node that fails to render must not make the whole board
         unusable. */}
      <ErrorBoundary screen="board-node" fallback={<cardView.View {...shown} />}>
        <View {...shown} />
      </ErrorBoundary>
      {/* The flow library needs a handle to attach edges. It is invisible, because edges are drawn from border to
         border. */}
      <i className={`source target ${styles.end}`} data-handlepos="right" />
    </div>
  );
}, isSameContent);

/** Moving a node does not rerender its content. */
function isSameContent(before: BoardNodeViewProps, next: BoardNodeViewProps): boolean {
  return (
    before.data.data === next.data.data &&
    before.data.type === next.data.type &&
    before.width === next.width &&
    before.height === next.height
  );
}
