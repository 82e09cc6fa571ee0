/** Combines the browser's window, its page and the bridge into one window object. */
import { bridgeScript } from '../bridge/bridgeScript.ts';
import type { BridgeServer } from '../bridge/bridgeServer.ts';
import type { AppWindow, Off, PageEvents, WindowEvents, WindowOptions } from '../contract.ts';
import { createEvents, isPrevented } from '../events.ts';
import { partitionOrigin } from '../pages/requestGuard.ts';
import { dismiss, type Protocol, type Session } from '../protocol.ts';
import { type FileChooser, followFileChoosers } from './fileChooser.ts';
import { readFilePaths } from './filePaths.ts';
import { createInputBlocker, type InputBlocker } from './inputBlocker.ts';
import type { NativeWindow, NativeWindows } from './nativeWindows.ts';
import type { NavigationGate } from './navigationGate.ts';
import { createPage } from './page.ts';
import type { PageLoads } from './pageLoads.ts';
import { titleBarExpression, titleExpression } from './pageTitle.ts';
import type { PageNotice } from './pageWatch.ts';
import { preparePage } from './preparePage.ts';
import { createTopFrame } from './topFrame.ts';
import { createWatchdog } from './watchdog.ts';
import { createWindowFrame } from './windowFrame.ts';

/** The interface that a window offers to the code that manages all windows. */
export interface WindowHost {
  readonly window: AppWindow;
  /** Null until the browser's window is open. */
  readonly native: NativeWindow | null;
  readonly focused: boolean;
  /**
   * Another window calls this to block the input of this one. The function that it returns lifts
   * the block.
   */
  readonly hold: InputBlocker['hold'];
  /** The page called `window.open`. */
  openWindow(url: string): void;
  /** The page's process has ended. */
  crashed(reason: string, exitCode: number | null): void;
  /** The browser's window has closed. */
  lost(): void;
}

export interface WindowParts {
  id: number;
  options: WindowOptions;
  /**
   * Blocked while this window is shown, if `options.modal` is set. When the parent closes, this
   * window is destroyed with it.
   */
  parent: WindowHost | null;
  protocol: Protocol;
  natives: NativeWindows;
  gate: NavigationGate;
  /** Null if the browser's own dialog shows the right files. */
  fileChooser: FileChooser | null;
  bridge: BridgeServer;
  headless: boolean;
  pagePatienceMs: number | undefined;
  addressOf(path: string, query: Record<string, string> | undefined, origin: string): string;
  onClosed(): void;
}

/**
 * The browser's window is opened on first need through `openOnce`, or right at the end if the
 * frame is already visible. `open` then fills in `native`, and `destroy` ends all parts once. In
 * between, pages, frames and timers can call in before the window is open or after it is gone, so
 * the functions here check for both.
 */
export function createAppWindow(parts: WindowParts): WindowHost {
  const { options, parent, protocol, natives, gate, headless } = parts;
  const events = createEvents<WindowEvents>();
  const pageEvents = createEvents<PageEvents>();
  const topFrame = createTopFrame();
  // Set in the middle of `open` and not cleared by `destroy`, so code that sends something to the
  // page must check `destroyed` as well.
  let native: (NativeWindow & { loads: PageLoads }) | null = null;
  let opening: ReturnType<typeof open> | null = null;
  let destroyed = false;
  let focused = false;
  let releaseParent: Off = () => {};
  let openWindow: (url: string) => void = () => {};
  let { titleBar } = options;
  let devToolsId: string | null = null;

  // The promise is kept from the first call on, so callers that arrive while the window is still
  // opening share it. Only the first address counts: `openOnce('a')` followed by `openOnce('b')`
  // opens one window with `a`.
  const openOnce = (address?: string) => {
    opening ??= open(address);
    return opening;
  };
  // Drops the expression if there is no browser window yet or any more. What is set too early has
  // to be applied again later: `open` does so for the title from the options, and each finished
  // load for the title bar.
  const runInPage = (expression: string) => {
    if (native && !destroyed) dismiss(native.session.send('Runtime.evaluate', { expression }));
  };
  // If input is blocked before the window is open, nothing is sent here, and `open` sends the
  // block once the page has started.
  const input = createInputBlocker((ignore) => {
    if (native && !destroyed) dismiss(native.session.send('Input.setIgnoreInputEvents', { ignore }));
  });
  const frame = createWindowFrame({ protocol, native: openOnce, headless, options });
  const watchdog = createWatchdog({
    // A page that is stuck in a script cannot evaluate even this, while a working page answers
    // without side effects.
    ask: async () => native?.session.send('Runtime.evaluate', { expression: '0' }),
    onChange: (event) => events.emit(event),
    patienceMs: parts.pagePatienceMs,
  });
  const page = createPage({
    id: parts.id,
    protocol,
    events: pageEvents,
    topFrame,
    frame,
    watchdog,
    native: openOnce,
    isDestroyed: () => destroyed,
    addressOf: (path, query) => parts.addressOf(path, query, partitionOrigin(options.partition)),
    send: (channel, args) => bridgeEnd?.send(channel, args),
    toggleDevTools: ({ targetId }) => dismiss(toggleDevTools(targetId)),
    setWindowOpenHandler(handler) {
      openWindow = handler;
    },
  });
  // `send` above reads this constant only when it is called, so `createPage` must not send
  // anything while it runs.
  const bridgeEnd = options.prePageScript
    ? parts.bridge.open({
        page,
        frameOf: topFrame.claimedBy,
        // The browser may have been given readable copies, so each path is translated back to its
        // original, and a path without one stays as it is. Files that a script created have an
        // empty path: the event omits them, but the returned list keeps them in their positions.
        async pathsOf(name) {
          const read = await readFilePaths((await openOnce()).session, name);
          const paths = read.map((path) => parts.fileChooser?.files.originalOf(path) ?? path);
          pageEvents.emit('files-picked', paths.filter(Boolean));
          return paths;
        },
      })
    : null;

  async function open(address: string | null = null) {
    // A listener for 'ready-to-show' shows the window with the first paint. Opening it in its final place causes less
    // flicker than moving it there later.
    const hidden = !headless && !frame.visible && !events.hasListener('ready-to-show');
    const { start, ...found } = await natives.open({ size: options, hidden, address });
    const loads = preparePage(found.session, found.targetId, {
      events: pageEvents,
      firstAddress: address,
      topFrame,
      gate,
      script: bridgeEnd && bridgeScript(bridgeEnd.token, options.prePageScript ?? ''),
      isEnding: () => destroyed,
      onClose: requestClose,
      onNotice: handleNotice,
    });
    // Assigned before the awaits below, so that a `destroy` during one of them finds the window
    // and can close it.
    native = { ...found, loads };
    watchBlockingDialogs(found.session);
    if (parts.fileChooser) followFileChoosers(found.session, window, parts.fileChooser);
    if (hidden) await frame.conceal(native);
    // Called only after the listeners are registered and a hidden window is concealed.
    await start();
    // If `destroy` ran while `natives.open` was pending, `native` was still null and nothing could
    // be closed. The window that has arrived since is closed here.
    if (destroyed) closeNative();
    frame.place(native);
    if (options.title) runInPage(titleExpression(options.title));
    if (input.held) dismiss(found.session.send('Input.setIgnoreInputEvents', { ignore: true }));
    return native;
  }

  /** A browser dialog such as `alert` blocks the page, which must not be mistaken for a page that hangs. */
  function watchBlockingDialogs(session: Session) {
    session.on('Page.javascriptDialogOpening', watchdog.stop);
    session.on('Page.javascriptDialogClosed', watchdog.start);
  }

  // The first call finds no id, opens the tools and stores their id. The second closes that target
  // and opens nothing. If the user has closed the tools before, closing them fails and gives null,
  // so the same call opens them again.
  async function toggleDevTools(targetId: string) {
    const shown = devToolsId;
    devToolsId = null;
    // Fails if the user has closed the developer tools in the meantime.
    const isClosed = shown && (await protocol.send('Target.closeTarget', { targetId: shown }).catch(() => null));
    if (!isClosed) devToolsId = (await protocol.send('Target.openDevTools', { targetId })).targetId;
  }

  function closeNative() {
    if (!native) return;
    gate.forget(native.targetId);
    dismiss(protocol.send('Target.closeTarget', { targetId: native.targetId }));
  }

  function handleNotice(notice: PageNotice) {
    if (notice.kind === 'placement') frame.refresh();
    if (notice.kind === 'link') openWindow(notice.url);
    // The page has already handled the key, and browser shortcuts are disabled, so there is nothing to prevent.
    if (notice.kind === 'key') pageEvents.emit('key-down', { ...notice, prevent() {} });
    // A hidden page is made to believe that it has the focus, so its focus events are ignored.
    if (notice.kind === 'focus' && frame.visible) takeFocus();
    // Only a focus that was reported can be lost, so 'blur' is not emitted without a 'focus'
    // before it. `destroy` resets `focused` without emitting 'blur'.
    if (notice.kind === 'blur' && focused) {
      focused = false;
      events.emit('blur');
    }
  }

  // While another window is in front of this one, it gets the focus instead, and this window
  // reports none.
  function takeFocus() {
    if (input.inFront) input.inFront.focus();
    else if (!focused) {
      focused = true;
      events.emit('focus');
    }
  }

  function blockParent() {
    if (options.modal && parent) releaseParent = parent.hold(window);
  }

  // Serves both `close` and a close that the page reports. A listener of 'close' can prevent it,
  // whereas `destroy` doesn't ask.
  function requestClose() {
    if (!destroyed && !isPrevented((request) => events.emit('close', request))) destroy();
  }

  // The flag is set before anything is ended, because closing the browser's window can lead back
  // here through `lost`, and the second call must do nothing. 'closed' is emitted after the parent
  // is released and the bridge is closed.
  function destroy() {
    if (destroyed) return;
    destroyed = true;
    focused = false;
    watchdog.stop();
    frame.end();
    releaseParent();
    bridgeEnd?.close();
    topFrame.end();
    closeNative();
    pageEvents.emit('destroyed');
    events.emit('closed');
    parts.onClosed();
  }

  const window: AppWindow = {
    id: parts.id,
    page,
    get destroyed() {
      return destroyed;
    },
    get visible() {
      return !destroyed && frame.visible;
    },
    get minimized() {
      return frame.minimized;
    },
    get maximized() {
      return frame.maximized;
    },
    show() {
      // Must be checked before the frame is shown, so that the parent is blocked only on the
      // change from hidden to visible. A second hold would overwrite `releaseParent`, and the
      // first one could never be released.
      if (!frame.visible) blockParent();
      frame.show();
      // Without a browser window there is nothing to check yet. The first finished load starts the
      // watchdog then.
      if (native) watchdog.start();
    },
    hide() {
      releaseParent();
      watchdog.stop();
      frame.hide();
    },
    focus: frame.focus,
    minimize: frame.minimize,
    maximize: frame.maximize,
    unmaximize: frame.restore,
    restore: frame.restore,
    close: requestClose,
    destroy,
    bounds: frame.bounds,
    setBounds: frame.setBounds,
    setTitle: (title) => runInPage(titleExpression(title)),
    // Remembered as well as applied, because a newly loaded document has lost the earlier title
    // bar. The listener for 'did-finish-load' below applies the latest value again.
    setTitleBar(next) {
      titleBar = next;
      runInPage(titleBarExpression(next));
    },
    on: events.on,
    once: events.once,
  };

  // Emitted for the first load only, while the listener below runs again after each reload or
  // navigation.
  pageEvents.once('did-finish-load', () => events.emit('ready-to-show'));
  pageEvents.on('did-finish-load', () => {
    // Hidden pages are not checked for hangs, because no user is waiting for them.
    if (frame.visible) watchdog.start();
    if (titleBar) runInPage(titleBarExpression(titleBar));
  });
  pageEvents.on('gone', watchdog.stop);
  // Uses `destroy` rather than `requestClose`, so a child cannot prevent being closed along with
  // its parent.
  parent?.window.once('closed', destroy);
  // A window that starts hidden gets no browser window here, only when one of its parts calls
  // `openOnce`.
  if (frame.visible) {
    blockParent();
    dismiss(openOnce());
  }

  return {
    window,
    get native() {
      return native;
    },
    get focused() {
      return focused;
    },
    hold: input.hold,
    // Looks the handler up at each call, because `setWindowOpenHandler` can replace it later.
    // Until then, the call does nothing.
    openWindow: (url) => openWindow(url),
    crashed: (reason, exitCode) => pageEvents.emit('gone', { reason, exitCode }),
    lost: destroy,
  };
}
