/**
 * The socket of a board connection, one at a time. The library's transport opens its next socket without waiting for the
 * last one to close, and the server would see two of them for one connection. This one waits, and once it is retired it
 * opens nothing any more.
 */
import { HocuspocusProviderWebsocket, type HocuspocusProviderWebsocketConfiguration } from '@hocuspocus/provider';
import type { WebSocket } from 'ws';
import { codedError } from '../../../../../shared/errors/codedError.ts';
import { quietly } from '../diagnostics/quietly.ts';

const RELEASE_PATIENCE_MS = 1_000;
const [CONNECTING, CLOSED] = [0, 3];

export type TransportReport = 'retiring-socket' | 'retired-socket-closed' | 'retired-socket-timeout';

/** What they throw is lost: nobody who only watches may stop a connection. */
export interface TransportHooks {
  onTransport?: (event: TransportReport, readyState: number) => void;
  onSocket?: (socket: WebSocket) => void;
  /** With the number of the attempt, from 1. Here the address can still be changed. */
  beforeSocket?: (attempt: number) => void;
}

export class CollaborationTransport extends HocuspocusProviderWebsocket {
  /** Also after it has closed: the library forgets it before it tells anybody. */
  lastSocket: WebSocket | null = null;
  private readonly hooks: TransportHooks;
  private retired = false;
  private socketAttempt = 0;
  private releases: Promise<void> = Promise.resolve();
  /** Told to go, and not proved to be gone. */
  private readonly lingering = new Set<WebSocket>();

  /** Connects when it is told to. */
  constructor(configuration: HocuspocusProviderWebsocketConfiguration, hooks: TransportHooks = {}) {
    super({ ...configuration, autoConnect: false });
    this.hooks = hooks;
    // The liveness test reports a forced close past the listeners, who would go on as if they were connected.
    this.onClose = (parameters) => void this.emit('close', parameters);
  }

  /** From the next socket on. */
  moveTo(url: string): void {
    this.configuration.url = url;
  }

  /** Final: what is still waiting to connect gives up. */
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
    if (this.lingering.size) throw new Error('board_collaboration_transport_close_unconfirmed');
    quietly(() => this.hooks.beforeSocket?.(attempt));
    const opened = super.createWebSocketConnection();
    const socket = this.socket();
    this.lastSocket = socket;
    if (socket) quietly(() => this.hooks.onSocket?.(socket));
    return opened;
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

  /** Waits for the close of a socket that is being dropped, and forces it when it takes too long. */
  private async release(socket: WebSocket): Promise<void> {
    this.lingering.add(socket);
    const closed = new Promise<void>((resolve) => {
      socket.once('close', () => {
        this.lingering.delete(socket);
        resolve();
      });
    });
    this.report('retiring-socket', socket);
    if (!(await isInTime(closed))) {
      this.report('retired-socket-timeout', socket);
      quietly(() => socket.terminate());
      await isInTime(closed);
    }
    this.report('retired-socket-closed', socket);
  }

  private report(event: TransportReport, socket: WebSocket): void {
    quietly(() => this.hooks.onTransport?.(event, socket.readyState));
  }

  private socket(): WebSocket | null {
    return this.webSocket as unknown as WebSocket | null;
  }
}

/** Whether either side has said goodbye. The socket library tells it only to those who look. */
export function closeFramesOf(socket: WebSocket | null | undefined) {
  const frames = socket as unknown as { _closeFrameSent?: boolean; _closeFrameReceived?: boolean } | null | undefined;
  return { sentCloseFrame: frames?._closeFrameSent, receivedCloseFrame: frames?._closeFrameReceived };
}

/** A socket that is closed before it was open reports that as an error, which would end the program. */
export function guardConnectingWebSocketCleanup(socket: WebSocket | null): boolean {
  if (socket?.readyState !== CONNECTING) return false;
  socket.once('error', () => {});
  return true;
}

function isInTime(closed: Promise<void>): Promise<boolean> {
  return new Promise((resolve) => {
    const timer = setTimeout(resolve, RELEASE_PATIENCE_MS, false);
    timer.unref();
    void closed.then(() => {
      clearTimeout(timer);
      resolve(true);
    });
  });
}
