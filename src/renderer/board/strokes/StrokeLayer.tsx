import { memo } from 'react';
import type { FlowStroke } from '../../../shared/board/model.ts';
import { useBoardView, useCanvasState } from '../canvas/CanvasContext.ts';
import { drawnLine } from '../nodes/drawing/drawings.ts';
import styles from './StrokeLayer.module.css';

/** Renders all strokes on the board, and the one that is being drawn. */
export function StrokeLayer() {
  const strokes = useBoardView(({ content }) => content.flowStrokes);
  const drawing = useCanvasState(({ draft }) => draft?.stroke);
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
    </svg>
  );
}

const Stroke = memo(function Stroke({ stroke, transform }: { stroke: FlowStroke; transform: string | undefined }) {
  const { path, color, size, opacity } = drawnLine(stroke);
  return <path d={path} stroke={color} strokeWidth={size} strokeOpacity={opacity} transform={transform} />;
});
