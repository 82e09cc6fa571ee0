/**
 * The interface between the program and the desktop it runs on. The main process doesn't use the platform in any other
 * way. Each service receives the parts it needs as arguments, so that it can be tested without a browser.
 */
export type Off = () => void;
export type Data = null | undefined | boolean | number | string | Uint8Array | Data[] | { [key: string]: Data };

export interface Desktop {
  readonly application: Application;
  readonly windows: Windows;
  readonly channels: ChannelRegistry;
  readonly dialogs: Dialogs;
  readonly shell: Shell;
  readonly clipboard: Clipboard;
  readonly schemes: Schemes;
  readonly secrets: Secrets;
  readonly render: Render;
  readonly power: Power;
  readonly updater: Updater;
}

export type SystemFolder = 'appData' | 'home' | 'temp' | 'downloads' | 'documents' | 'desktop' | 'pictures';

export interface ApplicationEvents {
  /** Another instance was started. It passed its command line to this one and ended. */
  'second-instance': (argv: string[], workingFolder: string) => void;
  'open-url': (url: string) => void;
  /** The user clicked the dock icon (macOS). */
  activate: () => void;
  /** The browser has crashed. All windows close right after this event. */
  'browser-crashed': () => void;
  /** Every window has closed. The program keeps running if there is no listener. */
  'window-all-closed': () => void;
  /** `prevent` delays the quit; the listener calls `quit` again when it is done. */
  'before-quit': (quit: { prevent(): void }) => void;
  'will-quit': () => void;
}

export interface Application {
  readonly name: string;
  readonly version: string;
  /** True for the installed program, false when it runs from a checkout. */
  readonly packaged: boolean;
  /** True if the development launcher started the program with the application folder as argument. */
  readonly developmentLaunch: boolean;
  readonly platform: NodeJS.Platform;
  readonly argv: readonly string[];
  /** The folder that holds "desktop-public-config.json" and the other shipped resources. */
  readonly resourcesPath: string;
  /** The language of the user, for example "ko-KR": that of the system until `setLocale`. Read it at each use. */
  readonly locale: string;
  setLocale(locale: string): void;
  setName(name: string): void;
  folder(name: SystemFolder): string;
  /** Null until `setUserDataFolder`; must be set before `takeInstanceLock` and `start`. */
  readonly userDataFolder: string | null;
  setUserDataFolder(path: string): void;
  /**
   * Allows one instance per user-data folder. Returns false if this start's command line was passed to the running
   * instance.
   */
  takeInstanceLock(): Promise<boolean>;
  /** Starts the browser and the page server. Windows can only be created after this. */
  start(): Promise<void>;
  readonly started: boolean;
  /**
   * Makes addresses of the scheme start this program, with `args` before the address. Returns false if the system
   * refused.
   */
  registerProtocol(scheme: string, args?: readonly string[]): Promise<boolean>;
  /** Asks every window to close, then quits. */
  quit(): void;
  /** Ends the process at once, without asking windows or listeners. */
  exit(code: number): never;
  /** Starts the program again after this process has ended. */
  relaunch(options?: { args?: readonly string[] }): void;
  on<E extends keyof ApplicationEvents>(event: E, listener: ApplicationEvents[E]): Off;
  once<E extends keyof ApplicationEvents>(event: E, listener: ApplicationEvents[E]): Off;
}

export interface Rect {
  x: number;
  y: number;
  width: number;
  height: number;
}

/**
 * Windows always keep the system's frame. `resizable`, `minimizable`, `maximizable`, `frame`, `transparent`,
 * `alwaysOnTop`, `skipTaskbar` and `backgroundColor` describe the intended look, and only have an effect on a platform
 * that supports them.
 */
export interface WindowOptions {
  title?: string;
  width: number;
  height: number;
  minWidth?: number;
  minHeight?: number;
  /**
   * Default true. A hidden window stays invisible until `show` is called. Exception: if there is a listener for
   * "ready-to-show" when the page starts to load, the window is already visible in its place and fills with the first
   * paint.
   */
  show?: boolean;
  resizable?: boolean;
  minimizable?: boolean;
  maximizable?: boolean;
  frame?: boolean;
  transparent?: boolean;
  alwaysOnTop?: boolean;
  skipTaskbar?: boolean;
  backgroundColor?: string;
  parent?: AppWindow;
  /** Blocks its parent window while it is open. */
  modal?: boolean;
  /** Runs before any script of the page, only in the top frame. The bridge transport is available as `transport`. */
  prePageScript?: string | null;
  /** Pages of a named partition have their own storage, separate from all other windows. */
  partition?: string;
  titleBar?: TitleBar;
}

export interface TitleBar {
  color: string;
  symbolColor: string;
  height: number;
}

export interface Prevent {
  prevent(): void;
}

export interface WindowEvents {
  /** The user or `close()` asks to close; `prevent` keeps the window open. */
  close: (request: Prevent) => void;
  closed: () => void;
  'ready-to-show': () => void;
  focus: () => void;
  blur: () => void;
  unresponsive: () => void;
  responsive: () => void;
}

export interface Windows {
  create(options: WindowOptions): AppWindow;
  /** Open windows, oldest first. */
  all(): AppWindow[];
  focused(): AppWindow | null;
  fromPage(page: Page): AppWindow | null;
  on(event: 'created', listener: (window: AppWindow) => void): Off;
}

export interface AppWindow {
  readonly id: number;
  readonly page: Page;
  readonly destroyed: boolean;
  readonly visible: boolean;
  readonly minimized: boolean;
  readonly maximized: boolean;
  show(): void;
  hide(): void;
  focus(): void;
  minimize(): void;
  maximize(): void;
  unmaximize(): void;
  restore(): void;
  /** Asks the window to close, like the close button does. */
  close(): void;
  /** Closes without asking; `closed` follows. */
  destroy(): void;
  bounds(): Promise<Rect>;
  setBounds(bounds: Partial<Rect>): void;
  setTitle(title: string): void;
  setTitleBar(titleBar: TitleBar): void;
  on<E extends keyof WindowEvents>(event: E, listener: WindowEvents[E]): Off;
  once<E extends keyof WindowEvents>(event: E, listener: WindowEvents[E]): Off;
}

export interface PageEvents {
  /** A page wants to navigate; `prevent` keeps it where it is. */
  'will-navigate': (request: Prevent & { url: string; mainFrame: boolean }) => void;
  'will-redirect': (request: Prevent & { url: string; mainFrame: boolean }) => void;
  /** The page has loaded another address. Moves within the page (hash, history) do not count. */
  'did-navigate': (url: string) => void;
  'did-finish-load': () => void;
  'did-fail-load': (failure: { code: number; description: string; url: string; mainFrame: boolean }) => void;
  /**
   * The user chose these files in the page, or dropped them on it. This event comes before the page learns their paths.
   */
  'files-picked': (paths: string[]) => void;
  /** The page's process has crashed or was ended. */
  gone: (details: { reason: string; exitCode: number | null }) => void;
  destroyed: () => void;
  /**
   * A key was pressed that types no text. The page has already handled it. Browser shortcuts such as F5 or Ctrl+N are
   * always disabled in the program's windows, so `prevent` has no effect.
   */
  'key-down': (key: Prevent & { key: string; control: boolean; shift: boolean; alt: boolean; meta: boolean }) => void;
}

export interface Page {
  readonly id: number;
  readonly destroyed: boolean;
  readonly url: string;
  readonly topFrame: Frame;
  /**
   * Loads a page of the program by its path below the pages folder, with a query. In development it also accepts a full
   * address.
   */
  load(path: string, query?: Record<string, string>): Promise<void>;
  reload(): void;
  /** Ends the page's process, even if the page hangs. */
  crash(): void;
  focus(): void;
  /** Sends a message to the page's top frame. Inner frames never receive messages. */
  send(channel: string, ...args: Data[]): void;
  evaluate(expression: string): Promise<Data>;
  toggleDevTools(): void;
  /** Called for `window.open` and links that open a new window. Without a handler, they do nothing. */
  setWindowOpenHandler(handler: (url: string) => void): void;
  /** Returns a PDF of the page's content. */
  printToPdf(options?: PdfOptions): Promise<Uint8Array>;
  /**
   * Prints the page, or runs `expression` if the page prints in its own way. Returns false if the user cancelled the
   * dialog.
   */
  print(expression?: string): Promise<boolean>;
  on<E extends keyof PageEvents>(event: E, listener: PageEvents[E]): Off;
  once<E extends keyof PageEvents>(event: E, listener: PageEvents[E]): Off;
}

export interface PdfOptions {
  landscape?: boolean;
  printBackground?: boolean;
  /** Millimetres. */
  paper?: { width: number; height: number };
  margins?: { top: number; right: number; bottom: number; left: number };
  scale?: number;
  pageRanges?: string;
  preferCssPageSize?: boolean;
}

export interface Frame {
  readonly url: string;
  readonly parent: Frame | null;
  /** Both ids change whenever the frame loads a new document. */
  readonly processId: number;
  readonly routingId: number;
  readonly destroyed: boolean;
}

export interface ChannelEvent {
  readonly sender: Page;
  readonly senderFrame: Frame | null;
}

/**
 * Message channels between pages and the main process. If a handler throws, the page's call rejects with the same error
 * message. A call to a channel without a handler rejects with "channel_unavailable".
 */
export interface ChannelRegistry {
  handle(channel: string, handler: (event: ChannelEvent, ...args: never[]) => unknown): void;
  removeHandler(channel: string): void;
  /** One-way messages. */
  on(channel: string, listener: (event: ChannelEvent, ...args: never[]) => void): Off;
  removeAllListeners(channel: string): void;
  /**
   * Handles a synchronous call. The page is blocked until the handler returns, so the handler must not wait for
   * anything.
   */
  handleSync(channel: string, handler: (event: ChannelEvent, ...args: never[]) => unknown): void;
}

export interface FileFilter {
  name: string;
  extensions: string[];
}

export interface Dialogs {
  open(options: {
    window?: AppWindow | null;
    title?: string;
    /** Only used if the system's dialog can show it. */
    buttonLabel?: string;
    defaultPath?: string;
    folder?: boolean;
    multiple?: boolean;
    filters?: FileFilter[];
  }): Promise<string[]>;
  save(options: {
    window?: AppWindow | null;
    title?: string;
    /** Only used if the system's dialog can show it. */
    buttonLabel?: string;
    defaultPath?: string;
    filters?: FileFilter[];
  }): Promise<string | null>;
  /** Returns the index of the pressed button. Escape, the close button of the box and an abort return `cancelId`. */
  message(options: MessageBox): Promise<number>;
  /** Shows an error without a window or a browser, for failures during the start. */
  error(title: string, text: string): Promise<void>;
}

export interface MessageBox {
  window?: AppWindow | null;
  type?: 'info' | 'question' | 'warning' | 'error';
  title?: string;
  message: string;
  detail?: string;
  buttons: string[];
  defaultId?: number;
  cancelId?: number;
  signal?: AbortSignal;
}

export interface Shell {
  /** Opens http, https and mailto addresses; anything else is refused. */
  openExternal(url: string): Promise<void>;
  /** Opens a file with the system's default program. Returns an error text, or an empty string on success. */
  openPath(path: string): Promise<string>;
  showInFolder(path: string): void;
}

export interface Clipboard {
  /** Returns the image on the clipboard as PNG, or null if there is none. */
  readImage(window: AppWindow): Promise<Uint8Array | null>;
  writeImage(window: AppWindow, png: Uint8Array): Promise<void>;
  writeText(window: AppWindow, text: string): Promise<void>;
}

export interface SchemeRequest {
  url: string;
  method: string;
  headers: Record<string, string>;
}
export interface SchemeAnswer {
  status: number;
  headers?: Record<string, string>;
  body?: Uint8Array | string | AsyncIterable<Uint8Array> | null;
}

/**
 * Serves addresses of a custom scheme to pages. The browser can't load unknown schemes, so pages use them below the
 * program's own address: `pageAddress('tarvexbrd-view://card/x')`. Handlers receive the original address.
 */
export interface Schemes {
  handle(scheme: string, handler: (request: SchemeRequest) => Promise<SchemeAnswer>): void;
  pageAddress(url: string): string;
  /** Returns an address that serves one local file, with support for ranges, until it is withdrawn. */
  publishFile(path: string): string;
  withdrawFile(address: string): void;
}

export interface Secrets {
  /**
   * Loads the encryption key; until then `available` returns false. A locked keyring asks for its password first. Never
   * rejects.
   */
  prepare(): Promise<void>;
  /** Returns false if there is neither a keyring nor a key file. In that case, nothing secret may be stored. */
  available(): boolean;
  encrypt(text: string): Uint8Array;
  /** Throws if the bytes were not encrypted with this key. */
  decrypt(bytes: Uint8Array): string;
}

/** How much of a page had loaded when it was captured. */
export interface PageReadiness {
  timedOut: boolean;
  readyState: string;
  imageCount: number;
  loadedImages: number;
  /** Number of characters in the visible text, without white space. */
  textLength: number;
}

export interface Render {
  /** Captures a page in the background: HTML text, or a path below the pages folder. */
  png(
    source: { html: string } | { path: string; query?: Record<string, string> },
    size: { width: number; height: number; scale?: number },
  ): Promise<Uint8Array>;
  pdf(
    source: { html: string } | { path: string; query?: Record<string, string> },
    options?: PdfOptions,
  ): Promise<Uint8Array>;
  /** Like `pdf`, but also returns how much of the page had loaded. */
  print(
    source: { html: string | Uint8Array } | { path: string; query?: Record<string, string> },
    options?: PdfOptions,
  ): Promise<{ pdf: Uint8Array; readiness: PageReadiness }>;
}

export interface Power {
  on(event: 'suspend' | 'resume' | 'lock-screen' | 'unlock-screen', listener: () => void): Off;
}

export interface UpdateRelease {
  version: string;
  size: number;
}

/** Updates from a signed release feed. A package is installed only if its signature and checksum match. */
export interface Updater {
  /** Null in a checkout, or if no feed is configured. */
  readonly feed: string | null;
  check(signal?: AbortSignal): Promise<UpdateRelease | null>;
  /** Downloads the package. A finished download is kept, so the next start doesn't repeat it. */
  download(progress: (percent: number) => void, signal?: AbortSignal): Promise<void>;
  /** Replaces the program after this process has ended. `relaunch` then starts the new version. */
  installAfterExit(options: { relaunch: boolean }): void;
  cancelInstall(): void;
}
