/** Controls the position, size and visibility of a window. */
import { setTimeout as wait } from 'node:timers/promises';
import type { AppWindow, Rect, WindowOptions } from '../contract.ts';
import { type CommandParameters, dismiss, type Protocol } from '../protocol.ts';
import type { NativeWindow } from './nativeWindows.ts';
import { placeExpression } from './placement.ts';

export interface WindowFrame
  extends Pick<AppWindow, 'visible' | 'minimized' | 'maximized'>,
    Pick<AppWindow, 'show' | 'hide' | 'focus' | 'minimize' | 'maximize' | 'restore' | 'bounds' | 'setBounds'> {
  /** Hides a window that has just opened. */
  conceal(native: NativeWindow): Promise<void>;
  /** Applies size and position to a window that has just opened. */
  place(native: NativeWindow): void;
  /** Call this after the window was moved, resized, minimized or restored. */
  refresh(): void;
  end(): void;
}

type Bounds = CommandParameters<'Browser.setWindowBounds'>['bounds'];
type WindowState = 'normal' | 'minimized' | 'maximized' | 'fullscreen';

/** A size below the minimum is corrected only after the user has released the window's edge. */
const CORRECTION_DELAY_MS = 300;
/** Window managers need a moment to minimize a window. */
const MINIMIZE_CHECKS = 10;
const MINIMIZE_CHECK_DELAY_MS = 50;
/** Farther left than any screen is wide. */
const OFF_SCREEN_LEFT = -20_000;

export function createWindowFrame({
  protocol,
  native,
  headless,
  options,
}: {
  protocol: Protocol;
  native: () => Promise<NativeWindow>;
  headless: boolean;
  options: WindowOptions;
}): WindowFrame {
  const { minWidth = 0, minHeight = 0 } = options;
  let visible = options.show !== false;
  let state: WindowState = 'normal';
  let correction: NodeJS.Timeout | undefined;
  /** True if the window is hidden by its position off the screen, because there is no window manager. */
  let offScreen = false;

  const act = (work: (native: NativeWindow) => Promise<unknown>) => dismiss(native().then(work));

  async function applyBounds(window: NativeWindow, bounds: Bounds) {
    await protocol.send('Browser.setWindowBounds', { windowId: await window.windowId, bounds });
  }

  function changeState(next: WindowState) {
    state = next;
    act((window) => applyBounds(window, { windowState: next }));
  }

  function bringForward() {
    act(({ targetId }) => protocol.send('Target.activateTarget', { targetId }));
  }

  /** Makes a hidden page behave as if it were visible, so that it has finished rendering when it is shown. */
  function emulateFocus({ session }: NativeWindow, enabled: boolean) {
    return session.send('Emulation.setFocusEmulationEnabled', { enabled });
  }

  async function conceal(window: NativeWindow) {
    if (headless) return;
    // Not awaited: the answer comes only after the page has started to run.
    dismiss(emulateFocus(window, true));
    state = 'minimized';
    await applyBounds(window, { windowState: 'minimized' });
    if ((await becomesMinimized(window)) || visible) return;
    // Without a window manager, windows can't be minimized, and a hidden window would cover the others. So it is moved
    // off the screen.
    offScreen = true;
    await moveOffScreen(window);
  }

  async function becomesMinimized(window: NativeWindow): Promise<boolean> {
    for (let check = 0; check < MINIMIZE_CHECKS; check++) {
      await readBounds(window);
      if (state === 'minimized') return true;
      await wait(MINIMIZE_CHECK_DELAY_MS);
    }
    return false;
  }

  function moveOffScreen(window: NativeWindow) {
    const { width, height } = options;
    return applyBounds(window, { left: OFF_SCREEN_LEFT, top: 0, width, height });
  }

  function place(window: NativeWindow) {
    if (offScreen) return dismiss(moveOffScreen(window));
    dismiss(window.session.send('Runtime.evaluate', { expression: placeExpression(options), userGesture: true }));
  }

  async function readBounds({ windowId }: NativeWindow): Promise<Rect> {
    const { bounds } = await protocol.send('Browser.getWindowBounds', { windowId: await windowId });
    const { left = 0, top = 0, width = options.width, height = options.height, windowState = 'normal' } = bounds;
    state = windowState;
    return { x: left, y: top, width, height };
  }

  return {
    get visible() {
      return visible;
    },
    get minimized() {
      return visible && state === 'minimized';
    },
    get maximized() {
      return state === 'maximized';
    },
    show() {
      if (!visible && !headless) {
        changeState('normal');
        act((window) => emulateFocus(window, false));
        if (offScreen) {
          offScreen = false;
          act(async (window) => place(window));
        }
      }
      visible = true;
      bringForward();
    },
    hide() {
      visible = false;
      act(conceal);
    },
    focus() {
      if (visible) bringForward();
    },
    minimize: () => changeState('minimized'),
    maximize() {
      if (state === 'minimized') changeState('normal');
      changeState('maximized');
    },
    restore: () => changeState('normal'),
    bounds: async () => readBounds(await native()),
    setBounds({ x: left, y: top, width, height }) {
      act((window) => applyBounds(window, { left, top, width, height }));
    },
    conceal,
    place,
    refresh() {
      clearTimeout(correction);
      correction = setTimeout(() => {
        act(async (window) => {
          const { width, height } = await readBounds(window);
          if (state !== 'normal' || !visible || (width >= minWidth && height >= minHeight)) return;
          const least = { width: Math.max(width, minWidth), height: Math.max(height, minHeight) };
          await applyBounds(window, least);
        });
      }, CORRECTION_DELAY_MS).unref();
    },
    end: () => clearTimeout(correction),
  };
}
