/** Outlines the area of the selected surface. Must be rendered inside a `PictureViewer`. */
import { useMemo } from 'react';
import type { Point, Size } from '../../../shared/board/model.ts';
import { alphaOf, type MaskShape } from '../kit/mask/maskShapes.ts';
import { maskAlphaToLoops } from '../vision/masks/maskLoops.ts';
import styles from './Visualizer.module.css';

interface ProcessingAreaOutlineProps {
  shapes: readonly MaskShape[];
  size: Size;
}

/**
 * The longer side of the mask in which the outline is traced, which limits the work for large
 * pictures.
 */
const TRACED_SIDE = 1024;

export function ProcessingAreaOutline({ shapes, size: { width, height } }: ProcessingAreaOutlineProps) {
  // Depends on the two numbers rather than the size object, so an equal size in a new object does
  // not trace again.
  const outline = useMemo(() => outlineOf(shapes, { width, height }), [shapes, width, height]);
  if (!outline) return null;
  return (
    <svg
      className={styles.area}
      viewBox={`0 0 ${width} ${height}`}
      preserveAspectRatio="none"
      data-material-processing-area="mask"
      aria-hidden
    >
      <path d={outline} />
    </svg>
  );
}

/** Returns an SVG path in pixels of the picture. */
function outlineOf(shapes: readonly MaskShape[], { width, height }: Size): string {
  // Never enlarges. A picture of 4096 × 2048 gives a scale of 0.25 and is traced at 1024 × 512.
  const scale = Math.min(1, TRACED_SIDE / Math.max(width, height));
  const traced = { width: Math.ceil(width * scale), height: Math.ceil(height * scale) };
  const { loops } = maskAlphaToLoops(alphaOf(shapes, traced));
  // Divides by the traced size instead of `scale`, because `Math.ceil` may have changed the ratio
  // slightly. In the example above, x = 512 becomes 2048.
  const place = ({ x, y }: Point) => `${(x / traced.width) * width} ${(y / traced.height) * height}`;
  return loops.map((loop) => `M${loop.map(place).join('L')}Z`).join('');
}
