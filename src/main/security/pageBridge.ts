import type { PublicFlags } from '../../shared/constants/publicFlags.ts';

/** What the desktop host passes to the script that runs before a page. */
export interface PageTransport {
  invoke(channel: string, ...args: unknown[]): Promise<unknown>;
  send(channel: string, ...args: unknown[]): void;
  sendSync(channel: string, ...args: unknown[]): unknown;
  on(channel: string, listener: (...args: unknown[]) => void): () => void;
  pathForFile(file: File): string;
}

export type BridgeInitReply =
  | { ok: true; version: 1; role: string; channels: readonly string[]; flags: PublicFlags }
  | { ok: false; error: string };

/**
 * Defines `tarvexbrdBridge` before the page's own scripts run, with the channels and flags that the main process
 * allows. If the main process rejects the page, there is no bridge. The function is sent to pages as text, so it must
 * not use anything from outside. It shares its globals with the page, so its channel check must not rely on anything
 * that a page could replace.
 */
export function exposePageBridge(transport: PageTransport, initChannel: string): void {
  const textOf = (error: unknown) => (error instanceof Error ? error.message : String(error));

  function askMainProcess(): Extract<BridgeInitReply, { ok: true }> | null {
    try {
      const reply = transport.sendSync(initChannel) as BridgeInitReply | null;
      const complete = reply?.ok === true && Array.isArray(reply.channels) && typeof reply.flags === 'object';
      if (complete && reply.flags !== null) return reply;
      console.error('[renderer-bridge] init rejected:', (reply?.ok === false && reply.error) || 'invalid_reply');
    } catch (error) {
      console.error('[renderer-bridge] init failed:', textOf(error));
    }
    return null;
  }

  function createBridge(reply: Extract<BridgeInitReply, { ok: true }>) {
    const allowed: Record<string, true> = Object.create(null);
    for (const channel of reply.channels) if (typeof channel === 'string') allowed[channel] = true;

    function check(channel: string): void {
      if (typeof channel === 'string' && allowed[channel]) return;
      const name = typeof channel === 'string' ? channel : '<invalid>';
      throw new Error(`[renderer-bridge] channel not allowed: ${name}`);
    }

    function subscribe(channel: string, callback: (...args: unknown[]) => void, once: boolean): () => void {
      check(channel);
      if (typeof callback !== 'function') throw new TypeError('[renderer-bridge] callback must be a function');
      const off = transport.on(channel, (...args) => {
        if (once) off();
        callback({}, ...args);
      });
      return () => off();
    }

    return Object.freeze({
      invoke(channel: string, ...args: unknown[]) {
        check(channel);
        return transport.invoke(channel, ...args);
      },
      send(channel: string, ...args: unknown[]) {
        check(channel);
        transport.send(channel, ...args);
      },
      sendSync(channel: string, ...args: unknown[]) {
        check(channel);
        return transport.sendSync(channel, ...args);
      },
      on: (channel: string, callback: (...args: unknown[]) => void) => subscribe(channel, callback, false),
      once: (channel: string, callback: (...args: unknown[]) => void) => subscribe(channel, callback, true),
      getPathForFile(file: File) {
        try {
          return transport.pathForFile(file) || '';
        } catch {
          // The host doesn't know a path for this file.
          return '';
        }
      },
      flags: Object.freeze({ ...reply.flags }),
    });
  }

  const reply = askMainProcess();
  if (!reply) return;
  try {
    Object.defineProperty(globalThis, 'tarvexbrdBridge', { value: createBridge(reply) });
  } catch (error) {
    console.error('[renderer-bridge] preload failed:', textOf(error));
  }
}
