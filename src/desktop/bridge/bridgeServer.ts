/**
 * The main-process end of the bridge: identifies the window behind each connection and passes its messages to the
 * channels.
 */
import { randomBytes } from 'node:crypto';
import type { IncomingMessage, ServerResponse } from 'node:http';
import type { Duplex } from 'node:stream';
import { buffer } from 'node:stream/consumers';
import type { WebSocket, WebSocketServer } from 'ws';
import type { ChannelEvent, Data, Frame, Page } from '../contract.ts';
import type { RequestGuard } from '../pages/requestGuard.ts';
import type { Channels } from './channels.ts';
import { createCodec } from './codec.ts';
import { createFrameJoiner } from './largeFrames.ts';
import type { FromPage, ToPage } from './transport.ts';

/** What the bridge needs to know about the window it is connected to. */
export interface BridgeWindow {
  readonly page: Page;
  /** Returns the page's top frame for the given document. */
  frameOf(document: string, address: string): Frame;
  /** Returns the paths of the files that the page holds in the named global variable. */
  pathsOf(name: string): Promise<string[]>;
}

export interface BridgeConnection {
  readonly token: string;
  send(channel: string, args: Data[]): void;
  close(): void;
}

interface Entry {
  window: BridgeWindow;
  socket: WebSocket | null;
  /** Messages sent before the page had connected, in order. */
  waiting: Uint8Array[];
}

const MAX_MESSAGE_BYTES = 1024 ** 3;

export function createBridgeServer({
  channels,
  guard,
  cleanMessage,
}: {
  channels: Channels;
  guard: RequestGuard;
  cleanMessage?: ((json: string) => string) | undefined;
}) {
  const codec = createCodec(cleanMessage);
  const entries = new Map<string, Entry>();
  let sockets: Promise<WebSocketServer> | null = null;

  /**
   * Loads the WebSocket library only for the first page, because loading it earlier would delay the start of the
   * browser.
   */
  async function loadSockets(): Promise<WebSocketServer> {
    const { WebSocketServer } = await import('ws');
    return new WebSocketServer({ noServer: true, maxPayload: MAX_MESSAGE_BYTES, perMessageDeflate: false });
  }

  function eventOf({ window }: Entry, request: IncomingMessage): ChannelEvent {
    const { searchParams: query } = new URL(request.url ?? '', 'http://page');
    return {
      sender: window.page,
      senderFrame: window.frameOf(query.get('document') ?? '', query.get('address') ?? ''),
    };
  }

  async function receive(entry: Entry, socket: WebSocket, event: ChannelEvent, frame: Buffer) {
    const message = codec.decode(frame, { shared: true }) as FromPage;
    if (message[0] === 'send') {
      channels.tell(message[1], event, message[2]);
      return;
    }
    const [kind, id] = message;
    const answer =
      kind === 'invoke' ? channels.invoke(message[2], event, message[3]) : entry.window.pathsOf(message[2]);
    const reply = await answer.then((value): ToPage => ['answer', id, value as Data], failureOf(id));
    const pieces = encodeReply(id, reply);
    pieces.forEach((piece, index) => void socket.send(piece, { fin: index === pieces.length - 1 }));
  }

  function encodeReply(id: number, reply: ToPage): Uint8Array[] {
    try {
      return codec.encodePieces(reply);
    } catch (error) {
      // If the answer can't be encoded, the page must get an error; otherwise its call would never settle.
      return codec.encodePieces(failureOf(id)(error));
    }
  }

  return {
    open(window: BridgeWindow): BridgeConnection {
      const token = randomBytes(24).toString('hex');
      const entry: Entry = { window, socket: null, waiting: [] };
      entries.set(token, entry);
      return {
        token,
        send(channel, args) {
          const frame = codec.encode(['message', channel, args] satisfies ToPage);
          if (entry.socket) entry.socket.send(frame);
          else entry.waiting.push(frame);
        },
        close() {
          entries.delete(token);
          entry.socket?.terminate();
        },
      };
    },

    async connect(request: IncomingMessage, raw: Duplex, head: Buffer) {
      const entry = entries.get(request.headers['sec-websocket-protocol'] ?? '');
      if (!entry || !guard.admitsBridge(request)) {
        raw.destroy();
        return;
      }
      // The page may close its connection before the server has loaded.
      raw.on('error', () => raw.destroy());
      sockets ??= loadSockets();
      (await sockets).handleUpgrade(request, raw, head, (socket) => {
        const event = eventOf(entry, request);
        entry.socket = socket;
        socket.binaryType = 'fragments';
        const take = createFrameJoiner((frame) => {
          // A message that can't be decoded did not come from our script, so the connection is closed.
          receive(entry, socket, event, frame).catch(() => socket.terminate());
        });
        socket.on('message', (fragments: Buffer[]) => take(fragments));
        socket.on('error', (error) => console.warn('[bridge] A page broke its connection:', error.message));
        socket.on('close', () => {
          if (entry.socket === socket) entry.socket = null;
        });
        for (const frame of entry.waiting.splice(0)) socket.send(frame);
      });
    },

    async answerBlockingCall(request: IncomingMessage, response: ServerResponse) {
      const entry = entries.get(`${request.headers['x-bridge-token']}`);
      if (!entry || !guard.admitsBridge(request)) {
        response.writeHead(403).end();
        return;
      }
      const [channel, args] = codec.decode(await buffer(request)) as [string, Data[]];
      response.end(Buffer.concat(encodeReply(0, answerAtOnce(channel, eventOf(entry, request), args))));
    },
  };

  function answerAtOnce(channel: string, event: ChannelEvent, args: Data[]): ToPage {
    try {
      return ['answer', 0, channels.answer(channel, event, args) as Data];
    } catch (error) {
      return failureOf(0)(error);
    }
  }
}

export type BridgeServer = ReturnType<typeof createBridgeServer>;

function failureOf(id: number) {
  return (error: unknown): ToPage => {
    const message = error instanceof Error ? error.message : String(error);
    return ['failure', id, message, (error as { code?: Data } | null)?.code];
  };
}
