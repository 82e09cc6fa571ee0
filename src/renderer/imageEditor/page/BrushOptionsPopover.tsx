import { useEffect, useRef } from 'react';
import { useTranslation } from 'react-i18next';
import { useEscape } from '../../ui/index.ts';
import { BrushFields } from '../panels/OptionBar.tsx';
import styles from './BrushOptionsPopover.module.css';

export interface PopoverPlace {
  tool: 'brush' | 'eraser';
  x: number;
  y: number;
}

const FROM_POINTER = 8;
/** The minimum space that the popover needs to the edges of the window. */
const ROOM = { width: 280, height: 180 };

export function popoverPosition({ x, y }: { x: number; y: number }, window: { width: number; height: number }) {
  return {
    left: Math.min(x + FROM_POINTER, window.width - ROOM.width),
    top: Math.min(y + FROM_POINTER, window.height - ROOM.height),
  };
}

/** Shows the settings of the brush beside the pointer. */
export function BrushOptionsPopover({ place, onClose }: { place: PopoverPlace; onClose: () => void }) {
  const { t } = useTranslation('imageEditor');
  const element = useRef<HTMLDivElement>(null);
  usePressOutside(element, onClose);
  useEscape(true, onClose);
  const position = popoverPosition(place, { width: innerWidth, height: innerHeight });
  return (
    <div
      ref={element}
      className={styles.popover}
      role="dialog"
      aria-label={t('options.brush')}
      style={position}
      // Otherwise, the next number keys would change the field instead of the opacity.
      onKeyDown={({ key }) => key === 'Enter' && onClose()}
    >
      <BrushFields tool={place.tool} />
    </div>
  );
}

/** Captures the press before the canvas, which would otherwise start a stroke with the old settings. */
function usePressOutside(element: React.RefObject<HTMLElement | null>, close: () => void): void {
  useEffect(() => {
    const press = (event: PointerEvent) => {
      if (event.target instanceof Node && element.current?.contains(event.target)) return;
      close();
    };
    addEventListener('pointerdown', press, { capture: true });
    return () => removeEventListener('pointerdown', press, { capture: true });
  }, [element, close]);
}
