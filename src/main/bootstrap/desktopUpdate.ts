/** The only updater of this process. It is created at launch if there is time, otherwise by the background start. */
import type { AppWindow, Desktop } from '../../desktop/contract.ts';
import { isNewerVersion } from '../../desktop/system/updater/release.ts';
import type { UpdateState } from '../../shared/channels/app.ts';
import { IPC_CHANNELS } from '../../shared/constants/ipcChannels.ts';
import { type AppChannels, sendEvent } from '../bridge/channels.ts';
import type { CloseRecoveryChoice } from '../services/window/messageBoxes.ts';
import { PATHS } from '../utils/appPaths.ts';
import { createDesktopAutoUpdate, type DesktopAutoUpdate, type LaunchOptions } from './desktopAutoUpdate.ts';
import { createUpdateLogFile } from './desktopUpdateLogFile.ts';
import { createLoggedUpdater } from './loggedUpdater.ts';
import { createPendingUpdateStore } from './pendingUpdate.ts';
import { logUpdateWarning } from './updateWarning.ts';

export interface DesktopUpdateParts {
  desktop: Pick<Desktop, 'application' | 'updater' | 'power' | 'windows'>;
  getMainWindow: () => AppWindow | null;
  /** Called at each use. Returns false until the services that know the answer are loaded. */
  isBusy: () => boolean;
}

export type DesktopUpdate = ReturnType<typeof createDesktopUpdate>;

export function createDesktopUpdate({ desktop, getMainWindow, isBusy }: DesktopUpdateParts) {
  const { application, power, windows } = desktop;
  const pending = createPendingUpdateStore(() => String(application.userDataFolder));
  /** A program that runs from the source tree never updates itself. */
  const updates = application.packaged && desktop.updater.feed !== null;
  // Stays null until the first activation, and for good where updates are off. The optional calls
  // at the end then do nothing.
  let active: DesktopAutoUpdate | null = null;
  // Until this is true, publish drops every state. Nothing is lost, because the updater keeps its
  // latest state and a window can ask for it through UPDATE_STATE_GET.
  let windowsBound = false;

  // The launch and the background start both come through here and must share one updater, since
  // its state and its download belong together.
  function activate(): DesktopAutoUpdate {
    active ??= createDesktopAutoUpdate({
      updater: createLoggedUpdater(
        desktop.updater,
        createUpdateLogFile({ getDirectory: PATHS.LOG_DIR, homeDirectory: application.folder('home'), console }),
      ),
      application,
      power,
      pending,
      getMainWindow,
      isBusy,
      publish,
    });
    // A second start returns without effect, so timers and listeners are set up once. It must come
    // before any launch update, because start registers the quit handler that runs the installer.
    active.start();
    return active;
  }

  function publish(state: UpdateState): void {
    if (!windowsBound) return;
    for (const window of windows.all()) {
      if (!window.destroyed) sendEvent(window.page, IPC_CHANNELS.APP.UPDATE_STATE_CHANGED, state);
    }
  }

  return {
    /** Returns true if the program is quitting to install. Never throws. */
    async updateAtLaunch(options: LaunchOptions): Promise<boolean> {
      if (!updates) return false;
      try {
        const record = pending.read();
        // A record that is not newer than the running program has served its purpose. With 2.0
        // running, a record of 2.0 is cleared and one of 2.1 stays.
        if (record && !isNewerVersion(record.version, application.version)) pending.clear();
        // The await keeps a rejection inside this try; a promise returned directly would bypass
        // the catch.
        return await activate().updateAtLaunch(options);
      } catch (error) {
        logUpdateWarning('install on start skipped', error);
        return false;
      }
    },

    /** Never throws. */
    startInBackground(channels: AppChannels): void {
      if (!updates) return;
      try {
        const updater = activate();
        windowsBound = true;
        channels.handle(IPC_CHANNELS.APP.UPDATE_STATE_GET, updater.getState);
        channels.handle(IPC_CHANNELS.APP.UPDATE_RESTART, updater.restartNow);
      } catch (error) {
        logUpdateWarning('updater unavailable', error);
      }
    },

    // If an update is already waiting, this raises the reminder count instead of reading the feed
    // again.
    requestCheck: (): void => void active?.checkNow(),
    noteCloseChoice(choice: CloseRecoveryChoice | null, { aborted }: { aborted: boolean }): void {
      // An aborted question is not passed on, because any choice except "retry", null included,
      // would cancel a pending restart.
      if (!aborted) active?.noteCloseRecoveryChoice(choice);
    },
    suspendInstallOnQuit: (): void => active?.suspendInstallOnQuit(),
  };
}
