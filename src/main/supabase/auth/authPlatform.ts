/** The parts of the desktop host that the sign-in code needs: encryption, windows and the browser. */
import type { AppWindow, Secrets, Shell } from '../../../desktop/contract.ts';
import type { Events } from '../../../shared/channels/index.ts';
import { sendEvent } from '../../bridge/channels.ts';
import { isAuxiliaryWindow } from '../../utils/auxiliaryWindows.ts';

export interface AuthPlatform {
  secrets: Omit<Secrets, 'prepare'>;
  windows: { all(): AppWindow[] };
  shell: Pick<Shell, 'openExternal'>;
}

type BoundDesktop = Omit<AuthPlatform, 'shell'> & Partial<Pick<AuthPlatform, 'shell'>>;

/** Used until the desktop host is bound at start: nothing is saved or sent, and no browser opens. */
let platform: AuthPlatform = {
  secrets: {
    available: () => false,
    encrypt: unavailable,
    decrypt: unavailable,
  },
  windows: { all: () => [] },
  shell: { openExternal: async () => unavailable() },
};

/** Takes these three parts individually, because other parts of the desktop host can't be used before the start. */
export function bindAuthPlatform({ secrets, windows, shell = platform.shell }: BoundDesktop): void {
  platform = { secrets, windows, shell };
}

export function authPlatform(): AuthPlatform {
  return platform;
}

export function sendToAllWindows<Name extends keyof Events>(channel: Name, payload: Events[Name]): void {
  sendTo(platform.windows.all(), channel, payload);
}

/** Sends an event to the main window only, because users sign in there. */
export function sendToMainWindow<Name extends keyof Events>(channel: Name, payload: Events[Name]): void {
  sendTo(
    platform.windows.all().filter((window) => !isAuxiliaryWindow(window)),
    channel,
    payload,
  );
}

function sendTo<Name extends keyof Events>(windows: AppWindow[], channel: Name, payload: Events[Name]): void {
  for (const window of windows) {
    if (!window.destroyed) sendEvent<Name>(window.page, channel, payload as never);
  }
}

function unavailable(): never {
  throw new Error('[Auth] the desktop is not bound');
}
