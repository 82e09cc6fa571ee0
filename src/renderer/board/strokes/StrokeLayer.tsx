import { memo } from 'react';
import type { FlowStroke } from '../../../shared/board/model.ts';
import { useBoardView, useCanvasState } from '../canvas/CanvasContext.ts';
import { sizeOf } from '../canvas/scene.ts';
import { drawnLine } from '../nodes/drawing/drawings.ts';
import { ShapeOutline } from '../nodes/shape/ShapeNode.tsx';
import styles from './StrokeLayer.module.css';

/** Renders all strokes on the board, and the stroke or line that is being drawn. */
export function StrokeLayer() {
  const strokes = useBoardView(({ content }) => content.flowStrokes);
  const drawing = useCanvasState(({ draft }) => draft?.stroke);
  const line = useCanvasState(({ draft }) => draft?.line);
  const moving = useCanvasState(({ draft }) => draft?.moving);
  const scaled = useCanvasState(({ draft }) => draft?.strokes);
  return (
    <svg className={styles.strokes} aria-hidden="true">
      {strokes.map((stroke) => (
        <Stroke
          key={stroke.id}
          stroke={scaled?.get(stroke.id) ?? stroke}
          transform={moving?.ids.has(stroke.id) ? `translate(${moving.x} ${moving.y})` : undefined}
        />
      ))}
      {drawing && <Stroke stroke={drawing} transform={undefined} />}
      {line && (
        <g transform={`translate(${line.position.x} ${line.position.y})`}>
          <ShapeOutline node={line} size={sizeOf(line)} />
        </g>
      )}
    </svg>
  );
}

const Stroke = memo(function Stroke({ stroke, transform }: { stroke: FlowStroke; transform: string | undefined }) {
  const { path, color, size, opacity } = drawnLine(stroke);
  return <path d={path} stroke={color} strokeWidth={size} strokeOpacity={opacity} transform={transform} />;
});
