/** How the desktop introduces itself to the collaboration server. */
import { HocuspocusProvider } from '@hocuspocus/provider';
import { type ClientOptions, WebSocket } from 'ws';
import { messageOf } from '../../../../../shared/errors/codedError.ts';
import { appendClientHelloToAuthMessage, encodeDesktopClientHello, tokenMessage } from './clientHello.ts';

/** Without a version of three numbers the server learns nothing of the program. */
export function desktopWebSocket(version: string | null): new (address: string | URL) => WebSocket {
  if (!version || !/^\d+\.\d+\.\d+/.test(version)) return WebSocket;
  const userAgent = `TarvexbrdDesktop/${version} (${process.platform}) save-refusal/1 canvas-list/1`;
  const hello = encodeDesktopClientHello(version);

  return class DesktopWebSocket extends WebSocket {
    constructor(address: string | URL, protocolsOrOptions?: string | string[] | ClientOptions, given?: ClientOptions) {
      const isOptions = typeof protocolsOrOptions === 'object' && !Array.isArray(protocolsOrOptions);
      const [protocols, options] = isOptions ? [undefined, protocolsOrOptions] : [protocolsOrOptions, given];
      super(address, protocols, { ...options, headers: { ...options?.headers, 'user-agent': userAgent } });
    }

    override send(data: Parameters<WebSocket['send']>[0], ...rest: unknown[]): void {
      super.send(appendClientHelloToAuthMessage(data, hello), ...(rest as []));
    }
  };
}

/** Leaves the place behind the token to the hello; the library would name its own version there. */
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
