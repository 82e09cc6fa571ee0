/**
 * What the program gets from the desktop it runs on. The main process knows nothing else of the platform;
 * every service takes the pieces it needs from here as arguments, so that it can be tested without a browser.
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
  /** Another start handed its command line over and ended. */
  'second-instance': (argv: string[], workingFolder: string) => void;
  'open-url': (url: string) => void;
  /** A click on the dock icon (macOS). */
  activate: () => void;
  /** Every window has closed. Without a listener nothing happens. */
  'window-all-closed': () => void;
  /** `prevent` holds the quit; the listener calls `quit` again when it is done. */
  'before-quit': (quit: { prevent(): void }) => void;
  'will-quit': () => void;
}

export interface Application {
  readonly name: string;
  readonly version: string;
  /** The installed program, not a checkout. */
  readonly packaged: boolean;
  /** Started by the development launcher with the application folder as argument. */
  readonly developmentLaunch: boolean;
  readonly platform: NodeJS.Platform;
  readonly argv: readonly string[];
  /** The folder that holds "desktop-public-config.json" and the other shipped resources. */
  readonly resourcesPath: string;
  /** The system's language, for example "ko-KR". */
  readonly locale: string;
  setName(name: string): void;
  folder(name: SystemFolder): string;
  /** Null until `setUserDataFolder`; must be set before `takeInstanceLock` and `start`. */
  readonly userDataFolder: string | null;
  setUserDataFolder(path: string): void;
  /** One instance per user-data folder. False: this start's command line was handed to the running one. */
  takeInstanceLock(): Promise<boolean>;
  /** Starts the browser and the page server. Windows exist only afterwards. */
  start(): Promise<void>;
  readonly started: boolean;
  /** Addresses of the scheme start this program, with `args` before the address. False: the system refused. */
  registerProtocol(scheme: string, args?: readonly string[]): Promise<boolean>;
  /** Asks every window to close, then quits. */
  quit(): void;
  /** Ends at once, without asking anybody. */
  exit(code: number): never;
  /** Starts the program again once this process has ended. */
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
 * Windows keep the system's frame, whatever is asked for: `resizable`, `minimizable`, `maximizable`, `frame`,
 * `transparent`, `alwaysOnTop`, `skipTaskbar` and `backgroundColor` say how a window is meant, and hold only on a
 * platform that offers them.
 */
export interface WindowOptions {
  title?: string;
  width: number;
  height: number;
  minWidth?: number;
  minHeight?: number;
  /**
   * Default true. A window created hidden is not seen before `show`, unless somebody listens for "ready-to-show" when
   * its page begins to load: it then stands in its place already, and fills with the first picture.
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
  /** Blocks its parent while it is open. */
  modal?: boolean;
  /** Runs before any script of the page, in its top frame only, with the bridge transport as `transport`. */
  prePageScript?: string | null;
  /** A name of its own keeps the page's storage apart from every other window's. */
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
  /** Asks, as the close button does. */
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
  /** A page wants to go elsewhere; `prevent` leaves it as it is. */
  'will-navigate': (request: Prevent & { url: string; mainFrame: boolean }) => void;
  'will-redirect': (request: Prevent & { url: string; mainFrame: boolean }) => void;
  /** The address now shown; in-page moves (hash, history) do not count. */
  'did-navigate': (url: string) => void;
  'did-finish-load': () => void;
  'did-fail-load': (failure: { code: number; description: string; url: string; mainFrame: boolean }) => void;
  /** The user chose these files in the page, or dropped them on it. The page learns their paths afterwards. */
  'files-picked': (paths: string[]) => void;
  /** The page's process ended by itself or was ended. */
  gone: (details: { reason: string; exitCode: number | null }) => void;
  destroyed: () => void;
  /**
   * A key was pressed that types no text. The page has seen it. Keys by which a browser browses, such as F5 or Ctrl+N,
   * do nothing in the program's windows anyway, so `prevent` has nothing left to hold back.
   */
  'key-down': (key: Prevent & { key: string; control: boolean; shift: boolean; alt: boolean; meta: boolean }) => void;
}

export interface Page {
  readonly id: number;
  readonly destroyed: boolean;
  readonly url: string;
  readonly topFrame: Frame;
  /** A page of the program by its path below the pages folder, with a query, or a full address in development. */
  load(path: string, query?: Record<string, string>): Promise<void>;
  reload(): void;
  /** Ends the page's process, also when it hangs. */
  crash(): void;
  focus(): void;
  /** To the page's own bridge; frames inside it never get messages. */
  send(channel: string, ...args: Data[]): void;
  evaluate(expression: string): Promise<Data>;
  openDevTools(): void;
  /** Decides what `window.open` and links to a new window do; without a handler they open nothing. */
  setWindowOpenHandler(handler: (url: string) => void): void;
  /** PDF of what the page shows. */
  printToPdf(options?: PdfOptions): Promise<Uint8Array>;
  /** What the page shows, or whatever the expression prints in it. False when the user cancelled the dialog. */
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
  /** Both change whenever the frame loads anew. */
  readonly processId: number;
  readonly routingId: number;
  readonly destroyed: boolean;
}

export interface ChannelEvent {
  readonly sender: Page;
  readonly senderFrame: Frame | null;
}

/**
 * Message channels between pages and the main process. A rejected call reaches the page as an error whose
 * message is the thrown error's message. A channel without a handler rejects with "channel_unavailable".
 */
export interface ChannelRegistry {
  handle(channel: string, handler: (event: ChannelEvent, ...args: never[]) => unknown): void;
  removeHandler(channel: string): void;
  /** One-way messages. */
  on(channel: string, listener: (event: ChannelEvent, ...args: never[]) => void): Off;
  removeAllListeners(channel: string): void;
  /** The page waits: answer at once, without any wait. */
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
    /** Only where the system's dialog can show one. */
    buttonLabel?: string;
    defaultPath?: string;
    folder?: boolean;
    multiple?: boolean;
    filters?: FileFilter[];
  }): Promise<string[]>;
  save(options: {
    window?: AppWindow | null;
    title?: string;
    /** Only where the system's dialog can show one. */
    buttonLabel?: string;
    defaultPath?: string;
    filters?: FileFilter[];
  }): Promise<string | null>;
  /** The position of the pressed button; Escape, the box's own close and an abort answer `cancelId`. */
  message(options: MessageBox): Promise<number>;
  /** A box that needs no window and no browser; used when the start itself failed. */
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
  /** http, https and mailto only; anything else is refused. */
  openExternal(url: string): Promise<void>;
  /** Opens a file with the system's program; answers an error text, empty when it went well. */
  openPath(path: string): Promise<string>;
  showInFolder(path: string): void;
}

export interface Clipboard {
  /** PNG bytes of the picture on the clipboard. */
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
 * Addresses of a custom scheme that pages load. The browser can't load unknown schemes, so pages see them below the
 * program's own address: `pageAddress('tarvexbrd-view://card/x')`; handlers see the original address.
 */
export interface Schemes {
  handle(scheme: string, handler: (request: SchemeRequest) => Promise<SchemeAnswer>): void;
  pageAddress(url: string): string;
  /** An address that serves one local file, with ranges, until it is withdrawn. */
  publishFile(path: string): string;
  withdrawFile(address: string): void;
}

export interface Secrets {
  /** Fetches the key; until then nothing is available. A locked keyring asks for its password first. Never fails. */
  prepare(): Promise<void>;
  /** False: there is neither a keyring nor a key file; then nothing secret may be written. */
  available(): boolean;
  encrypt(text: string): Uint8Array;
  /** Throws when the bytes were not encrypted here. */
  decrypt(bytes: Uint8Array): string;
}

/** How far a page had come when it was drawn. */
export interface PageReadiness {
  timedOut: boolean;
  readyState: string;
  imageCount: number;
  loadedImages: number;
  /** Characters of the visible text, white space left out. */
  textLength: number;
}

export interface Render {
  /** Draws a page that nobody sees: HTML text or a path below the pages folder. */
  png(
    source: { html: string } | { path: string; query?: Record<string, string> },
    size: { width: number; height: number; scale?: number },
  ): Promise<Uint8Array>;
  pdf(
    source: { html: string } | { path: string; query?: Record<string, string> },
    options?: PdfOptions,
  ): Promise<Uint8Array>;
  /** As `pdf`, and tells what the page had loaded by then. */
  print(
    source: { html: string } | { path: string; query?: Record<string, string> },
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

/** A signed release feed. Nothing is installed whose signature and checksum do not match. */
export interface Updater {
  /** Null in a checkout and without a feed. */
  readonly feed: string | null;
  check(signal?: AbortSignal): Promise<UpdateRelease | null>;
  /** Keeps a finished download, so that the next start need not fetch it again. */
  download(progress: (percent: number) => void, signal?: AbortSignal): Promise<void>;
  /** Replaces the program when this process has ended. `relaunch` starts the new version. */
  installAfterExit(options: { relaunch: boolean }): void;
  cancelInstall(): void;
}
