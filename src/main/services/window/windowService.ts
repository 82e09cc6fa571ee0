/** Creates, loads and finds the program's own windows, and registers the channels that control them. */
import type { AppWindow, Desktop, WindowOptions } from '../../../desktop/contract.ts';
import type { SaveOutcome } from '../../../shared/channels/window.ts';
import { promptLanguage } from '../../../shared/constants/closePromptTexts.ts';
import { IPC_CHANNELS } from '../../../shared/constants/ipcChannels.ts';
import { PAGE_FILES, SPLASH_PAGE } from '../../../shared/constants/pageFiles.ts';
import { installDevToolsShortcut } from '../../bootstrap/devTools.ts';
import type { AppChannels } from '../../bridge/channels.ts';
import { mainTexts } from '../../locales/index.ts';
import { rendererWindowWebPreferences } from '../../security/rendererBridgePolicy.ts';
import { PATHS } from '../../utils/appPaths.ts';
import { isAuxiliaryWindowUrl } from '../../utils/auxiliaryWindows.ts';
import { localFileStorageService as files } from '../storage/localFileStorageService.ts';
import { type CloseProtectionPorts, installCloseProtection } from './closeProtection.ts';
import { logWindowWarning } from './logWindowWarning.ts';
import { applyTitleBarTheme, TITLE_BAR_THEMES } from './titleBar.ts';
import { createVrBuilderWindowKeeper, type VrBuilderOpened, type VrBuilderWork } from './vrBuilderWindow.ts';

const WINDOW_BACKGROUND = '#0D0D0D';
const MAIN_WINDOW = { width: 1400, height: 900, minWidth: 1000, minHeight: 600 };
/** The window size with `TARVEXBRD_PHONE=1`, which shows the layout for phones. */
const PHONE_WINDOW = { width: 390, height: 844, minWidth: 320, minHeight: 480 };
const VR_BUILDER_WINDOW = { title: 'VR Builder', width: 1540, height: 960, minWidth: 1120, minHeight: 720 };
const SPLASH_WINDOW: WindowOptions = {
  width: 240,
  height: 240,
  resizable: false,
  frame: false,
  transparent: true,
  alwaysOnTop: true,
  skipTaskbar: true,
  backgroundColor: '#00000000',
  show: false,
};

export interface WindowServiceParts {
  desktop: Desktop;
  /** Address of the development server that serves the pages, or null for the built pages. */
  developmentServer: string | null;
  closeProtection: CloseProtectionPorts;
  env?: NodeJS.ProcessEnv;
}

export type WindowService = ReturnType<typeof createWindowService>;

export function createWindowService({
  desktop,
  developmentServer,
  closeProtection,
  env = process.env,
}: WindowServiceParts) {
  const vrBuilder = createVrBuilderWindowKeeper();
  let mainWindow: AppWindow | null = null;

  function create({ show = true }: { show?: boolean } = {}): AppWindow {
    const window = desktop.windows.create({
      ...(env.TARVEXBRD_PHONE === '1' ? PHONE_WINDOW : MAIN_WINDOW),
      ...appWindowLook(),
      ...rendererWindowWebPreferences('main'),
      show,
    });
    mainWindow = window;
    installDevToolsShortcut(window);
    return window;
  }

  async function load(window: AppWindow, query: Record<string, string> = {}): Promise<void> {
    window.page.on('did-finish-load', () => {
      window.focus();
      window.page.focus();
    });
    if (developmentServer && opensDevTools(env))
      window.page.once('did-finish-load', () => window.page.toggleDevTools());
    await loadMainPage(window, query);
  }

  async function loadMainPage(window: AppWindow, query: Record<string, string> = {}): Promise<void> {
    // With this parameter, the sign-in screen links to the local cloud's outbox, which contains its e-mails.
    const server = env.TARVEXBRD_LOCAL_CLOUD && { server: 'local' };
    const broken = await files.readFile(brokenPage(), 'utf8').catch(() => '');
    await files.removeFile(brokenPage());
    await window.page.load(developmentServer ?? PAGE_FILES.app, { ...server, ...(broken && { broken }), ...query });
  }

  function findMainWindow(): AppWindow | null {
    if (mainWindow && !mainWindow.destroyed) return mainWindow;
    return desktop.windows.all().find(isMainLike) ?? null;
  }

  /** Asks whether to close the library window although it is still adding files. */
  async function leavesLibraryFiles(): Promise<boolean> {
    const box = mainTexts(desktop.application.locale).libraryFiles;
    const window = findMainWindow();
    return (await desktop.dialogs.message({ window, type: 'question', ...box, defaultId: 0, cancelId: 0 })) === 1;
  }

  async function saveOtherWindows(): Promise<SaveOutcome> {
    if (!(await closeProtection.finishLibraryChanges()) && !(await leavesLibraryFiles())) return 'canceled';
    const outcome = await vrBuilder.saveForMainWindow();
    if (outcome !== 'saved') return outcome;
    return (await closeProtection.closeDocumentWindows()) ? 'saved' : 'unsaved';
  }

  function isMainLike(window: AppWindow): boolean {
    if (window.destroyed || vrBuilder.isVrBuilderWindow(window)) return false;
    return window.page.url !== '' && !isAuxiliaryWindowUrl(window.page.url);
  }

  return {
    create,
    load,
    findMainWindow,
    isVrBuilderWindow: vrBuilder.isVrBuilderWindow,

    createVrBuilderWindow(registry: AppChannels, work: VrBuilderWork): Promise<VrBuilderOpened> {
      const windowOptions = () => ({
        ...VR_BUILDER_WINDOW,
        ...appWindowLook(),
        ...rendererWindowWebPreferences('vrBuilder'),
      });
      const loadBuilder = (window: AppWindow, query: Record<string, string>) => {
        installDevToolsShortcut(window);
        return window.page.load(developmentServer ?? PAGE_FILES.app, query);
      };
      return vrBuilder.open({ desktop, registry, windowOptions, load: loadBuilder, findMainWindow }, work);
    },

    createSplash(): AppWindow {
      const splash = desktop.windows.create(SPLASH_WINDOW);
      splash.once('ready-to-show', () => {
        if (!splash.destroyed) splash.show();
      });
      splash.page.load(SPLASH_PAGE.path, SPLASH_PAGE.query).catch((error) => {
        // If the program starts quickly, the splash is closed before it has loaded.
        if (splash.destroyed) return;
        console.warn('[splash] failed to load:', error);
        splash.destroy();
      });
      return splash;
    },

    /** Registers the window channels for the main window. */
    register(registry: AppChannels, window: AppWindow): void {
      mainWindow = window;
      installCloseProtection(window, {
        desktop,
        channels: registry,
        ports: closeProtection,
        saveOtherWindows: async () => (await saveOtherWindows()) === 'saved',
        recovery: {
          noteBroken,
          leavePage: (frozen) => {
            loadMainPage(frozen).catch((error) => logWindowWarning('screen reload failed:', error));
          },
        },
        env,
      });
      registerWindowChannels(registry, desktop, window);
      registry.handle(IPC_CHANNELS.WINDOW.SAVE_OTHERS, async () => ({ outcome: await saveOtherWindows() }));
    },
  };
}

/** Contains the address of the page that hung or crashed when the program ended. Opening it again could end the same way. */
const brokenPage = () => files.join(PATHS.USER_DATA_DIR(), 'broken-page');

function noteBroken({ page }: AppWindow, isBroken: boolean): void {
  try {
    if (isBroken) files.writeFileSync(brokenPage(), new URL(page.url).hash);
    else files.removeFileSync(brokenPage());
  } catch (error) {
    logWindowWarning('the state of the page was not noted:', error);
  }
}

function appWindowLook(): Pick<WindowOptions, 'backgroundColor' | 'titleBar'> {
  return { backgroundColor: WINDOW_BACKGROUND, titleBar: TITLE_BAR_THEMES.dark };
}

function opensDevTools(env: NodeJS.ProcessEnv): boolean {
  return env.OPEN_DEVTOOLS === '1' || env.SORN_OPEN_DEVTOOLS === '1';
}

function registerWindowChannels(registry: AppChannels, desktop: Desktop, mainWindow: AppWindow): void {
  const { APP, WINDOW } = IPC_CHANNELS;
  registry.handle(APP.GET_VERSION, () => ({ ok: true, version: desktop.application.version }));
  registry.handle(APP.OPEN_THIRD_PARTY_NOTICES, async () => {
    const failure = await desktop.shell.openPath(PATHS.THIRD_PARTY_NOTICES());
    return failure ? { ok: false, error: 'third_party_notices_unavailable' } : { ok: true };
  });
  registry.handle(WINDOW.MINIMIZE, () => mainWindow.minimize());
  registry.handle(WINDOW.MAXIMIZE, () => (mainWindow.maximized ? mainWindow.unmaximize() : mainWindow.maximize()));
  registry.handle(WINDOW.CLOSE, () => mainWindow.close());
  registry.handle(WINDOW.SET_THEME, (theme, event) => ({
    ok: applyTitleBarTheme(desktop.windows.fromPage(event.sender) ?? mainWindow, theme),
  }));
  registry.handle(WINDOW.SET_LANGUAGE, (language) => desktop.application.setLocale(promptLanguage(language)));
  registry.on(WINDOW.LIBRARY_MINIMIZE, (_, event) => desktop.windows.fromPage(event.sender)?.minimize());
  registry.on(WINDOW.LIBRARY_CLOSE, (_, event) => desktop.windows.fromPage(event.sender)?.close());
}
