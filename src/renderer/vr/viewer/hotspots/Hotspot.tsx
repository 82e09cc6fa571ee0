import { type KeyboardEvent, type PointerEvent, type ReactNode, useEffect, useRef } from 'react';
import type { PanoramaController, TrackedHotspot, ViewAngles } from '../panorama/panoramaController.ts';
import styles from './Hotspots.module.css';

export interface HotspotProps {
  panorama: PanoramaController;
  yaw: number;
  pitch: number;
  label: string;
  onPress: () => void;
  onDoublePress?: (() => void) | undefined;
  /** Makes the hotspot draggable. `isNudge` is true for the small steps of the arrow keys. */
  onMove?: ((coords: ViewAngles, isNudge: boolean) => void) | undefined;
  selected?: boolean;
  /** Marks a hotspot that visitors don't see. */
  isHidden?: boolean | undefined;
  children: ReactNode;
}

const DRAG_THRESHOLD_PX = 4;
const DEGREE = Math.PI / 180;
const KEY_STEPS: Readonly<Record<string, ViewAngles>> = {
  ArrowLeft: { yaw: -DEGREE, pitch: 0 },
  ArrowRight: { yaw: DEGREE, pitch: 0 },
  ArrowUp: { yaw: 0, pitch: -DEGREE },
  ArrowDown: { yaw: 0, pitch: DEGREE },
};

/** An element that stays at its place in the panorama while the view turns. */
export function Hotspot({
  panorama,
  yaw,
  pitch,
  label,
  onPress,
  onDoublePress,
  onMove,
  selected,
  isHidden,
  children,
}: HotspotProps) {
  const element = useRef<HTMLDivElement>(null);
  const tracked = useRef<TrackedHotspot>(null);
  const drag = useRef<{ x: number; y: number; coords: ViewAngles | null } | null>(null);

  useEffect(() => {
    if (!element.current) return;
    const created = panorama.createTrackedHotspot(element.current, { yaw: 0, pitch: 0 });
    tracked.current = created;
    return () => created.remove();
  }, [panorama]);
  useEffect(() => {
    const isKnown = Number.isFinite(yaw) && Number.isFinite(pitch);
    tracked.current?.moveTo(isKnown ? { yaw, pitch } : { yaw: 0, pitch: 0 });
  }, [yaw, pitch]);

  const start = (event: PointerEvent<HTMLButtonElement>) => {
    if (!onMove || event.button !== 0) return;
    event.currentTarget.setPointerCapture(event.pointerId);
    drag.current = { x: event.clientX, y: event.clientY, coords: null };
  };
  const move = (event: PointerEvent) => {
    const running = drag.current;
    if (!running) return;
    const distance = Math.hypot(event.clientX - running.x, event.clientY - running.y);
    if (!running.coords && distance < DRAG_THRESHOLD_PX) return;
    const coords = panorama.screenToViewCoordinates(event);
    if (!coords) return;
    running.coords = coords;
    tracked.current?.moveTo(coords);
  };
  const end = () => {
    const coords = drag.current?.coords;
    drag.current = null;
    if (coords) onMove?.(coords, false);
  };

  const moveByKey = (event: KeyboardEvent) => {
    const step = KEY_STEPS[event.key];
    if (!onMove || !step) return;
    event.preventDefault();
    onMove({ yaw: yaw + step.yaw, pitch: pitch + step.pitch }, true);
  };

  return (
    <div
      ref={element}
      className={styles.hotspot}
      data-selected={selected || undefined}
      data-hidden={isHidden || undefined}
      data-editing={onMove ? true : undefined}
    >
      <button
        type="button"
        className={styles.press}
        aria-label={label}
        aria-pressed={selected}
        data-entry={onMove ? true : undefined}
        onPointerDown={start}
        onPointerMove={move}
        onPointerUp={end}
        onPointerCancel={end}
        onKeyDown={moveByKey}
        onClick={onPress}
        onDoubleClick={onDoublePress}
      >
        {children}
      </button>
    </div>
  );
}
