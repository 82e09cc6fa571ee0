/** The one object through which a page reaches the main process. The window puts it there before the page's scripts run. */
export interface DesktopBridge {
  /** Throws at once, before anything is sent, when the channel is not open to pages. */
  invoke(channel: string, ...args: unknown[]): Promise<unknown>;
  send(channel: string, ...args: unknown[]): void;
  sendSync(channel: string, ...args: unknown[]): unknown;
  /** The callback gets an empty object in place of the platform's event, then the payload. */
  on(channel: string, callback: (event: object, payload: unknown) => void): () => void;
  once(channel: string, callback: (event: object, payload: unknown) => void): () => void;
  /** The path of a dropped or chosen file, or an empty text. */
  getPathForFile(file: File): string;
  /** Public switches that are set, as they are set: "0" or "1". */
  flags: Readonly<Record<string, string>>;
}

declare global {
  var tarvexbrdBridge: DesktopBridge | undefined;
}

export function hasDesktopBridge(): boolean {
  return globalThis.tarvexbrdBridge !== undefined;
}

/** The error of every call that a page without the bridge could not make. */
export const BRIDGE_MISSING = 'desktop-bridge-missing';

/** For calls that come without asking `hasDesktopBridge` first. */
export function requireDesktopBridge(): DesktopBridge {
  if (!globalThis.tarvexbrdBridge) throw new Error(BRIDGE_MISSING);
  return globalThis.tarvexbrdBridge;
}

/** A switch counts as on only when it is set to exactly "1". */
export function isFlagOn(name: string): boolean {
  return globalThis.tarvexbrdBridge?.flags[name] === '1';
}

export function pathForFile(file: File): string {
  return globalThis.tarvexbrdBridge?.getPathForFile(file) ?? '';
}
