import type { PointerEvent, ReactNode } from 'react';
import styles from './RoomStage.module.css';

interface HandleProps {
  label: string;
  at: readonly [number, number] | null | undefined;
  kind: 'turn' | 'lift' | 'resize' | 'move';
  /** Called at the start of a drag. Returns the handler for all further movements. */
  onDrag: (start: PointerEvent) => (event: PointerEvent) => void;
  children?: ReactNode;
}

/** A round handle that can be dragged. Everything that it does is also possible with the keyboard or the fields. */
export function Handle({ label, at, kind, onDrag, children }: HandleProps) {
  if (!at) return null;
  const press = (event: PointerEvent<SVGGElement>) => {
    if (event.button !== 0) return;
    event.stopPropagation();
    const element = event.currentTarget;
    element.setPointerCapture(event.pointerId);
    const follow = onDrag(event);
    const move = (moved: globalThis.PointerEvent) => follow(moved as unknown as PointerEvent);
    const stop = () => {
      element.removeEventListener('pointermove', move);
      element.removeEventListener('lostpointercapture', stop);
    };
    element.addEventListener('pointermove', move);
    element.addEventListener('lostpointercapture', stop);
  };
  return (
    <g className={styles.handle} data-handle={kind} transform={`translate(${at[0]} ${at[1]})`} onPointerDown={press}>
      <title>{label}</title>
      <circle r={14} className={styles.reach} />
      <circle r={kind === 'resize' ? 5 : 9} />
      {children}
    </g>
  );
}
