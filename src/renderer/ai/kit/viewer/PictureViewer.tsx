/**
 * Shows a picture that can be zoomed and moved. The wheel moves the picture, and Ctrl with the wheel or a pinch zooms,
 * like on the board. Dragging also moves it, unless a tool on the picture handles the pointer, such as a brush. The
 * space bar and the middle button always move it.
 */
import { Maximize, ZoomIn, ZoomOut } from 'lucide-react';
import {
  type CSSProperties,
  type KeyboardEvent,
  type PointerEvent,
  type ReactNode,
  useEffect,
  useRef,
  useState,
} from 'react';
import { useTranslation } from 'react-i18next';
import type { Point, Size } from '../../../../shared/board/model.ts';
import { applyWheelViewport } from '../../../board/canvas/applyWheelViewport.ts';
import type { Viewport } from '../../../board/canvas/viewportControl.ts';
import { IconButton } from '../../../ui/index.ts';
import styles from './PictureViewer.module.css';
import { fittedViewport, keptInView, type PictureView, usePictureView, zoomedBy } from './pictureView.ts';

export interface PictureViewerProps {
  /** The size in pixels. Everything that is drawn on the picture uses the same unit. */
  size: Size;
  label: string;
  view?: PictureView | undefined;
  /**
   * The picture and everything that is drawn on it. Lines that must keep their width are divided by `--zoom` in their
   * styles.
   */
  children: ReactNode;
  /**
   * Rendered above the picture without moving with it, for example a divider. Its styles can use the position of the
   * picture: `--left`, `--top`, `--right` and `--bottom`, and `--room` for the width of the viewer. All are in pixels,
   * without the unit.
   */
  overlay?: ReactNode;
  /** Shown beside the zoom buttons. */
  tools?: ReactNode;
  /** False if another viewer with the same view shows the zoom buttons. */
  hasZoom?: boolean;
}

const NO_ROOM: Size = { width: 0, height: 0 };

export function PictureViewer(props: PictureViewerProps) {
  const { size, label, children, overlay, tools, hasZoom = true } = props;
  const { t } = useTranslation('aiTools');
  const own = usePictureView();
  const view = props.view ?? own;
  const surface = useRef<HTMLElement>(null);
  const [room, setRoom] = useState(NO_ROOM);
  const dragged = useRef<{ from: Point; viewport: Viewport } | null>(null);
  const [isSpaceDown, setSpaceDown] = useState(false);
  const viewport = view.isFitted ? fittedViewport(size, room) : view.viewport;
  const move = (next: Viewport) => view.set(keptInView(next, size, room));

  useEffect(() => {
    const element = surface.current;
    if (!element) return;
    const observer = new ResizeObserver(() => setRoom({ width: element.clientWidth, height: element.clientHeight }));
    observer.observe(element);
    return () => observer.disconnect();
  }, []);

  // React adds passive wheel listeners, which can't prevent the page from zooming.
  const onWheel = useRef<(event: WheelEvent) => void>(() => {});
  useEffect(() => {
    onWheel.current = (event) => {
      applyWheelViewport(event, { getViewport: () => viewport, setViewport: move });
    };
  });
  useEffect(() => {
    const element = surface.current;
    const listen = (event: WheelEvent) => onWheel.current(event);
    element?.addEventListener('wheel', listen, { passive: false });
    return () => element?.removeEventListener('wheel', listen);
  }, []);

  const zoom = (steps: number) => move(zoomedBy(viewport, steps, { x: room.width / 2, y: room.height / 2 }));
  const showPixels = () => zoom(Math.log(1 / viewport.zoom) / Math.log(1.25));

  function press(event: KeyboardEvent): void {
    if (event.target !== event.currentTarget && event.key !== ' ') return;
    const keys: Record<string, () => void> = {
      '+': () => zoom(1),
      '=': () => zoom(1),
      '-': () => zoom(-1),
      '0': view.fit,
      '1': showPixels,
      ' ': () => setSpaceDown(true),
    };
    const run = event.ctrlKey || event.metaKey || event.altKey ? undefined : keys[event.key];
    if (!run) return;
    event.preventDefault();
    run();
  }

  function hold(event: PointerEvent): void {
    dragged.current = { from: { x: event.clientX, y: event.clientY }, viewport };
    surface.current?.setPointerCapture(event.pointerId);
  }
  const release = () => {
    dragged.current = null;
  };

  return (
    <div className={styles.viewer}>
      <section
        ref={surface}
        className={styles.surface}
        // biome-ignore lint/a11y/noNoninteractiveTabindex: it handles the zoom keys
        tabIndex={0}
        aria-label={label}
        data-grab={isSpaceDown || undefined}
        data-entry
        style={
          {
            '--zoom': viewport.zoom,
            '--left': viewport.x,
            '--top': viewport.y,
            '--right': viewport.x + size.width * viewport.zoom,
            '--bottom': viewport.y + size.height * viewport.zoom,
            '--room': room.width,
          } as CSSProperties
        }
        onKeyDown={press}
        onKeyUp={({ key }) => key === ' ' && setSpaceDown(false)}
        onBlur={() => setSpaceDown(false)}
        onPointerDownCapture={(event) => {
          if (event.button !== 1 && !(isSpaceDown && event.button === 0)) return;
          event.preventDefault();
          event.stopPropagation();
          hold(event);
        }}
        onPointerDown={(event) => event.button === 0 && hold(event)}
        onPointerMove={({ clientX, clientY }) => {
          if (!dragged.current) return;
          const { from, viewport: first } = dragged.current;
          move({ ...first, x: first.x + clientX - from.x, y: first.y + clientY - from.y });
        }}
        onPointerUp={release}
        onPointerCancel={release}
        onDoubleClick={({ target }) => {
          // Many people double-click buttons, for example the number of an area.
          if (target instanceof Element && target.closest('button')) return;
          if (view.isFitted) showPixels();
          else view.fit();
        }}
      >
        <div
          className={styles.picture}
          style={{
            width: size.width,
            height: size.height,
            transform: `translate(${viewport.x}px, ${viewport.y}px) scale(${viewport.zoom})`,
            visibility: room.width ? undefined : 'hidden',
          }}
        >
          {children}
        </div>
        {overlay}
      </section>
      {(hasZoom || tools) && (
        <div className={styles.tools}>
          {tools}
          {hasZoom && (
            <div className={styles.zoom}>
              <IconButton icon={ZoomOut} size="sm" label={t('viewer.zoomOut')} tipSide="top" onClick={() => zoom(-1)} />
              <button type="button" className={styles.percent} title={t('viewer.fullSize')} onClick={showPixels}>
                {Math.round(viewport.zoom * 100)}%
              </button>
              <IconButton icon={ZoomIn} size="sm" label={t('viewer.zoomIn')} tipSide="top" onClick={() => zoom(1)} />
              <IconButton icon={Maximize} size="sm" label={t('viewer.fit')} tipSide="top" onClick={view.fit} />
            </div>
          )}
        </div>
      )}
    </div>
  );
}
