/** A window of the program: joins the browser's window, its page and the bridge behind one object. */

import { bridgeScript } from '../bridge/bridgeScript.ts';
import type { BridgeServer } from '../bridge/bridgeServer.ts';
import type { AppWindow, Off, PageEvents, TitleBar, WindowEvents, WindowOptions } from '../contract.ts';
import { createEvents, isPrevented } from '../events.ts';
import { partitionOrigin } from '../pages/requestGuard.ts';
import { dismiss, type Protocol, type Session } from '../protocol.ts';
import { readFilePaths } from './filePaths.ts';
import { answerLeaveQuestions } from './leaveQuestions.ts';
import type { NativeWindow, NativeWindows } from './nativeWindows.ts';
import type { NavigationGate, NavigationRequest } from './navigationGate.ts';
import { createPage } from './page.ts';
import { createPageLoads, type PageLoads } from './pageLoads.ts';
import { NOTICE_BINDING, type PageNotice, WATCH_WORLD, watchScript } from './pageWatch.ts';
import { createTopFrame } from './topFrame.ts';
import { createWatchdog } from './watchdog.ts';
import { createWindowFrame } from './windowFrame.ts';

/** A window as the host sees it. */
export interface WindowHost {
  readonly window: AppWindow;
  readonly targetId: string | null;
  /** Null until the browser's window is open. */
  readonly session: Session | null;
  readonly focused: boolean;
  /** The window takes no input until it is released; a click on it leads to the window that stands in its way. */
  hold(inFront?: AppWindow): Off;
  /** The page asked for another window. */
  openWindow(url: string): void;
  /** Its browser window has closed by itself. */
  lost(): void;
  crashed(reason: string, exitCode: number | null): void;
}

export interface WindowParts {
  id: number;
  options: WindowOptions;
  parent: WindowHost | null;
  protocol: Protocol;
  natives: NativeWindows;
  gate: NavigationGate;
  bridge: BridgeServer;
  headless: boolean;
  pagePatienceMs: number | undefined;
  addressOf(path: string, query: Record<string, string> | undefined, origin: string): string;
  onClosed(): void;
}

export function createAppWindow(parts: WindowParts): WindowHost {
  const { options, parent, protocol, natives, gate, headless } = parts;
  const events = createEvents<WindowEvents>();
  const pageEvents = createEvents<PageEvents>();
  const topFrame = createTopFrame();
  const holders = new Set<{ inFront: AppWindow | undefined }>();
  let native: (NativeWindow & { loads: PageLoads }) | null = null;
  let opening: ReturnType<typeof open> | null = null;
  let destroyed = false;
  let focused = false;
  let releaseParent: Off = () => {};
  let openWindow: (url: string) => void = () => {};
  let { titleBar } = options;

  const openOnce = () => {
    opening ??= open();
    return opening;
  };
  const frame = createWindowFrame({ protocol, native: openOnce, headless, options });
  const watchdog = createWatchdog({
    ask: async () => native?.session.send('Runtime.evaluate', { expression: '0' }),
    onChange: (event) => events.emit(event),
    patienceMs: parts.pagePatienceMs,
  });

  const page = createPage({
    id: parts.id,
    events: pageEvents,
    topFrame,
    frame,
    native: openOnce,
    isDestroyed: () => destroyed,
    addressOf: (path, query) => parts.addressOf(path, query, partitionOrigin(options.partition)),
    send: (channel, args) => bridgeEnd?.send(channel, args),
    openDevTools() {
      if (native) dismiss(protocol.send('Target.openDevTools', { targetId: native.targetId }));
    },
    setWindowOpenHandler(handler) {
      openWindow = handler;
    },
    pauseWatchdog() {
      watchdog.stop();
      return watchdog.start;
    },
  });
  const bridgeEnd = options.prePageScript
    ? parts.bridge.open({
        page,
        frameOf: topFrame.claimedBy,
        pathsOf: async (name) => readFilePaths((await openOnce()).session, name),
      })
    : null;

  async function open() {
    // Whoever waits for the first picture shows the window with it: opened in its place it flickers less.
    const hidden = !frame.visible && !events.hasListener('ready-to-show');
    const { start, ...found } = await natives.open({ size: options, hidden });
    const opened = { ...found, loads: prepare(found.session, found.targetId) };
    native = opened;
    if (hidden) await frame.conceal(opened);
    await start();
    if (destroyed) dismiss(protocol.send('Target.closeTarget', { targetId: found.targetId }));
    else await frame.place(opened);
    return opened;
  }

  /** Everything that must be in force before the page runs its first script. */
  function prepare(session: Session, targetId: string): PageLoads {
    const loads = createPageLoads(session, targetId, { events: pageEvents, topFrame });
    const admits = (request: NavigationRequest) => {
      if (request.mainFrame && !request.redirected && loads.isOwn(request.url)) return true;
      const event = request.redirected ? 'will-redirect' : 'will-navigate';
      return !isPrevented(({ prevent }) => pageEvents.emit(event, { ...request, prevent }));
    };
    gate.guard(targetId, admits);
    session.on('Page.frameAttached', ({ frameId }) => gate.addFrame(frameId, targetId));
    answerLeaveQuestions(session, targetId, { admits, isEnding: () => destroyed, onClose: requestClose });
    session.on('Page.javascriptDialogOpening', watchdog.stop);
    session.on('Page.javascriptDialogClosed', watchdog.start);

    session.on('Runtime.bindingCalled', ({ name, payload }) => {
      if (name === NOTICE_BINDING && !destroyed) takeNotice(JSON.parse(payload));
    });
    session.on('Runtime.consoleAPICalled', ({ args }) => {
      // What a page logs would stay in its memory for us to look at.
      if (args.some(({ objectId }) => objectId)) {
        dismiss(session.send('Runtime.releaseObjectGroup', { objectGroup: 'console' }));
      }
    });
    dismiss(session.send('Runtime.addBinding', { name: NOTICE_BINDING, executionContextName: WATCH_WORLD }));
    const watch = { source: watchScript(), worldName: WATCH_WORLD };
    dismiss(session.send('Page.addScriptToEvaluateOnNewDocument', watch));
    if (bridgeEnd) {
      const source = bridgeScript(bridgeEnd.token, options.prePageScript ?? '');
      dismiss(session.send('Page.addScriptToEvaluateOnNewDocument', { source }));
    }
    return loads;
  }

  function takeNotice(notice: PageNotice) {
    switch (notice.kind) {
      case 'focus':
      case 'blur':
        takeFocus(notice.kind);
        break;
      case 'placement':
        frame.refresh();
        break;
      case 'key':
        // The page has seen the key already, and the browser never acts on those that are its own.
        pageEvents.emit('key-down', { ...notice, prevent() {} });
        break;
      case 'link':
        openWindow(notice.url);
    }
  }

  function takeFocus(kind: 'focus' | 'blur') {
    // A concealed page only believes that it has the focus.
    if (!frame.visible) return;
    const inFront = [...holders].findLast((holder) => holder.inFront)?.inFront;
    if (kind === 'focus' && inFront) {
      inFront.focus();
      return;
    }
    if (focused === (kind === 'focus')) return;
    focused = kind === 'focus';
    events.emit(kind);
  }

  function requestClose() {
    if (!destroyed && !isPrevented((request) => events.emit('close', request))) destroy();
  }

  function destroy() {
    if (destroyed) return;
    destroyed = true;
    focused = false;
    watchdog.stop();
    frame.end();
    releaseParent();
    bridgeEnd?.close();
    topFrame.end();
    if (native) {
      gate.forget(native.targetId);
      dismiss(protocol.send('Target.closeTarget', { targetId: native.targetId }));
    }
    pageEvents.emit('destroyed');
    events.emit('closed');
    parts.onClosed();
  }

  pageEvents.on('did-finish-load', () => {
    watchdog.start();
    if (titleBar) showTitleBar(titleBar);
  });
  const announceReady = () => {
    for (const off of readyListeners) off();
    events.emit('ready-to-show');
  };
  const readyListeners = [pageEvents.on('did-finish-load', announceReady)];
  pageEvents.on('gone', watchdog.stop);
  parent?.window.once('closed', destroy);

  function hold(inFront?: AppWindow): Off {
    const holder = { inFront };
    holders.add(holder);
    blockInput();
    return () => {
      holders.delete(holder);
      blockInput();
    };
  }

  function blockInput() {
    if (!native || destroyed) return;
    dismiss(native.session.send('Input.setIgnoreInputEvents', { ignore: holders.size > 0 }));
  }

  /** The frame is the system's; a browser that colours it takes the colour from the page. */
  function showTitleBar({ color }: TitleBar) {
    const expression = `(() => {
      const meta = document.querySelector('meta[name=theme-color]') ?? document.createElement('meta');
      document.head.append(Object.assign(meta, { name: 'theme-color', content: ${JSON.stringify(color)} }));
    })()`;
    if (native && !destroyed) dismiss(native.session.send('Runtime.evaluate', { expression }));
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
      if (options.modal && parent && !frame.visible) releaseParent = parent.hold(window);
      frame.show();
    },
    hide() {
      releaseParent();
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
    setTitle(title) {
      dismiss(page.evaluate(`document.title = ${JSON.stringify(title)}`));
    },
    setTitleBar(next) {
      titleBar = next;
      showTitleBar(next);
    },
    on: events.on,
    once: events.once,
  };
  if (frame.visible) {
    if (options.modal && parent) releaseParent = parent.hold(window);
    dismiss(openOnce());
  }

  return {
    window,
    get targetId() {
      return native?.targetId ?? null;
    },
    get session() {
      return native?.session ?? null;
    },
    get focused() {
      return focused;
    },
    hold,
    openWindow: (url) => openWindow(url),
    lost: destroy,
    crashed: (reason, exitCode) => pageEvents.emit('gone', { reason, exitCode }),
  };
}
