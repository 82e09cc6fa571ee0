/**
 * The WebSocket transport of a board. The library opens a new socket without waiting for the old one to close, so the
 * server would see two sockets for one connection. This class waits for the close. After `retire` it opens no sockets.
 */
import {
  HocuspocusProviderWebsocket,
  type HocuspocusProviderWebsocketConfiguration,
  WebSocketStatus,
} from '@hocuspocus/provider';
import type { WebSocket } from 'ws';
import { codedError } from '../../../../../shared/errors/codedError.ts';
import { ignoreErrors } from '../diagnostics/ignoreErrors.ts';

const CLOSE_TIMEOUT_MS = 1_000;
const [CONNECTING, CLOSED] = [0, 3];

export type TransportReport = 'retiring-socket' | 'retired-socket-closed' | 'retired-socket-timeout';

/** Their errors are ignored, so that diagnostics cannot break a connection. */
export interface TransportHooks {
  onTransport?: (event: TransportReport, readyState: number) => void;
  onSocket?: (socket: WebSocket) => void;
  /** Called before each attempt, counted from 1. It may change the address. */
  beforeSocket?: (attempt: number) => void;
}

export class CollaborationTransport extends HocuspocusProviderWebsocket {
  /** Kept after the close, because the library clears its own reference before it emits the event. */
  lastSocket: WebSocket | null = null;
  private readonly hooks: TransportHooks;
  private retired = false;
  private socketAttempt = 0;
  private releases: Promise<void> = Promise.resolve();
  /** Sockets that were asked to close, but have not closed yet. */
  private readonly closingSockets = new Set<WebSocket>();

  /** Does not connect until `connect` is called. */
  constructor(configuration: HocuspocusProviderWebsocketConfiguration, hooks: TransportHooks = {}) {
    super({ ...configuration, autoConnect: false });
    this.hooks = hooks;
    // When the library's liveness check forces a close, it calls only `onClose`. Emit the event as well, or the
    // listeners would believe that the connection is still open.
    this.onClose = (parameters) => void this.emit('close', parameters);
  }

  /** Takes effect with the next socket. */
  moveTo(url: string): void {
    this.configuration.url = url;
  }

  /** Stops all further connection attempts, also the one in progress. */
  retire(): void {
    this.retired = true;
  }

  override async connect(): Promise<unknown> {
    return this.retired ? false : super.connect();
  }

  override async createWebSocketConnection(): Promise<unknown> {
    this.socketAttempt += 1;
    const attempt = this.socketAttempt;
    if (this.webSocket) {
      // biome-ignore lint/complexity/useLiteralKeys: the library keeps its queue private.
      this['messageQueue'] = [];
      this.cleanupWebSocket();
    }
    await this.releases;
    if (this.retired || !this.shouldConnect || attempt !== this.socketAttempt) {
      throw codedError('ATTEMPT_ABORTED', { message: 'board_collaboration_provider_stale' });
    }
    if (this.closingSockets.size) throw new Error('board_collaboration_transport_close_unconfirmed');
    ignoreErrors(() => this.hooks.beforeSocket?.(attempt));
    const opened = super.createWebSocketConnection();
    const socket = this.socket();
    this.lastSocket = socket;
    if (socket) ignoreErrors(() => this.hooks.onSocket?.(socket));
    return opened;
  }

  /**
   * The library never closes a socket that has not received a message yet, or whose last message seems to be in the
   * future because the clock was set back. If the network is lost at that moment, for example because the computer goes
   * to sleep, the board would stay offline until the program is restarted.
   */
  override checkConnection(): void {
    const now = Date.now();
    const isUnknown = this.lastMessageReceived === 0 || this.lastMessageReceived > now;
    if (this.status === WebSocketStatus.Connected && isUnknown) this.lastMessageReceived = now;
    super.checkConnection();
  }

  override cleanupWebSocket(): void {
    const socket = this.socket();
    if (!socket || socket.readyState === CLOSED) {
      super.cleanupWebSocket();
      return;
    }
    const released = this.release(socket);
    this.releases = Promise.all([this.releases, released]).then(() => {});
    guardConnectingWebSocketCleanup(socket);
    super.cleanupWebSocket();
  }

  override destroy(): void {
    guardConnectingWebSocketCleanup(this.socket());
    super.destroy();
  }

  /** Waits until the socket has closed; terminates it if that takes too long. */
  private async release(socket: WebSocket): Promise<void> {
    this.closingSockets.add(socket);
    const closed = new Promise<void>((resolve) => {
      socket.once('close', () => {
        this.closingSockets.delete(socket);
        resolve();
      });
    });
    this.report('retiring-socket', socket);
    if (!(await isInTime(closed))) {
      this.report('retired-socket-timeout', socket);
      ignoreErrors(() => socket.terminate());
      await isInTime(closed);
    }
    this.report('retired-socket-closed', socket);
  }

  private report(event: TransportReport, socket: WebSocket): void {
    ignoreErrors(() => this.hooks.onTransport?.(event, socket.readyState));
  }

  private socket(): WebSocket | null {
    return this.webSocket as unknown as WebSocket | null;
  }
}

/** Which side has sent a close frame. The library has no public property for this. */
export function closeFramesOf(socket: WebSocket | null | undefined) {
  const frames = socket as unknown as { _closeFrameSent?: boolean; _closeFrameReceived?: boolean } | null | undefined;
  return { sentCloseFrame: frames?._closeFrameSent, receivedCloseFrame: frames?._closeFrameReceived };
}

/** Closing a socket that is still connecting emits an error; without a listener, it would crash the process. */
export function guardConnectingWebSocketCleanup(socket: WebSocket | null): boolean {
  if (socket?.readyState !== CONNECTING) return false;
  socket.once('error', () => {});
  return true;
}

function isInTime(closed: Promise<void>): Promise<boolean> {
  return new Promise((resolve) => {
    const timer = setTimeout(resolve, CLOSE_TIMEOUT_MS, false);
    timer.unref();
    void closed.then(() => {
      clearTimeout(timer);
      resolve(true);
    });
  });
}
