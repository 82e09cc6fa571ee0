import { colourOf } from '../nodes/colours.ts';
import { EDGE_DASHES, EDGE_WIDTH } from './boardEdges.ts';
import styles from './DashedEdge.module.css';

export interface DashedEdgeProps {
  id: string;
  sourceX: number;
  sourceY: number;
  targetX: number;
  targetY: number;
  style?: { stroke?: unknown; strokeWidth?: unknown } | undefined;
}

export function DashedEdge({ id, sourceX, sourceY, targetX, targetY, style }: DashedEdgeProps) {
  const path = `M${sourceX} ${sourceY}L${targetX} ${targetY}`;
  return (
    <>
      {/* Easier to catch than it is to see. */}
      <path className={styles.reach} d={path} />
      <path
        id={id}
        className={styles.edge}
        d={path}
        style={{
          stroke: colourOf(style?.stroke),
          strokeWidth: typeof style?.strokeWidth === 'number' ? style.strokeWidth : EDGE_WIDTH,
          strokeDasharray: EDGE_DASHES,
        }}
      />
    </>
  );
}
