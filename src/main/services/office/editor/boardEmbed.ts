/**
 * Controls an embedded editor from the board window: positions the editor over the board, and asks about unsaved text
 * before closing.
 */
import type { AppWindow, Off, Page, Rect } from '../../../../desktop/contract.ts';
import type { AreaRect, OfficeEmbedCommand } from '../../../../shared/channels/officeFiles.ts';
import { type BoardMessage, EDITOR_COMMANDS, readBounds, readEditorMessage } from './embedMessages.ts';

export { ownerArg } from './embedMessages.ts';

const READY_TIMEOUT_MS = 30_000;
const CLOSE_EXIT_WAIT_MS = 10_000;

/** System calls for board windows. Only Windows can place another process's window over them. */
export interface WindowCalls {
  /** Returns null if the editor can't be placed over this window. */
  windowHandle(window: AppWindow): Promise<number | null>;
  /** Returns the screen area of the page, without the window frame. */
  contentBounds(window: AppWindow): Rect;
  zoomFactor(window: AppWindow): number;
  /** Called when the window is moved, resized, shown, hidden, minimized, restored, maximized or full screen. */
  onChanged(window: AppWindow, listener: () => void): Off;
}

/** The editor's process with its message pipe. */
export interface EditorChild {
  readonly connected: boolean;
  send(message: BoardMessage, sent?: (error: Error | null) => void): unknown;
  on(event: 'message', listener: (message: unknown) => void): unknown;
  once(event: 'exit', listener: () => void): unknown;
}

export type BoardEmbed = ReturnType<typeof createBoardEmbed>;

export function createBoardEmbed({
  child,
  ownerWindow,
  windowCalls,
  readyTimeoutMs = READY_TIMEOUT_MS,
}: {
  child: EditorChild;
  ownerWindow: AppWindow;
  windowCalls: WindowCalls;
  readyTimeoutMs?: number;
}) {
  const ready = Promise.withResolvers<boolean>();
  let isReadySettled = false;
  let area: AreaRect | null = null;
  let attached = false;
  let gone = false;
  let ownerGone = false;
  let detached = false;
  let closing: (PromiseWithResolvers<boolean> & { exitWait?: NodeJS.Timeout }) | null = null;

  const readyTimer = setTimeout(() => {
    settleReady(false);
    // The editor was never shown, so there can't be unsaved text.
    send({ type: 'close' });
  }, readyTimeoutMs);
  const offs: Off[] = [
    windowCalls.onChanged(ownerWindow, place),
    // The new page reports its area again.
    ownerWindow.page.on('did-navigate', () => setRect(null)),
    ownerWindow.once('closed', onOwnerClosed),
  ];

  child.on('message', onMessage);
  child.once('exit', onExit);

  function settleReady(embedded: boolean): void {
    isReadySettled = true;
    clearTimeout(readyTimer);
    ready.resolve(embedded);
  }

  function send(message: BoardMessage): void {
    if (gone || !child.connected) return;
    try {
      child.send(message, () => {}); // Ignore errors: the exit of the editor's process handles everything.
    } catch {
      // Ignore errors here too.
    }
  }

  function place(): void {
    if (!attached) return;
    const bounds = boundsOnScreen();
    if (bounds) send({ type: 'bounds', bounds });
    send({ type: 'visible', visible: bounds !== null });
  }

  function boundsOnScreen(): Rect | null {
    if (ownerGone || ownerWindow.destroyed || !ownerWindow.visible || ownerWindow.minimized || !area) return null;
    const zoom = windowCalls.zoomFactor(ownerWindow);
    const content = windowCalls.contentBounds(ownerWindow);
    return readBounds({
      x: Math.round(content.x + area.x * zoom),
      y: Math.round(content.y + area.y * zoom),
      width: Math.max(1, Math.round(area.width * zoom)),
      height: Math.max(1, Math.round(area.height * zoom)),
    });
  }

  function setRect(next: AreaRect | null): void {
    area = next;
    place();
  }

  function onMessage(received: unknown): void {
    const message = readEditorMessage(received);
    if (message?.type === 'ready' && !isReadySettled) {
      attached = message.embedded;
      settleReady(message.embedded);
      if (attached && ownerGone) void close();
      else place();
    }
    if (message?.type !== 'close-result' || !closing) return;
    if (message.ok) {
      closing.exitWait ??= setTimeout(() => settleClose(true), CLOSE_EXIT_WAIT_MS);
      return;
    }
    detached = ownerGone;
    settleClose(false);
  }

  function onExit(): void {
    gone = true;
    attached = false;
    if (!isReadySettled) settleReady(false);
    settleClose(true);
    dispose();
  }

  function onOwnerClosed(): void {
    ownerGone = true;
    dispose();
    if (!attached) return;
    send({ type: 'visible', visible: false });
    void close();
  }

  function settleClose(closed: boolean): void {
    clearTimeout(closing?.exitWait);
    closing?.resolve(closed);
    closing = null;
  }

  function close(): Promise<boolean> {
    if (gone || detached) return Promise.resolve(gone);
    if (closing) return closing.promise;
    closing = Promise.withResolvers<boolean>();
    const { promise } = closing;
    send({ type: 'close' });
    return promise;
  }

  function dispose(): void {
    clearTimeout(readyTimer);
    for (const off of offs.splice(0)) off();
  }

  return {
    ready: ready.promise,
    /** The page that embeds the document. Other pages may not move, control or close it. */
    get ownerPage(): Page | null {
      return ownerGone || ownerWindow.destroyed ? null : ownerWindow.page;
    },
    /** True if the board window has closed and the user has kept the document in a separate window. */
    get detached() {
      return detached;
    },
    setRect,
    /** Closes the document and asks about unsaved text. Returns false if the user kept it open. */
    close,
    command(name: OfficeEmbedCommand): boolean {
      if (!EDITOR_COMMANDS.includes(name) || !attached || gone || detached || closing) return false;
      send({ type: 'command', name });
      return true;
    },
    dispose,
  };
}
