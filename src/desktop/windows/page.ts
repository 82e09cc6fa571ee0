/*
 * Builds the object through which the program drives one page. It holds no state itself: the
 * getters read the shared parts at each access, and most commands first await `native`, so even a
 * script or a reload can be what opens the window.
 */
import type { Data, Page, PageEvents } from '../contract.ts';
import type { Events } from '../events.ts';
import { dismiss, type Protocol } from '../protocol.ts';
import { printToPdf } from '../system/printToPdf.ts';
import type { NativeWindow } from './nativeWindows.ts';
import type { PageLoads } from './pageLoads.ts';
import { waitUntilPrinted } from './printDialog.ts';
import type { TopFrame } from './topFrame.ts';
import type { Watchdog } from './watchdog.ts';
import type { WindowFrame } from './windowFrame.ts';

export interface PageParts {
  id: number;
  protocol: Protocol;
  events: Events<PageEvents>;
  topFrame: TopFrame;
  frame: WindowFrame;
  watchdog: Watchdog;
  /** Opens the browser's window when it is first needed, with the page at `address` if it is given. */
  native(address?: string): Promise<NativeWindow & { loads: PageLoads }>;
  isDestroyed(): boolean;
  addressOf(path: string, query?: Record<string, string>): string;
  send(channel: string, args: Data[]): void;
  toggleDevTools(native: NativeWindow): void;
  setWindowOpenHandler(handler: (url: string) => void): void;
}

export function createPage(parts: PageParts): Page {
  const { events, topFrame, native } = parts;

  async function evaluate(expression: string): Promise<Data> {
    const { session } = await native();
    // A promise from the expression is awaited, and its result is copied back by value, so it must
    // be serializable.
    const { result, exceptionDetails } = await session.send('Runtime.evaluate', {
      expression,
      awaitPromise: true,
      returnByValue: true,
    });
    // An error thrown in the page doesn't reject the command but arrives in its answer. A thrown
    // string has no description, so the general text is used.
    if (exceptionDetails) throw new Error(exceptionDetails.exception?.description ?? exceptionDetails.text);
    return result.value as Data;
  }

  return {
    id: parts.id,
    get destroyed() {
      return parts.isDestroyed();
    },
    get url() {
      return topFrame.current.url;
    },
    get topFrame() {
      return topFrame.current;
    },
    async load(path, query) {
      const address = parts.addressOf(path, query);
      // The address goes to both calls: if the window opened with it, `load` only waits for that
      // page to finish instead of navigating again.
      return (await native(address)).loads.load(address);
    },
    reload: () => dismiss(native().then(({ loads }) => loads.reload())),
    crash: () => dismiss(native().then(({ loads }) => loads.crash())),
    focus: () => parts.frame.focus(),
    send: (channel, ...args) => parts.send(channel, args),
    evaluate,
    toggleDevTools: () => dismiss(native().then(parts.toggleDevTools)),
    setWindowOpenHandler: parts.setWindowOpenHandler,
    printToPdf: async (options) => printToPdf((await native()).session, options),
    async print(expression = 'print()') {
      // The page is blocked while the print dialog is open, which must not count as a hang.
      parts.watchdog.stop();
      // The expression runs only when `waitUntilPrinted` calls the function. `finally` restarts
      // the watchdog even if printing fails; `start` is passed unbound, so it must not rely on
      // `this`.
      return waitUntilPrinted(parts.protocol, () => evaluate(expression)).finally(parts.watchdog.start);
    },
    on: events.on,
    once: events.once,
  };
}
