import { type PointerEvent, type ReactNode, useEffect, useRef } from 'react';
import { useTranslation } from 'react-i18next';
import type { Point } from '../../../shared/board/model.ts';
import { isMenuClick } from '../../board/keyboard/shortcuts.ts';
import { Progress } from '../../ui/index.ts';
import { followWorkArea } from '../../ui/workArea.ts';
import { createDocumentView } from '../document/view.ts';
import { useEditorDocument, useEditorUi, useImageEditor } from '../page/editorContext.ts';
import type { Gesture, ToolPoint } from '../tools/gesture.ts';
import { toolOf } from '../tools/toolList.ts';
import { useBrushRing } from './BrushRing.tsx';
import styles from './EditorCanvas.module.css';
import { Overlay } from './Overlay.tsx';
import { toDocument } from './view.ts';

/** In screen pixels. Shorter movements count as a click, because the hand is never completely still. */
const CLICK_REACH = 3;

interface Pressed {
  gesture: Gesture;
  pointerId: number;
  from: { x: number; y: number };
  hasMoved: boolean;
  waiting: ToolPoint[];
}

interface EditorCanvasProps {
  /** `at` is a position in the window, `point` is a position in the document. */
  onMenu: (at: Point, point: Point) => void;
  children?: ReactNode;
}

export function EditorCanvas({ onMenu, children }: EditorCanvasProps) {
  const { t } = useTranslation(['imageEditor', 'aiTools']);
  const { editor } = useImageEditor();
  const room = useRef<HTMLDivElement>(null);
  const canvas = useRef<HTMLCanvasElement>(null);
  const pressed = useRef<Pressed | null>(null);
  const frame = useRef(0);
  const tool = useEditorUi((state) => toolOf(state.heldTool ?? state.tool));
  const isBusy = useEditorUi((state) => state.isBusy);
  const isWriting = useEditorUi((state) => state.textId !== null);
  const objectModel = useEditorUi((state) => state.objectModel);
  const view = useEditorUi((state) => state.view);
  const size = useEditorDocument(({ doc }) => doc);
  const ring = useBrushRing(tool);
  useDrawing(canvas);
  useRoom(room);
  useWheel(room);

  function placeOf({ clientX, clientY }: { clientX: number; clientY: number }): Point {
    const { left = 0, top = 0 } = room.current?.getBoundingClientRect() ?? {};
    return toDocument(editor.ui.getState().view, { x: clientX - left, y: clientY - top });
  }

  function pointOf(event: PointerEvent | globalThis.PointerEvent): ToolPoint {
    return {
      ...placeOf(event),
      // Only pens report their real pressure.
      pressure: event.pointerType === 'pen' ? Math.max(0.05, event.pressure) : 1,
      shift: event.shiftKey,
      alt: event.altKey,
      mod: event.ctrlKey || event.metaKey,
    };
  }

  function flush(): void {
    cancelAnimationFrame(frame.current);
    frame.current = 0;
    const { current } = pressed;
    const points = current?.waiting.splice(0);
    if (current?.hasMoved && points?.length) current.gesture.move?.(points);
  }

  function press(event: PointerEvent): void {
    if (pressed.current || isBusy || event.button > 1 || isMenuClick(event)) return;
    takeKeyboard(room.current);
    const { transform } = editor.ui.getState();
    const changesView = event.button === 1 || tool.id === 'hand' || tool.id === 'zoom';
    if (transform && !changesView) {
      // As with text, a click outside the frame only applies the change.
      editor.endTransform({ isApplied: true });
      return;
    }
    const start = event.button === 1 ? toolOf('hand').start : tool.start;
    const gesture = start(editor, pointOf(event));
    if (!gesture) return;
    room.current?.setPointerCapture(event.pointerId);
    const from = { x: event.clientX, y: event.clientY };
    pressed.current = { gesture, pointerId: event.pointerId, from, hasMoved: false, waiting: [] };
  }

  function move(event: PointerEvent): void {
    ring.follow(event);
    const { current } = pressed;
    if (!current && editor.ui.getState().corners.length > 0) editor.ui.setState({ nextCorner: placeOf(event) });
    if (current?.pointerId !== event.pointerId) return;
    // The button was released without an event, for example in another window.
    if (event.buttons === 0) {
      release(event);
      return;
    }
    const { x, y } = current.from;
    current.hasMoved ||= Math.hypot(event.clientX - x, event.clientY - y) >= CLICK_REACH;
    // The browser combines the points of a fast movement in one event.
    const events = event.nativeEvent.getCoalescedEvents?.() ?? [];
    current.waiting.push(...(events.length ? events : [event.nativeEvent]).map(pointOf));
    frame.current ||= requestAnimationFrame(flush);
  }

  function release(event: PointerEvent): void {
    const { current } = pressed;
    if (current?.pointerId !== event.pointerId) return;
    flush();
    pressed.current = null;
    void current.gesture.end?.(pointOf(event), current.hasMoved);
  }

  useEffect(() => {
    const { current } = room;
    return current ? followWorkArea(current, () => takeKeyboard(current)) : undefined;
  }, []);

  useEffect(() => {
    const cancel = (event: KeyboardEvent) => {
      const { current } = pressed;
      if (event.key !== 'Escape' || !current) return;
      event.preventDefault();
      pressed.current = null;
      current.gesture.cancel?.();
    };
    addEventListener('keydown', cancel, { capture: true });
    return () => {
      removeEventListener('keydown', cancel, { capture: true });
      // The page can be closed during a stroke. Without an end, the document would wait for it and never be saved.
      pressed.current?.gesture.cancel?.();
      pressed.current = null;
    };
  }, []);

  return (
    <div
      ref={room}
      className={styles.room}
      role="application"
      aria-label={t('canvas')}
      aria-busy={isBusy}
      // Shift+Tab in an open text must skip the canvas. Otherwise, the next letters would choose tools.
      tabIndex={isWriting ? -1 : 0}
      data-image-canvas
      data-cursor={tool.cursor}
      onPointerDown={press}
      // Not on pointerdown: the browser would then send no mousedown event, and open menus wait for it to close.
      onMouseDown={(event) => pressed.current && event.preventDefault()}
      onPointerMove={move}
      onPointerUp={release}
      onPointerCancel={() => {
        pressed.current?.gesture.cancel?.();
        pressed.current = null;
      }}
      onPointerLeave={ring.hide}
      onContextMenu={(event) => {
        event.preventDefault();
        onMenu({ x: event.clientX, y: event.clientY }, placeOf(event));
      }}
    >
      <div
        className={styles.frame}
        style={{ left: view.x, top: view.y, width: size.width * view.zoom, height: size.height * view.zoom }}
      />
      <canvas ref={canvas} className={styles.canvas} />
      <Overlay />
      {ring.element}
      {objectModel && (
        <div className={styles.floating} role="status">
          <Progress
            label={t('aiTools:mask.objectLoading')}
            percent={objectModel.percent}
            onCancel={objectModel.cancel}
          />
        </div>
      )}
      {children}
    </div>
  );
}

/** Sends the next keys to the text that is being written. Without one, they are shortcuts. */
function takeKeyboard(room: HTMLElement | null): void {
  (room?.querySelector('textarea') ?? room)?.focus({ preventScroll: true });
}

const SHOWN = ['view', 'room', 'transform', 'moving', 'comparedId'] as const;

/** Redraws once per animation frame, and only if something has changed. */
function useDrawing(canvas: React.RefObject<HTMLCanvasElement | null>): void {
  const { editor } = useImageEditor();
  useEffect(() => {
    const view = createDocumentView(editor.document);
    let frame = 0;
    const draw = () => {
      frame = 0;
      const { current } = canvas;
      const { view: shown, room, transform, moving, comparedId } = editor.ui.getState();
      if (!current || room.width === 0) return;
      const ratio = devicePixelRatio;
      const [width, height] = [Math.round(room.width * ratio), Math.round(room.height * ratio)];
      // Setting the size clears the canvas, even if the size stays the same.
      if (current.width !== width) current.width = width;
      if (current.height !== height) current.height = height;
      const { x, y, zoom } = shown;
      const matrix = transform ? [...transform.matrix] : [1, 0, 0, 1, moving?.by.x ?? 0, moving?.by.y ?? 0];
      const pixels = transform?.pixels;
      const layerIds = pixels ? [] : (transform?.layerIds ?? moving?.layerIds ?? []);
      const transforms = new Map([...layerIds].map((id) => [id, new DOMMatrix(matrix)] as const));
      view.draw(
        current,
        { x: -x / zoom, y: -y / zoom, zoom: zoom * ratio },
        {
          transforms,
          movedPixels: pixels && { ...pixels, matrix: transform.matrix },
          hidden: new Set(comparedId ? [comparedId] : []),
        },
      );
    };
    const ask = () => {
      frame ||= requestAnimationFrame(draw);
    };
    const stops = [
      view.onChange(ask),
      editor.ui.subscribe((next, last) => {
        const isSame = SHOWN.every((name) => next[name] === last[name]);
        if (!isSame) ask();
      }),
    ];
    ask();
    return () => {
      cancelAnimationFrame(frame);
      for (const stop of stops) stop();
      view.close();
    };
  }, [editor, canvas]);
}

function useRoom(room: React.RefObject<HTMLDivElement | null>): void {
  const { editor } = useImageEditor();
  useEffect(() => {
    const element = room.current;
    if (!element) return;
    const measure = () => editor.setRoom({ width: element.clientWidth, height: element.clientHeight });
    const observer = new ResizeObserver(measure);
    observer.observe(element);
    measure();
    return () => observer.disconnect();
  }, [editor, room]);
}

/** The number of pixels for each unit of the wheel: pixel, line and page. */
const WHEEL_PIXELS = [1, 20, 400];
const LARGEST_STEP = 22;

/** The same as on the board: the wheel scrolls, and Ctrl with the wheel or a pinch zooms. */
function useWheel(room: React.RefObject<HTMLDivElement | null>): void {
  const { editor } = useImageEditor();
  useEffect(() => {
    const element = room.current;
    // React adds passive wheel listeners, which can't prevent the page from zooming.
    const turn = (event: WheelEvent) => {
      event.preventDefault();
      const pixels = WHEEL_PIXELS[event.deltaMode] ?? 1;
      const [dx, dy] = [event.deltaX * pixels, event.deltaY * pixels];
      const { view } = editor.ui.getState();
      if (event.ctrlKey || event.metaKey || event.altKey) {
        const { left = 0, top = 0 } = element?.getBoundingClientRect() ?? {};
        const step = Math.max(-LARGEST_STEP, Math.min(LARGEST_STEP, dy));
        editor.zoomTo(view.zoom * Math.exp(-step / 100), { x: event.clientX - left, y: event.clientY - top });
      } else if (event.shiftKey && !dx) editor.setView({ ...view, x: view.x - dy });
      else editor.setView({ ...view, x: view.x - dx, y: view.y - dy });
    };
    element?.addEventListener('wheel', turn, { passive: false });
    return () => element?.removeEventListener('wheel', turn);
  }, [editor, room]);
}
