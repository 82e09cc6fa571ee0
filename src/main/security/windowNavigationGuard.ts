/**
 * Keeps windows on the program's own pages and opens external links in the system's browser. Pages have access to the
 * main process, so a window must never load a foreign address.
 */
import type { Page, Prevent, Shell, Windows } from '../../desktop/contract.ts';
import { messageOf } from '../../shared/errors/codedError.ts';

export const EXTERNAL_OPEN_SCHEMES = Object.freeze(['http:', 'https:', 'mailto:']);

/** The host also serves files and custom schemes below this path. Documents there are not pages of the program. */
const HOST_PATHS = '/_';

export interface NavigationGuardOptions {
  /** The origin of the program's pages. It is the same in every run. */
  pagesOrigin: string;
  /** The address of the development server, if it serves the pages instead of the build. */
  developmentServer?: string | null;
  openExternal?: ((address: string) => Promise<void>) | null;
  onExternalOpenError?: (error: unknown) => void;
}

export interface NavigationGuard {
  attach(page: Page): void;
  /** Returns whether the address is one of the program's own pages. The bridge uses this check, too. */
  isAppOwnUrl(address: string): boolean;
  /** Never allows the new window. Returns the address to open in the system's browser, if there is one. */
  resolveWindowOpenAction(address: string): { action: 'deny'; externalUrl: string | null };
}

/** Installs the guard on every window that is created from now on. */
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

/** Pages that have a stricter navigation guard of their own. */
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

  /** Returns null for addresses that the host serves to the pages, because no other program can open them. */
  function externalUrlFor(address: string): string | null {
    const parsed = URL.parse(address);
    const outside = parsed && EXTERNAL_OPEN_SCHEMES.includes(parsed.protocol) && parsed.origin !== pagesOrigin;
    return outside ? parsed.href : null;
  }

  /** Opens the address after the current event, so that an error can't reach the page. */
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
    // Redirects are blocked but not opened in the browser: a server chose them, not the user.
    page.on('will-redirect', stopsForeign);
  }

  return Object.freeze({ attach, isAppOwnUrl, resolveWindowOpenAction });
}
