import { useEffect, useRef, useState } from 'react';
import { useTranslation } from 'react-i18next';
import type { Rect } from '../../../shared/board/geometry/rects.ts';
import type { Size } from '../../../shared/board/model.ts';
import { drawMask, type MaskShape } from '../../ai/kit/mask/maskShapes.ts';
import styles from './FocusExtendPage.module.css';
import { dragFrame, type FrameHandle, roundedFrame } from './frame.ts';

/** The same color in both themes, because it is drawn on a photo. */
export const SUBJECT_COLOR = '#3fae6a';

interface FrameStageProps {
  image: HTMLImageElement;
  size: Size;
  frame: Rect;
  setFrame: (frame: Rect) => void;
  ratio: number | null;
  subject: readonly MaskShape[];
}

const HANDLES: readonly FrameHandle[] = ['nw', 'n', 'ne', 'e', 'se', 's', 'sw', 'w'];
/** The space around the picture, so that the frame can be dragged beyond its edges. */
const AROUND = 0.35;

export function FrameStage({ image, size, frame, setFrame, ratio, subject }: FrameStageProps) {
  const { t } = useTranslation('focusExtend');
  const stage = useRef<HTMLDivElement>(null);
  const [room, setRoom] = useState<Size>({ width: 0, height: 0 });
  const pressed = useRef<{ handle: FrameHandle; x: number; y: number; frame: Rect } | null>(null);
  useEffect(() => {
    const element = stage.current;
    if (!element) return;
    const observer = new ResizeObserver(() => setRoom({ width: element.clientWidth, height: element.clientHeight }));
    observer.observe(element);
    return () => observer.disconnect();
  }, []);
  const spread = 1 + 2 * AROUND;
  const scale = Math.min(room.width / (size.width * spread), room.height / (size.height * spread));
  const left = (room.width - size.width * scale) / 2;
  const top = (room.height - size.height * scale) / 2;
  const placed = ({ x, y, width, height }: Rect) => ({
    left: left + x * scale,
    top: top + y * scale,
    width: width * scale,
    height: height * scale,
  });
  const drag = (handle: FrameHandle) => ({
    onPointerDown(event: React.PointerEvent<HTMLElement>) {
      if (event.button !== 0) return;
      event.stopPropagation();
      event.currentTarget.setPointerCapture(event.pointerId);
      pressed.current = { handle, x: event.clientX, y: event.clientY, frame };
    },
    onPointerMove(event: React.PointerEvent<HTMLElement>) {
      const { current } = pressed;
      if (!current) return;
      event.stopPropagation();
      const [dx, dy] = [(event.clientX - current.x) / scale, (event.clientY - current.y) / scale];
      setFrame(roundedFrame(dragFrame(current.frame, current.handle, dx, dy, ratio)));
    },
    onLostPointerCapture() {
      pressed.current = null;
    },
  });
  return (
    <div ref={stage} className={styles.stage} data-focus-extend>
      {scale > 0 && (
        <>
          <img src={image.src} alt="" draggable={false} style={placed({ x: 0, y: 0, ...size })} />
          {subject.length > 0 && <SubjectTint shapes={subject} size={size} style={placed({ x: 0, y: 0, ...size })} />}
          <fieldset className={styles.frame} style={placed(frame)} aria-label={t('frame')} {...drag('move')}>
            {HANDLES.map((handle) => (
              <span key={handle} data-handle={handle} {...drag(handle)} />
            ))}
            <output>
              {frame.width} × {frame.height}
            </output>
          </fieldset>
        </>
      )}
    </div>
  );
}

const TINT_SIDE = 1024;

interface SubjectTintProps {
  shapes: readonly MaskShape[];
  size: Size;
  style: React.CSSProperties;
}

function SubjectTint({ shapes, size, style }: SubjectTintProps) {
  const canvas = useRef<HTMLCanvasElement>(null);
  useEffect(() => {
    const pen = canvas.current?.getContext('2d');
    if (pen) drawMask(pen, shapes, SUBJECT_COLOR);
  }, [shapes]);
  const scale = Math.min(1, TINT_SIDE / Math.max(size.width, size.height));
  return (
    <canvas
      ref={canvas}
      className={styles.subject}
      width={Math.round(size.width * scale)}
      height={Math.round(size.height * scale)}
      style={style}
      aria-hidden
    />
  );
}
