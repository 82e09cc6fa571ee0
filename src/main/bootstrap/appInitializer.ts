/**
 * Starts the program in a fixed order once the desktop is ready: from opening the database to loading the main page.
 */
import type { AppWindow, Desktop } from '../../desktop/contract.ts';
import type { AppChannels } from '../bridge/channels.ts';
import type { WindowService } from '../services/window/windowService.ts';
import { createLibraryPrewarmTrigger } from './libraryPrewarm.ts';
import type { ProgramServices } from './services.ts';
import type { SplashStatus } from './splashStatus.ts';
import { startBackgroundStartupTask, withStartupDeadline } from './startupTasks.ts';
import type { StartupTimingLog } from './startupTimingLog.ts';
import { createStartupWindowReadiness } from './startupWindowReadiness.ts';

export const AUTH_STARTUP_TIMEOUT_MS = 30_000;

/** The deep-link functions that the start needs. */
export interface StartLinks {
  /**
   * Both functions are called once, in this order, after the first load of the main page.
   */
  handleInitialArgv(): void;
  flushPendingDeepLinks(): void;
}

export interface AppInitializerParts {
  desktop: Desktop;
  channels: AppChannels;
  windows: WindowService;
  services: ProgramServices;
  timingLog: StartupTimingLog;
  deepLinks: StartLinks;
  /**
   * Called as soon as the window exists, before its channels are registered and its page is
   * loaded.
   */
  setMainWindow: (window: AppWindow) => void;
}

export function createAppInitializer(parts: AppInitializerParts) {
  const { desktop, channels, windows, services, timingLog } = parts;
  let mainWindow: AppWindow | null = null;
  let splash: AppWindow | null = null;
  // The last status is kept, so that it can be sent again when the splash page finishes loading.
  let splashStatus: SplashStatus | null = null;

  // Gets its signals from two sides: arm after the first page load, and the marks that the
  // readiness handshake passes on. Closing the main window disposes of it.
  const libraryPrewarm = createLibraryPrewarmTrigger({
    schedulePrewarm: () =>
      services.library.schedulePrewarmWindow({ onStart: () => timingLog.mark('libraryPrewarmStart') }),
  });

  function showSplashWindow(): void {
    if (splash && !splash.destroyed) return;
    // A new splash must not start with the status of an earlier one.
    splashStatus = null;
    splash = windows.createSplash();
    splash.page.on('did-finish-load', relaySplashStatus);
  }

  function closeSplashWindow(): void {
    if (splash && !splash.destroyed) splash.destroy();
    splash = null;
  }

  function setSplashStatus(status: SplashStatus | null): void {
    splashStatus = status;
    relaySplashStatus();
  }

  // Sends the kept status to the splash page as a script. A status without a percent is sent with
  // percent null, and a cleared status as null. The optional call in the script does nothing while
  // the page has not defined the function.
  function relaySplashStatus(): void {
    if (!splash || splash.destroyed) return;
    const relayed = splashStatus && {
      phase: splashStatus.phase,
      percent: 'percent' in splashStatus ? splashStatus.percent : null,
    };
    splash.page.evaluate(`globalThis.showTarvexbrdSplashStatus?.(${JSON.stringify(relayed)})`).catch(() => undefined); // The splash may be closing or not loaded yet; its load brings the status again.
  }

  // The channels are registered first, then the secret storage is prepared, and only then is the
  // session restored under the deadline. If a step rejects, initialize ends before a main window
  // is created.
  async function initializeAuth(): Promise<void> {
    services.auth.register(channels);
    // This step has no deadline, because the user may be typing a keyring password.
    await desktop.secrets.prepare();
    await withStartupDeadline(() => services.auth.initAuth(), {
      timeoutMs: AUTH_STARTUP_TIMEOUT_MS,
      errorCode: 'auth_startup_timeout',
    });
  }

  function createMainWindow(): AppWindow {
    // Created hidden. The readiness handshake receives it together with closeSplashWindow.
    const window = windows.create({ show: false });
    mainWindow = window;
    parts.setMainWindow(window);
    windows.register(channels, window);
    return window;
  }

  /** Deliver links only after the page has loaded: before that, nothing in the page listens for their result. */
  function armPageReadyTasks(window: AppWindow): void {
    // Runs after reloads too, unlike the tasks below, which belong to the first load only.
    window.page.on('did-finish-load', services.auth.endAbandonedPasswordRecovery);
    window.page.once('did-finish-load', () => {
      timingLog.mark('screenLoaded');
      // Not awaited: links are delivered while the migration may still be running, and its
      // rejection is only logged.
      Promise.resolve(services.project.migrate(window)).catch((error) => {
        console.error('[main] projectService.migrate error:', error);
      });
      parts.deepLinks.handleInitialArgv();
      parts.deepLinks.flushPendingDeepLinks();
      libraryPrewarm.arm();
    });
    window.once('closed', () => {
      libraryPrewarm.dispose();
      services.library.releaseWindowForShutdown();
    });
  }

  return {
    getMainWindow: () => mainWindow,
    showSplashWindow,
    closeSplashWindow,
    setSplashStatus,

    // The awaited steps run strictly one after another, and a rejection stops the rest and reaches
    // the caller; the splash then stays open until the caller closes it. The promise resolves once
    // loading of the main page has begun, not when it has finished.
    async initialize(): Promise<AppWindow> {
      timingLog.mark('initStart');
      showSplashWindow();
      await services.openDatabase();
      timingLog.mark('dbOpen');
      services.startErrorLog(channels);
      // Runs beside the start, which does not wait for it. A failure is only logged, by its code
      // if it has one.
      startBackgroundStartupTask(services.testConnection, (error) => {
        const code = (error as { code?: unknown } | null)?.code ?? 'connection_check_failed';
        console.warn('[Supabase] background connection check failed:', code);
      });
      await initializeAuth();
      timingLog.mark('authRestored');
      await services.ensureRuntimeFolders();
      await services.runStartupMaintenance();
      await services.runMigrations();
      timingLog.mark('maintenanceDone');
      // Services are registered before the main window exists, so that the page's first calls find
      // their channels ready.
      await services.registerServices(channels);
      services.startBackgroundSchedulers();
      timingLog.mark('servicesReady');
      const window = createMainWindow();
      const readiness = createStartupWindowReadiness({
        channels,
        mainWindow: window,
        closeSplashWindow,
        dialogs: desktop.dialogs,
        captureExpectedAuthState: services.auth.captureStartupAuthReadiness,
        timingLog,
        onRendererMark: libraryPrewarm.noteRendererMark,
      });
      // The handshake and the load listeners are in place before windows.load, because a load
      // event that came earlier would be missed.
      readiness.install();
      armPageReadyTasks(window);
      readiness.beginNavigation();
      // The readiness handshake reports a page that fails to load.
      windows.load(window).catch(() => undefined);
      return window;
    },
  };
}
