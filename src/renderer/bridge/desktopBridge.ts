/**
 * The only object through which a page reaches the main process. The main process injects it before the scripts of the
 * page run.
 */
export interface DesktopBridge {
  /** Throws synchronously, before anything is sent, if pages may not use the channel. */
  invoke(channel: string, ...args: unknown[]): Promise<unknown>;
  send(channel: string, ...args: unknown[]): void;
  sendSync(channel: string, ...args: unknown[]): unknown;
  /** The callback receives an empty object in place of an event, and then the payload. */
  on(channel: string, callback: (event: object, payload: unknown) => void): () => void;
  once(channel: string, callback: (event: object, payload: unknown) => void): () => void;
  /** Returns the path of a dropped or chosen file, or an empty string if it has none. */
  getPathForFile(file: File): string;
  /** The public flags that are set, with their values: "0" or "1". */
  flags: Readonly<Record<string, string>>;
}

declare global {
  var tarvexbrdBridge: DesktopBridge | undefined;
}

export function hasDesktopBridge(): boolean {
  return globalThis.tarvexbrdBridge !== undefined;
}

/** The error of every call that is made without a desktop bridge. */
export const BRIDGE_MISSING = 'desktop-bridge-missing';

/** Throws if there is no desktop bridge. For callers that have not checked `hasDesktopBridge` first. */
export function requireDesktopBridge(): DesktopBridge {
  if (!globalThis.tarvexbrdBridge) throw new Error(BRIDGE_MISSING);
  return globalThis.tarvexbrdBridge;
}

/** Returns true only if the flag is set to exactly "1". */
export function isFlagOn(name: string): boolean {
  return globalThis.tarvexbrdBridge?.flags[name] === '1';
}

export function pathForFile(file: File): string {
  return globalThis.tarvexbrdBridge?.getPathForFile(file) ?? '';
}
