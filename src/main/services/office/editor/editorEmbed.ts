/**
 * Places an editor over a board window. It runs in the editor's process and gives the editor bundle a hook, which the
 * bundle calls before it creates its window. If anything is missing, the editor opens a normal window and informs the
 * board.
 */
import type { Rect } from '../../../../desktop/contract.ts';
import type { OfficeEmbedCommand } from '../../../../shared/channels/officeFiles.ts';
import { type EditorMessage, ownerFromArgv, readBoardMessage } from './embedMessages.ts';
import type { EditorKind } from './officeProcess.ts';
import { createUser32 } from './windowsCalls.ts';

export const EMBED_HOOK = '__tarvexbrdHwpEmbed';
const STANDALONE_SIZE = { width: 1280, height: 900 };

/** The board positions the window, so the user can't move or resize it. */
export const EDITOR_WINDOW_OPTIONS = Object.freeze({
  show: false,
  frame: false,
  titleBarStyle: 'default',
  titleBarOverlay: false,
  thickFrame: false,
  hasShadow: false,
  minWidth: 0,
  minHeight: 0,
  skipTaskbar: true,
  resizable: false,
  movable: false,
  minimizable: false,
  maximizable: false,
  fullscreenable: false,
});

const HYPHENATED = { save: 'save', saveAs: 'save-as', exportPdf: 'export-pdf', print: 'print' } as const;
/** The channel and names that the File menu of each editor uses for the commands. */
const COMMAND_EDITORS: Record<EditorKind, { channel: string; words: Record<OfficeEmbedCommand, string> }> = {
  hwp: { channel: 'hwp:file-command', words: { save: 'save', saveAs: 'saveAs', exportPdf: 'pdf', print: 'print' } },
  docs: { channel: 'menu:command', words: HYPHENATED },
  sheets: { channel: 'menu:action', words: HYPHENATED },
  slides: { channel: 'slides:menu', words: HYPHENATED },
};

/** System calls that work with windows of other processes. */
export interface NativeWindows {
  isWindow(handle: number): Promise<boolean>;
  /** Returns the owner that the window has afterwards, which is another one if the call failed. */
  setOwner(handle: number, owner: number): Promise<number>;
}

/** The editor's window, as its bundle provides it. */
export interface EditorWindow {
  readonly destroyed: boolean;
  readonly visible: boolean;
  readonly handle: number;
  removeMenu(): void;
  onClose(listener: (request: { prevent(): void }) => void): void;
  setBounds(bounds: Rect): void;
  resizeAndCenter(size: { width: number; height: number }): void;
  /** Shows the window, without focus by default. */
  show(options: { focus: boolean }): void;
  hide(): void;
  focus(): void;
  destroy(): void;
  /** Adds a taskbar button, and allows the user to move and resize the window. */
  release(): void;
  /**
   * Sends to the editor's page. For Hangul, the message is emitted on the process's own channels, as if the page had
   * sent it.
   */
  send(channel: string, word: string): void;
}

export interface EditorHooks {
  /** Resolves to true if the document may be closed. */
  requestClose(parent: EditorWindow | null): Promise<boolean>;
  needsPrompt?: () => boolean | Promise<boolean>;
  keepMenu?: boolean;
}

export interface ParentPipe {
  readonly connected?: boolean;
  send?: ((message: EditorMessage) => unknown) | undefined;
  on(event: 'message', listener: (message: unknown) => void): unknown;
  on(event: 'disconnect', listener: () => void): unknown;
}

export interface EditorEmbedOptions {
  kind: EditorKind;
  argv?: readonly string[];
  processRef?: ParentPipe;
  platform?: NodeJS.Platform;
  readBundle?: () => string;
  native?: NativeWindows;
  target?: object;
}

/** Resolves to true if the hook was set. */
export async function setupEditorEmbed({
  kind,
  argv = process.argv,
  processRef = process as ParentPipe,
  platform = process.platform,
  readBundle = () => '',
  native = createUser32(),
  target = globalThis,
}: EditorEmbedOptions): Promise<boolean> {
  const owner = ownerFromArgv(argv);
  if (owner === null || !processRef.send) return false;
  const isSupported = platform === 'win32' && readBundle().includes(EMBED_HOOK);
  if (!isSupported || !(await isAlive(native, owner))) {
    tell(processRef, { type: 'ready', embedded: false });
    return false;
  }
  const { attach } = createEmbeddedEditor({ kind, owner, native, processRef });
  Object.assign(target, { [EMBED_HOOK]: Object.freeze({ windowOptions: EDITOR_WINDOW_OPTIONS, attach }) });
  return true;
}

/** Returns false if the call fails. Without the board window, the editor uses a normal window, which always works. */
function isAlive(native: NativeWindows, owner: number): Promise<boolean> {
  return native.isWindow(owner).catch(() => false);
}

function tell(pipe: ParentPipe, message: EditorMessage): void {
  try {
    pipe.send?.(message);
  } catch {
    // The board's process has ended, which also closes the pipe.
  }
}

function createEmbeddedEditor({
  kind,
  owner,
  native,
  processRef,
}: {
  kind: EditorKind;
  owner: number;
  native: NativeWindows;
  processRef: ParentPipe;
}) {
  let window: EditorWindow | null = null;
  let hooks: EditorHooks | null = null;
  let bounds: Rect | null = null;
  let wantsVisible = false;
  let wasShown = false;
  let mayClose = false;
  let isClosing = false;
  let wantsClose = false;
  let boardGone = false;
  let wasKept = false;
  let standalone = false;

  processRef.on('message', onMessage);
  processRef.on('disconnect', () => {
    boardGone = true;
    if (!window) return;
    if (wasKept) becomeStandalone();
    else void close();
  });

  const liveWindow = () => (window && !window.destroyed ? window : null);

  async function isBoardGone(): Promise<boolean> {
    return boardGone || !(await isAlive(native, owner));
  }

  async function attach(given: EditorWindow | null | undefined, givenHooks: EditorHooks | null | undefined) {
    if (hooks || !given || typeof givenHooks?.requestClose !== 'function') return;
    hooks = givenHooks;
    if (hooks.keepMenu !== true) given.removeMenu();
    given.onClose((request) => {
      if (mayClose) return;
      request.prevent();
      void close();
    });
    const isOwned = (await native.setOwner(given.handle, owner).catch(() => 0)) === owner;
    // Set this only now: until then, requests of the board have to wait.
    window = given;
    tell(processRef, { type: 'ready', embedded: isOwned });
    if (!isOwned || boardGone) becomeStandalone();
    else if (wantsClose) void close();
  }

  function onMessage(received: unknown): void {
    const message = readBoardMessage(received);
    if (!message) return;
    if (standalone) {
      if (message.type === 'close') tell(processRef, { type: 'close-result', ok: false });
      return;
    }
    switch (message.type) {
      case 'command':
        run(message.name);
        return;
      case 'close':
        wantsClose = true;
        if (window) void close();
        return;
      case 'bounds':
        bounds = message.bounds;
        apply();
        return;
      case 'visible':
        wantsVisible = message.visible;
        if (wantsVisible) wasKept = false;
        apply();
    }
  }

  function apply(): void {
    const shown = liveWindow();
    if (!shown || standalone) return;
    if (!wantsVisible || !bounds) {
      if (shown.visible) shown.hide();
      return;
    }
    shown.setBounds(bounds);
    if (!shown.visible) shown.show({ focus: !wasShown });
    wasShown = true;
  }

  async function close(): Promise<void> {
    if (isClosing) return;
    isClosing = true;
    const isClosed = await askToClose().finally(() => {
      isClosing = false;
    });
    if (!isClosed) wasKept = true;
    mayClose = isClosed;
    tell(processRef, { type: 'close-result', ok: isClosed });
    if (isClosed) liveWindow()?.destroy();
    else if (await isBoardGone()) becomeStandalone();
  }

  async function askToClose(): Promise<boolean> {
    if (!liveWindow()) return true;
    const asks = await Promise.resolve(hooks?.needsPrompt?.()).catch(() => false);
    // Show the window first, so that the question appears next to its document.
    if (asks === true && liveWindow()?.visible === false) {
      const isAlone = await isBoardGone();
      const hidden = liveWindow();
      if (isAlone || !bounds) becomeStandalone();
      else if (hidden?.visible === false) {
        hidden.setBounds(bounds);
        hidden.show({ focus: false });
      }
    }
    const shown = liveWindow();
    if (!shown) return true;
    return (await hooks?.requestClose(shown.visible ? shown : null).catch(() => false)) === true;
  }

  function run(name: OfficeEmbedCommand): void {
    const shown = liveWindow();
    if (!shown?.visible || isClosing) return;
    const { channel, words } = COMMAND_EDITORS[kind];
    // Dialogs that follow then appear in front of it.
    shown.focus();
    shown.send(channel, words[name]);
  }

  function becomeStandalone(): void {
    const released = liveWindow();
    if (standalone || !released) return;
    standalone = true;
    released.release();
    if (!bounds) released.resizeAndCenter(STANDALONE_SIZE);
    released.show({ focus: true });
  }

  return { attach };
}
