/** Connects the services and starts the program once windows can be opened. */
import type { AppWindow, Desktop } from '../desktop/contract.ts';
import { PAGES_ORIGIN } from '../desktop/index.ts';
import { messageOf } from '../shared/errors/codedError.ts';
import { createAppInitializer } from './bootstrap/appInitializer.ts';
import { createDeepLinkManager } from './bootstrap/deepLinkManager.ts';
import { findDeepLinkArg } from './bootstrap/deepLinks.ts';
import { createDesktopUpdate } from './bootstrap/desktopUpdate.ts';
import { createErrorLogging } from './bootstrap/errorLogging.ts';
import { PROGRAM } from './bootstrap/programFacts.ts';
import { createCloseProtectionPorts, createProgramServices } from './bootstrap/services.ts';
import { createStartupTimingLog } from './bootstrap/startupTimingLog.ts';
import { installAppWindowLifecycle } from './bootstrap/windowLifecycle.ts';
import { createAppChannels } from './bridge/channels.ts';
import { registerRendererBridgePolicy } from './security/rendererBridgePolicy.ts';
import { installWindowNavigationGuard, type NavigationGuard } from './security/windowNavigationGuard.ts';
import { loadImageLibrary } from './services/file/assets/images/imageLibrary.ts';
import { createWindowService } from './services/window/windowService.ts';
import { PATHS } from './utils/appPaths.ts';

/** Loading the image library blocks this process for a moment, so it waits until the first screen has its files. */
const IMAGE_LIBRARY_DELAY_MS = 5_000;

export interface ProgramStart {
  desktop: Desktop;
  developmentServer: string | null;
  devProfileSuffix: string | undefined;
  /** Resolves once windows can be opened. Links that arrive earlier wait for it. */
  started: Promise<void>;
  /** Receives the function that closes the splash, for use when the start fails. */
  onSplash: (close: () => void) => void;
}

export async function runProgram({
  desktop,
  developmentServer,
  devProfileSuffix,
  started,
  onSplash,
}: ProgramStart): Promise<void> {
  const { application } = desktop;
  const errorLogging = createErrorLogging();
  errorLogging.registerProcessErrorHandlers();

  let mainWindow: AppWindow | null = null;
  const getMainWindow = () => (mainWindow?.destroyed ? null : mainWindow);
  const navigation = installWindowNavigationGuard({
    windows: desktop.windows,
    shell: desktop.shell,
    pagesOrigin: PAGES_ORIGIN,
    developmentServer,
  });
  const services = createProgramServices({
    desktop,
    errorLogging,
    requestUpdateCheck: () => updates.requestCheck(),
    getMainWindow,
    developmentServer,
    openVrBuilderWindow: (channels, work) => windows.createVrBuilderWindow(channels, work),
  });
  const deepLinks = createDeepLinkManager({
    application,
    dialogs: desktop.dialogs,
    auth: services.auth,
    linkInvites: services.linkInvites,
    getMainWindow,
    devProfileSuffix,
  });
  const updates = createDesktopUpdate({ desktop, getMainWindow, isBusy: services.hasPendingCollaborationWork });
  const windows = createWindowService({
    desktop,
    developmentServer,
    closeProtection: createCloseProtectionPorts(updates, services.library),
  });
  const timingLog = createStartupTimingLog({
    getDirectory: PATHS.LOG_DIR,
    appVersion: application.version,
    packaged: PROGRAM.packaged,
  });
  application.once('will-quit', () => timingLog.flush('quit'));
  const channels = createAppChannels(desktop.channels);
  const initializer = createAppInitializer({
    desktop,
    channels,
    windows,
    services,
    timingLog,
    deepLinks,
    setMainWindow: (window) => {
      mainWindow = window;
    },
  });
  onSplash(initializer.closeSplashWindow);
  deepLinks.registerEarlyHandlers();
  installAppWindowLifecycle(application, getMainWindow);

  // Node loads its HTTP client at the first use, which blocks this process. Do it while the browser starts.
  Reflect.get(globalThis, 'Headers');
  await started;
  initializer.showSplashWindow();
  const installing =
    findDeepLinkArg(application.argv) === undefined &&
    (await updates.updateAtLaunch({
      onStatus: initializer.setSplashStatus,
      deferInstall: deepLinks.hasPendingDeepLinks,
    }));
  if (installing) return;
  initializer.setSplashStatus(null);
  openBridge(desktop, navigation);
  await initializer.initialize();
  // Not earlier, because it starts other programs, which takes time.
  void deepLinks.registerProtocolClient();
  updates.startInBackground(channels);
  setTimeout(reportImageLibrary, IMAGE_LIBRARY_DELAY_MS).unref();
}

/** If this fails, pages still open but cannot call this process. There is deliberately no less secure fallback. */
function openBridge({ channels }: Desktop, { isAppOwnUrl }: NavigationGuard): void {
  try {
    registerRendererBridgePolicy({ registry: channels, isAppOwnUrl });
  } catch (error) {
    console.error('[renderer-bridge] policy register failed:', messageOf(error));
  }
}

/** Logs a missing image library. Everything except images works without it. */
async function reportImageLibrary(): Promise<void> {
  try {
    const { versions } = await loadImageLibrary();
    console.log('[main] libvips', versions.vips, process.platform);
  } catch (error) {
    console.error('[main] libvips could not be loaded:', messageOf(error));
  }
}
