import { type ReactNode, useEffect, useLayoutEffect, useMemo, useRef } from 'react';
import { useTranslation } from 'react-i18next';
import { useStore } from 'zustand';
import { followClipboard } from '../clipboard/boardClipboard.ts';
import { createPointerInput } from '../gestures/pointerInput.ts';
import { followPinch, keepFocusAfterTap } from '../gestures/touch.ts';
import { followKeys } from '../keyboard/followKeys.ts';
import { isEditableTarget } from '../keyboard/isEditableTarget.ts';
import { refitTablesAfterUndo } from '../nodes/table/fitRows.ts';
import { SelectionOverlay } from '../overlay/SelectionOverlay.tsx';
import { refitTextsOfOthers } from '../text/fitHeightToText.ts';
import styles from './BoardCanvas.module.css';
import { CanvasContext } from './CanvasContext.ts';
import type { BoardCanvasCore } from './canvas.ts';
import { FlowLayer } from './FlowLayer.tsx';
import { FocusKey } from './FocusKey.tsx';
import { FarLayer } from './far/FarLayer.tsx';
import { followViewportMemory } from './followViewportMemory.ts';
import { BoardGridBackdrop } from './GridBackdrop.tsx';
import { followView } from './mounting.ts';
import { followDoubleClick, followWheelAndMenu } from './mouseInput.ts';
import { SelectionAnnouncement } from './SelectionAnnouncement.tsx';
import { ZoomStyleVariables } from './ZoomStyleVariables.tsx';

interface BoardCanvasProps {
  canvas: BoardCanvasCore;
  /** Toolbars and panels that float over the board. */
  children?: ReactNode;
}

/** The infinite canvas. It fills its parent. */
export function BoardCanvas({ canvas, children }: BoardCanvasProps) {
  const { t } = useTranslation('canvas');
  const frame = useRef<HTMLDivElement>(null);
  const context = useMemo(
    () => ({
      canvas,
      pointerInput: createPointerInput({ canvas, gestureOf: (tool) => canvas.features.toolOf(tool)?.gesture ?? null }),
    }),
    [canvas],
  );
  const tool = useStore(canvas.state, (state) => state.tool);
  const isMoving = useStore(canvas.state, (state) => state.isMoving);

  useLayoutEffect(() => {
    const element = frame.current;
    if (!element) return;
    const measure = () => {
      const { x, y, width, height } = element.getBoundingClientRect();
      canvas.viewport.setFrame({ x, y, width, height });
    };
    measure();
    const observer = new ResizeObserver(measure);
    observer.observe(element);
    return () => observer.disconnect();
  }, [canvas]);

  useEffect(() => {
    const element = frame.current;
    if (!element) return;
    const releases = [
      followView(canvas),
      followViewportMemory(canvas),
      followPinch(canvas, context.pointerInput, element),
      keepFocusAfterTap(element),
      context.pointerInput.attach(element),
      followWheelAndMenu(canvas, element),
      followDoubleClick(canvas, element),
      followKeys(canvas, element),
      followClipboard(canvas, element),
      refitTextsOfOthers(canvas),
      refitTablesAfterUndo(canvas),
    ];
    canvas.state.setState({ isShown: true });
    // Focus the new board, so that keys and the clipboard don't go to the element that opened it.
    const focused = document.activeElement;
    if (!isEditableTarget(focused) && !focused?.closest('[role="dialog"]')) element.focus({ preventScroll: true });
    return () => {
      // End editing, so that a text that was left empty is deleted. It would stay on the board as an invisible node.
      canvas.editText(null);
      canvas.state.setState({ isShown: false });
      for (const release of releases) release();
      canvas.viewport.attach(null);
    };
  }, [canvas, context]);

  return (
    <CanvasContext value={context}>
      <div
        ref={frame}
        className={styles.canvas}
        style={{ cursor: canvas.features.toolOf(tool)?.cursor }}
        role="application"
        aria-label={t('label')}
        // biome-ignore lint/a11y/noNoninteractiveTabindex: the board takes the keys of everything on it
        tabIndex={0}
        data-board-canvas
        data-moving={isMoving || undefined}
      >
        <BoardGridBackdrop />
        <div className={styles.nodes}>
          <FarLayer />
          <FlowLayer />
        </div>
        <SelectionOverlay />
        <ZoomStyleVariables target={frame} />
        <SelectionAnnouncement />
        <FocusKey />
        {children}
      </div>
    </CanvasContext>
  );
}
