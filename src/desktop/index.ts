/** The desktop that the program runs on: windows of a browser on this computer, and what the system offers beside them. */
import { createApplication } from './application/application.ts';
import { createBridgeServer } from './bridge/bridgeServer.ts';
import { createChannels } from './bridge/channels.ts';
import { type StartedBrowser, startBrowser } from './browser/startBrowser.ts';
import type { Desktop } from './contract.ts';
import { type PageServer, startPageServer } from './pages/pageServer.ts';
import { createRequestGuard, PAGES_ORIGIN } from './pages/requestGuard.ts';
import { createSchemes } from './system/schemes.ts';
import { FIRST_WINDOW } from './windows/nativeWindows.ts';
import { createWindows } from './windows/windows.ts';

export interface DesktopOptions {
  version: string;
  /** The installed program, not a checkout. */
  packaged: boolean;
  developmentLaunch?: boolean;
  resourcesPath: string;
  /** The built pages. */
  pagesFolder: string;
  /** Stands in for the pages folder while the pages are being written. */
  developmentServer?: string | null;
  /** Laid over the headers of every page. */
  headers?: Readonly<Record<string, string>>;
  argv?: readonly string[];
  env?: NodeJS.ProcessEnv;
  /** Windows that nobody sees, for checks on a computer without a screen. */
  headless?: boolean;
  /** Lets a test controller in. Never set in a packaged build. */
  testing?: boolean;
}

export function createDesktop(
  options: DesktopOptions,
): Pick<Desktop, 'application' | 'windows' | 'channels' | 'schemes'> {
  const { env = process.env, headless = false, developmentServer = null } = options;
  const guard = createRequestGuard();
  const channels = createChannels();
  const bridge = createBridgeServer({ channels, guard });
  const schemes = createSchemes({ origin: PAGES_ORIGIN });
  let server: PageServer | null = null;
  let browser: StartedBrowser | null = null;

  const windows = createWindows({ bridge, headless, addressOf, onAllClosed: () => application.lastWindowClosed() });
  const application = createApplication({
    version: options.version,
    packaged: options.packaged,
    developmentLaunch: options.developmentLaunch ?? !options.packaged,
    resourcesPath: options.resourcesPath,
    argv: options.argv ?? process.argv,
    windows: windows.all,
    registerProtocol: async () => false,
    start,
    stop,
  });

  function addressOf(path: string, query: Record<string, string> = {}, origin = PAGES_ORIGIN): string {
    const asked = new URL(path, `${origin}/`);
    const isDevelopment = developmentServer !== null && asked.origin === new URL(developmentServer).origin;
    // Its pages keep the program's own address, and with it the bridge.
    const address = isDevelopment ? new URL(asked.pathname + asked.search, origin) : asked;
    for (const [name, value] of Object.entries(query)) address.searchParams.set(name, value);
    return address.href;
  }

  async function start(userDataFolder: string) {
    server = await startPageServer({
      pagesFolder: options.pagesFolder,
      developmentServer,
      guard,
      headers: options.headers ?? {},
      answerOther: schemes.answer,
      bridge: { connect: bridge.connect, answerBlockingCall: bridge.answerBlockingCall },
    });
    browser = await startBrowser({
      userDataFolder,
      env,
      headless,
      pagesPort: server.port,
      language: application.locale,
      debuggingPort: options.testing === true && !options.packaged,
      firstWindow: headless ? null : FIRST_WINDOW,
      cookie: guard.cookie,
    });
    await windows.connect(browser);
  }

  async function stop() {
    await browser?.close();
    server?.close();
  }

  return { application, windows, channels, schemes };
}
