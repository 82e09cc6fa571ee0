/**
 * Keeps every page on the program's own pages and hands outside links to the system. Pages hold the bridge to the main
 * process, so none may be carried off to a foreign address.
 */
import type { Page, Prevent, Shell, Windows } from '../../desktop/contract.ts';
import { messageOf } from '../../shared/errors/codedError.ts';

export const EXTERNAL_OPEN_SCHEMES = Object.freeze(['http:', 'https:', 'mailto:']);

/** Below the pages' own address the host also serves files and custom schemes; a document among them is no page. */
const HOST_PATHS = '/_';

export interface NavigationGuardOptions {
  /** Origin of the program's pages, the same in every run. */
  pagesOrigin: string;
  /** Stands in for the built pages while they are being written. */
  developmentServer?: string | null;
  openExternal?: ((address: string) => Promise<void>) | null;
  onExternalOpenError?: (error: unknown) => void;
}

export interface NavigationGuard {
  attach(page: Page): void;
  /** Whether an address is one of the program's own pages; the bridge asks, too. */
  isAppOwnUrl(address: string): boolean;
  /** Every new window is refused; an outside address goes to the system instead. */
  resolveWindowOpenAction(address: string): { action: 'deny'; externalUrl: string | null };
}

/** Guards every window that is created from now on. */
export function installWindowNavigationGuard({
  windows,
  shell,
  ...options
}: {
  windows: Pick<Windows, 'on'>;
  shell: Pick<Shell, 'openExternal'>;
} & Omit<NavigationGuardOptions, 'openExternal'>): NavigationGuard {
  const guard = createWindowNavigationGuard({
    ...options,
    openExternal: (address) => shell.openExternal(address),
  });
  windows.on('created', (window) => guard.attach(window.page));
  return guard;
}

/** Pages with a narrower guard of their own. */
const selfManaged = new WeakSet<Page>();

export function markSelfManagedNavigation(page: Page): Page {
  selfManaged.add(page);
  return page;
}

export function createWindowNavigationGuard({
  pagesOrigin,
  developmentServer = null,
  openExternal = null,
  onExternalOpenError = (error) => console.warn('[nav-guard] external open failed:', messageOf(error)),
}: NavigationGuardOptions): NavigationGuard {
  const { port } = URL.parse(developmentServer ?? '') ?? { port: '' };
  const developmentOrigins = port ? ['localhost', '127.0.0.1'].map((host) => `http://${host}:${port}`) : [];

  function isAppOwnUrl(address: string): boolean {
    const { origin, pathname } = URL.parse(address) ?? { origin: '', pathname: '' };
    return developmentOrigins.includes(origin) || (origin === pagesOrigin && !pathname.startsWith(HOST_PATHS));
  }

  /** What the host serves to the pages is of no use outside. */
  function externalUrlFor(address: string): string | null {
    const parsed = URL.parse(address);
    const outside = parsed && EXTERNAL_OPEN_SCHEMES.includes(parsed.protocol) && parsed.origin !== pagesOrigin;
    return outside ? parsed.href : null;
  }

  /** After the current event, so that a failure never reaches the page. */
  function handToSystem(address: string | null): void {
    if (!address || !openExternal) return;
    Promise.resolve()
      .then(() => openExternal(address))
      .catch(onExternalOpenError);
  }

  function resolveWindowOpenAction(address: string) {
    return { action: 'deny' as const, externalUrl: externalUrlFor(address) };
  }

  function attach(page: Page): void {
    const stopsForeign = ({ url, prevent }: Prevent & { url: string }): boolean => {
      if (selfManaged.has(page) || isAppOwnUrl(url)) return false;
      prevent();
      return true;
    };
    page.setWindowOpenHandler((url) => {
      if (!selfManaged.has(page)) handToSystem(resolveWindowOpenAction(url).externalUrl);
    });
    page.on('will-navigate', (request) => {
      if (stopsForeign(request)) handToSystem(externalUrlFor(request.url));
    });
    // What a server answers is no link that a person chose.
    page.on('will-redirect', stopsForeign);
  }

  return Object.freeze({ attach, isAppOwnUrl, resolveWindowOpenAction });
}
