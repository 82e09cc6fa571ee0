import { type EdgeProps, useInternalNode } from '@xyflow/react';
import { memo } from 'react';
import type { Rect } from '../../../shared/board/geometry/rects.ts';
import { edgeEnds } from './boardEdges.ts';
import { DashedEdge } from './DashedEdge.tsx';

/** Draws an edge between two nodes, and follows them during a drag. */
export const BoardEdgeView = memo(function BoardEdgeView({ id, source, target, style }: EdgeProps) {
  const first = rectOf(useInternalNode(source));
  const second = rectOf(useInternalNode(target));
  if (!first || !second) return null;
  const { from, to } = edgeEnds(first, second);
  return <DashedEdge id={id} sourceX={from.x} sourceY={from.y} targetX={to.x} targetY={to.y} style={style} />;
});

function rectOf(node: ReturnType<typeof useInternalNode>): Rect | null {
  if (!node) return null;
  const { width = 0, height = 0 } = node.measured;
  return { ...node.internals.positionAbsolute, width, height };
}
