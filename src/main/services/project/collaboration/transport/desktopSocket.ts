/** WebSocket and provider that send the program's version to the collaboration server. */
import { HocuspocusProvider } from '@hocuspocus/provider';
import { type ClientOptions, WebSocket } from 'ws';
import { messageOf } from '../../../../../shared/errors/codedError.ts';
import { appendClientHelloToAuthMessage, encodeDesktopClientHello, tokenMessage } from './clientHello.ts';

/** Without it, a socket that loses its network during the handshake would never fail, and nothing would reconnect. */
const HANDSHAKE_TIMEOUT_MS = 15_000;

/** Returns the plain WebSocket if the version is not valid. */
export function desktopWebSocket(version: string | null): new (address: string | URL) => WebSocket {
  if (!version || !/^\d+\.\d+\.\d+/.test(version)) return WebSocket;
  const userAgent = `TarvexbrdDesktop/${version} (${process.platform}) save-refusal/1 canvas-list/1`;
  const hello = encodeDesktopClientHello(version);

  return class DesktopWebSocket extends WebSocket {
    constructor(address: string | URL, protocolsOrOptions?: string | string[] | ClientOptions, given?: ClientOptions) {
      const isOptions = typeof protocolsOrOptions === 'object' && !Array.isArray(protocolsOrOptions);
      const [protocols, options] = isOptions ? [undefined, protocolsOrOptions] : [protocolsOrOptions, given];
      const headers = { ...options?.headers, 'user-agent': userAgent };
      super(address, protocols, { handshakeTimeout: HANDSHAKE_TIMEOUT_MS, ...options, headers });
    }

    override send(data: Parameters<WebSocket['send']>[0], ...rest: unknown[]): void {
      super.send(appendClientHelloToAuthMessage(data, hello), ...(rest as []));
    }
  };
}

/** Sends the token without the library's own version, because `clientHello` adds ours in that place. */
export class DesktopProvider extends HocuspocusProvider {
  override async sendToken(): Promise<void> {
    try {
      const token = await this.getToken();
      this.configuration.websocketProvider.send(tokenMessage(this.effectiveName, token ?? ''));
    } catch (error) {
      this.permissionDeniedHandler(messageOf(error));
    }
  }
}
