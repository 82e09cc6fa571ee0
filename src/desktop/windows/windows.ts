/*
 * Keeps a map from open windows to their hosts and ties those hosts to one browser. After connect
 * has waited for target discovery, the navigation gate and the native windows, create can build
 * hosts. Browser events carry a target id, which hostOf turns into a host, while callers pass an
 * AppWindow, which is the map's key. A host leaves the map in onClosed, and the last one to leave
 * triggers onAllClosed.
 */
import type { Browser } from '../browser/launchBrowser.ts';
import type { AppWindow, Off, Windows } from '../contract.ts';
import { createEvents } from '../events.ts';
import type { Protocol, Session } from '../protocol.ts';
import { createAppWindow, type WindowHost, type WindowParts } from './appWindow.ts';
import type { FileChooser } from './fileChooser.ts';
import { createNativeWindows } from './nativeWindows.ts';
import { createNavigationGate } from './navigationGate.ts';

export interface HostedWindows extends Windows {
  /** After this, windows can be created. */
  connect(browser: Browser, fileChooser?: FileChooser | null): Promise<void>;
  sessionOf(window: AppWindow): Session;
  /** Blocks the input of a window until it is released. */
  hold(window: AppWindow): Off;
}

export function createWindows({
  bridge,
  firstPage,
  headless,
  pagePatienceMs,
  addressOf,
  onAllClosed,
  onCrashed,
}: Pick<WindowParts, 'bridge' | 'headless' | 'pagePatienceMs' | 'addressOf'> & {
  /** Address that the first window opens with. */
  firstPage: string | undefined;
  onAllClosed(): void;
  /** The browser has crashed, and all windows are about to close. */
  onCrashed(): void;
}): HostedWindows {
  const events = createEvents<{ created: (window: AppWindow) => void }>();
  const hosts = new Map<AppWindow, WindowHost>();
  // Null until connect has finished and again once the browser has ended; create throws in both
  // states.
  let connected: (Pick<WindowParts, 'natives' | 'gate' | 'fileChooser'> & { protocol: Protocol }) | null = null;
  let lastId = 0;

  // A host without a native window yet matches no id, so events for such a target are ignored by
  // the optional calls below.
  function hostOf(targetId: string): WindowHost | undefined {
    return [...hosts.values()].find((host) => host.native?.targetId === targetId);
  }

  return {
    async connect(browser, fileChooser = null) {
      const { protocol } = browser;
      const onPopup = (opener: string, url: string) => hostOf(opener)?.openWindow(url);
      protocol.on('Target.targetCrashed', ({ targetId, status, errorCode }) => {
        hostOf(targetId)?.crashed(status, errorCode);
      });
      protocol.on('Target.targetDestroyed', ({ targetId }) => hostOf(targetId)?.lost());
      // A print dialog is created as another type and becomes a page afterwards.
      const filter = [{ type: 'page' }, { type: 'other' }];
      // Sent after the listeners above are attached, so that no crash or destroy event of a
      // discovered target is missed.
      const discovering = protocol.send('Target.setDiscoverTargets', { discover: true, filter });
      const gate = createNavigationGate(protocol, firstPage);
      const natives = createNativeWindows({ browser, headless, onPopup });
      await Promise.all([discovering, gate.ready, natives.ready]);
      connected = { protocol, gate, natives, fileChooser };
      browser.ended.then((exitCode) => {
        connected = null;
        // The exit code is 0 if the browser was asked to end, for example because the user signs out of the computer.
        if (exitCode !== 0 && hosts.size > 0) onCrashed();
        // With no window left, no onClosed call can report the end, so it is reported here.
        if (hosts.size === 0) onAllClosed();
        // The copy fixes the list before the loop, because onClosed removes entries from hosts.
        for (const host of [...hosts.values()]) host.lost();
      });
    },
    create(options) {
      if (!connected) throw new Error('Windows can be created once the application has started.');
      lastId += 1;
      // A parent that has already closed is no longer in hosts, so the new window opens without
      // one.
      const parent = (options.parent && hosts.get(options.parent)) ?? null;
      const host = createAppWindow({
        ...connected,
        id: lastId,
        options,
        parent,
        bridge,
        headless,
        pagePatienceMs,
        addressOf,
        // Uses host, which is assigned only when createAppWindow returns, so it must not be called
        // during that call.
        onClosed() {
          hosts.delete(host.window);
          if (hosts.size === 0) onAllClosed();
        },
      });
      // Stored before the event, so that a listener can already find the window through all or
      // sessionOf.
      hosts.set(host.window, host);
      events.emit('created', host.window);
      return host.window;
    },
    all: () => [...hosts.keys()],
    focused: () => [...hosts.values()].find((host) => host.focused)?.window ?? null,
    fromPage: (page) => [...hosts.keys()].find((window) => window.page === page) ?? null,
    on: events.on,
    sessionOf(window) {
      const session = hosts.get(window)?.native?.session;
      if (!session) throw new Error('The window is not open.');
      return session;
    },
    // An unknown or closed window gets a release function that does nothing, so callers can call
    // the result without a check.
    hold: (window) => hosts.get(window)?.hold() ?? (() => {}),
  };
}
