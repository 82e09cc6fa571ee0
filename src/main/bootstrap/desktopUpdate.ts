/** The one updater of the process: made at launch when there is time for it, else by the background start. */
import type { AppWindow, Desktop } from '../../desktop/contract.ts';
import { isNewerVersion } from '../../desktop/system/updater/release.ts';
import type { UpdateState } from '../../shared/channels/app.ts';
import { IPC_CHANNELS } from '../../shared/constants/ipcChannels.ts';
import { type AppChannels, sendEvent } from '../bridge/channels.ts';
import type { CloseRecoveryChoice } from '../services/window/messageBoxes.ts';
import { createDesktopAutoUpdate, type DesktopAutoUpdate, type LaunchOptions } from './desktopAutoUpdate.ts';
import { createPendingUpdateStore } from './pendingUpdate.ts';

export interface DesktopUpdateParts {
  desktop: Desktop;
  getMainWindow: () => AppWindow | null;
  /** Read at each use; false until the services that know are there. */
  isBusy: () => boolean;
}

export type DesktopUpdate = ReturnType<typeof createDesktopUpdate>;

export function createDesktopUpdate({ desktop, getMainWindow, isBusy }: DesktopUpdateParts) {
  const { application, updater, power, windows } = desktop;
  const pending = createPendingUpdateStore(() => String(application.userDataFolder));
  let active: DesktopAutoUpdate | null = null;
  let windowsBound = false;

  function activate(): DesktopAutoUpdate {
    active ??= createDesktopAutoUpdate({ updater, application, power, pending, getMainWindow, isBusy, publish });
    active.start();
    return active;
  }

  function publish(state: UpdateState): void {
    if (!windowsBound) return;
    for (const window of windows.all()) {
      if (!window.destroyed) sendEvent(window.page, IPC_CHANNELS.APP.UPDATE_STATE_CHANGED, state);
    }
  }

  const updates = application.packaged && updater.feed !== null;

  return {
    async updateAtLaunch(options: LaunchOptions): Promise<boolean> {
      if (!updates || active) return false;
      const record = pending.read();
      if (record && !isNewerVersion(record.version, application.version)) pending.clear();
      return activate().updateAtLaunch(options);
    },

    /** Without a feed the channels still answer, so that a page need not know how it was started. */
    startInBackground(channels: AppChannels): void {
      windowsBound = true;
      channels.handle(IPC_CHANNELS.APP.UPDATE_STATE_GET, () => active?.getState() ?? NO_UPDATE);
      channels.handle(
        IPC_CHANNELS.APP.UPDATE_RESTART,
        () => active?.restartNow() ?? { ok: false, reason: 'unavailable' },
      );
      if (updates) activate();
    },

    requestCheck: (): void => void active?.checkNow(),
    noteCloseChoice(choice: CloseRecoveryChoice | null, { aborted }: { aborted: boolean }): void {
      if (!aborted) active?.noteCloseRecoveryChoice(choice);
    },
    suspendInstallOnQuit: (): boolean => active?.suspendInstallOnQuit() ?? true,
  };
}

const NO_UPDATE: UpdateState = Object.freeze({ status: 'idle', version: null, restarting: false, reminder: 0 });
