/*
 * Draws a small preview of a layer's pixels or of its mask, on a canvas with the proportions of
 * the document. The outer component looks up the current version and splits the box into numbers,
 * so the memoized `Drawn` can skip renders where neither has changed. The drawing itself happens
 * in an effect, which reads the pixels from `surfaces` only when the idle callback runs.
 */
import { memo, useEffect, useRef } from 'react';
import type { Rect } from '../../../shared/board/geometry/rects.ts';
import type { SurfaceField } from '../document/surfaces.ts';
import { useEditorDocument, useImageEditor } from '../page/editorContext.ts';
import styles from './LayersPanel.module.css';

interface LayerThumbnailProps {
  layerId: string;
  field: SurfaceField;
  box: Partial<Rect>;
  /** The value of a mask outside its box. */
  fill?: 0 | 255;
}

const SIDE = 28;

/** Shows the layer at its position in the document. */
export function LayerThumbnail({ layerId, field, box, fill }: LayerThumbnailProps) {
  const { surfaces } = useImageEditor().editor.document;
  const entry = surfaces.get(layerId);
  const version = (field === 'canvas' ? entry?.version : entry?.maskVersion) ?? 0;
  // A missing box counts as empty, and then no pixels are drawn.
  const { x = 0, y = 0, width = 0, height = 0 } = box;
  return (
    <Drawn layerId={layerId} field={field} version={version} x={x} y={y} width={width} height={height} fill={fill} />
  );
}

type DrawnProps = Rect & Pick<LayerThumbnailProps, 'layerId' | 'field' | 'fill'> & { version: number };

const Drawn = memo(function Drawn({ layerId, field, version, x, y, width, height, fill }: DrawnProps) {
  const canvas = useRef<HTMLCanvasElement>(null);
  const { surfaces } = useImageEditor().editor.document;
  const ratio = useEditorDocument(({ doc }) => doc.width / doc.height);
  const docWidth = useEditorDocument(({ doc }) => doc.width);
  // The longer side gets 28 CSS pixels: a document of 2000 x 1000 has the ratio 2 and is shown at
  // 28 x 14.
  const size = { width: Math.min(SIDE, SIDE * ratio), height: Math.min(SIDE, SIDE / ratio) };

  // biome-ignore lint/correctness/useExhaustiveDependencies: `version` changes whenever the pixels do
  useEffect(() => {
    // Waits until the window is idle, so that painting is not delayed.
    const idle = requestIdleCallback(
      () => {
        const pen = canvas.current?.getContext('2d');
        const source = surfaces.get(layerId)?.[field];
        if (!pen) return;
        // Converts document pixels to pixels of this canvas. For a width of 2000 it is 56 / 2000 =
        // 0.028, so a layer at x = 1000 starts at 28.
        const scale = pen.canvas.width / docWidth;
        pen.clearRect(0, 0, pen.canvas.width, pen.canvas.height);
        // Compares with undefined, because 0 is a valid fill and has to be painted black.
        if (fill !== undefined) {
          pen.fillStyle = fill ? 'white' : 'black';
          pen.fillRect(0, 0, pen.canvas.width, pen.canvas.height);
        }
        if (source && width > 0) pen.drawImage(source, x * scale, y * scale, width * scale, height * scale);
      },
      { timeout: 500 },
    );
    // Drops a drawing that is still waiting, so several quick changes lead to a single one.
    return () => cancelIdleCallback(idle);
  }, [surfaces, layerId, field, version, x, y, width, height, fill, docWidth]);

  // Twice the CSS size keeps the preview sharp on dense screens. Very long documents would round
  // to 0, hence the minimum of 1.
  const [wide, high] = [Math.max(1, Math.round(size.width * 2)), Math.max(1, Math.round(size.height * 2))];
  return <canvas ref={canvas} className={styles.drawn} width={wide} height={high} style={size} aria-hidden />;
});
