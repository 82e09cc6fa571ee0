/** The desktop's share in the session code: where secrets are kept, and the windows that are told. */
import type { AppWindow, Secrets } from '../../../desktop/contract.ts';

export interface AuthPlatform {
  secrets: Secrets;
  windows: { all(): AppWindow[] };
}

/** Until the start binds the desktop, nothing secret is kept and nobody is told. */
let platform: AuthPlatform = {
  secrets: {
    available: () => false,
    encrypt: unavailable,
    decrypt: unavailable,
  },
  windows: { all: () => [] },
};

export function bindAuthPlatform(desktop: AuthPlatform): void {
  platform = desktop;
}

export function authPlatform(): AuthPlatform {
  return platform;
}

function unavailable(): never {
  throw new Error('[Auth] no secret store is bound');
}
