import { BLANK_PATH, BRIDGE_PATH } from '../pages/pageServer.ts';
import { PAGES_ORIGIN } from '../pages/requestGuard.ts';
import { createCodec } from './codec.ts';
import { openTransport, type TransportSettings } from './transport.ts';

/**
 * Returns the script that runs before any other script of a window's pages. Inner frames and pages of other origins get
 * no bridge, and scripts that run later can't reach the transport.
 */
export function bridgeScript(token: string, prePageScript: string): string {
  const settings: TransportSettings = { path: BRIDGE_PATH, token };
  return `(() => {
    if (window !== top || location.origin !== ${JSON.stringify(PAGES_ORIGIN)}) return;
    if (location.pathname.startsWith(${JSON.stringify(BLANK_PATH)})) return;
    // Bundlers wrap named functions in a call of this name.
    const __name = (named) => named;
    const transport = (${openTransport})(${JSON.stringify(settings)}, (${createCodec})());
    ${prePageScript}
  })();`;
}
