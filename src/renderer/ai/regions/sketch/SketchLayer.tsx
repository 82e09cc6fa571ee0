/** Shows the sketch on the picture, and lets the user draw in it. Must be rendered inside a `PictureViewer`. */
import { type PointerEvent, useEffect, useRef, useState } from 'react';
import { useTranslation } from 'react-i18next';
import type { Point, Size } from '../../../../shared/board/model.ts';
import { coalescedPointerPoints } from '../../../board/gestures/coalescedPointerPoints.ts';
import { useSaveOnUnmount } from '../../../ui/useSaveOnUnmount.ts';
import styles from './Sketch.module.css';
import { drawSketch, eraseMark, LONGEST_TEXT, type SketchMark, thinnedPoints } from './sketchMarks.ts';

export type SketchTool = 'line' | 'arrow' | 'text' | 'eraser';

interface SketchLayerProps {
  size: Size;
  marks: readonly SketchMark[];
  /** Without a tool, the sketch can't be changed. */
  drawing?: { tool: SketchTool; color: string; onChange: (marks: readonly SketchMark[]) => void };
}

/** The sketch is drawn at this size, because a photo has many more pixels than the screen. */
const SHOWN_SIDE = 2048;

export function SketchLayer({ size, marks, drawing }: SketchLayerProps) {
  const { t } = useTranslation('regions');
  const surface = useRef<HTMLCanvasElement>(null);
  const field = useRef<HTMLInputElement>(null);
  const [draft, setDraft] = useState<SketchMark | null>(null);
  const [textPlace, setTextPlace] = useState<Point | null>(null);
  const scale = Math.min(1, SHOWN_SIDE / Math.max(size.width, size.height));
  const [width, height] = [Math.round(size.width * scale), Math.round(size.height * scale)];
  const tool = drawing?.tool;

  useEffect(() => {
    const pen = surface.current?.getContext('2d');
    if (!pen) return;
    pen.clearRect(0, 0, width, height);
    drawSketch(pen, draft ? [...marks, draft] : marks);
  }, [marks, draft, width, height]);

  function pointOf({ x, y }: Point): Point {
    const frame = surface.current?.getBoundingClientRect() ?? new DOMRect(0, 0, 1, 1);
    return { x: (x - frame.left) / frame.width, y: (y - frame.top) / frame.height };
  }

  function press(event: PointerEvent<HTMLCanvasElement>): void {
    if (event.button !== 0 || !drawing) return;
    event.stopPropagation();
    const point = pointOf({ x: event.clientX, y: event.clientY });
    if (drawing.tool === 'eraser') erase(point);
    else if (drawing.tool !== 'text') {
      event.currentTarget.setPointerCapture(event.pointerId);
      setDraft({ kind: drawing.tool, color: drawing.color, points: [point] });
    }
  }

  function move(event: PointerEvent<HTMLCanvasElement>): void {
    if (draft && draft.kind !== 'text') {
      const points = coalescedPointerPoints(event).map(pointOf);
      const [start] = draft.points;
      const isArrow = draft.kind === 'arrow' && start;
      setDraft({ ...draft, points: isArrow ? [start, ...points.slice(-1)] : [...draft.points, ...points] });
    }
  }

  function release(): void {
    if (!draft || draft.kind === 'text') return;
    setDraft(null);
    // A click with the arrow tool has no direction.
    if (draft.kind === 'arrow' && draft.points.length < 2) return;
    drawing?.onChange([...marks, { ...draft, points: thinnedPoints(draft.points) }]);
  }

  function erase(point: Point): void {
    const pen = surface.current?.getContext('2d');
    const left = pen ? eraseMark(pen, marks, point) : marks;
    if (left !== marks) drawing?.onChange(left);
  }

  function write(text: string): void {
    setTextPlace(null);
    if (!drawing || !textPlace || !text.trim()) return;
    const [place = textPlace] = thinnedPoints([textPlace]);
    drawing.onChange([...marks, { kind: 'text', color: drawing.color, points: [place], text: text.trim() }]);
  }

  useSaveOnUnmount(() => write(field.current?.value ?? ''));

  return (
    <>
      <canvas
        ref={surface}
        className={styles.sketch}
        data-tool={tool}
        width={width}
        height={height}
        aria-label={t('sketch')}
        onPointerDown={press}
        onPointerMove={move}
        onPointerUp={release}
        onPointerCancel={release}
        // A field that opened earlier, with the pointer down, would lose the focus to the picture again.
        onClick={({ clientX, clientY }) => tool === 'text' && setTextPlace(pointOf({ x: clientX, y: clientY }))}
        onDoubleClick={(event) => tool && event.stopPropagation()}
      />
      {textPlace && (
        <input
          ref={field}
          // biome-ignore lint/a11y/noAutofocus: the user has just clicked to write here
          autoFocus
          className={styles.text}
          // Choosing a color doesn't end the text.
          data-composer
          style={{ left: textPlace.x * size.width, top: textPlace.y * size.height }}
          aria-label={t('sketchText')}
          placeholder={t('sketchText')}
          maxLength={LONGEST_TEXT}
          onPointerDown={(event) => event.stopPropagation()}
          onBlur={({ currentTarget }) => write(currentTarget.value)}
          onKeyDown={(event) => {
            event.stopPropagation();
            if (event.nativeEvent.isComposing) return;
            if (event.key === 'Escape') event.currentTarget.value = '';
            if (event.key === 'Enter' || event.key === 'Escape') event.currentTarget.blur();
          }}
        />
      )}
    </>
  );
}
