/*
 * Drives the navigation guard through a fake window. `openWindow` installs the guard, keeps the
 * listeners and the open handler it attaches, and returns functions that play a navigation, a
 * redirect or a new window. These go through `outcome`, which reports whether the guard prevented
 * the event and which addresses it passed to the system's browser.
 */
import { expect, it, vi } from 'vitest';
import type { AppWindow, Page } from '../../desktop/contract.ts';
import { installWindowNavigationGuard, markSelfManagedNavigation } from './windowNavigationGuard.ts';

type Listener = (request: { url: string; prevent(): void }) => void;

function openWindow(developmentServer: string | null = null) {
  const listeners = new Map<string, Listener>();
  let openHandler: (url: string) => void = () => {};
  const page = {
    on: (event: string, listener: Listener) => listeners.set(event, listener),
    setWindowOpenHandler(handler: (url: string) => void) {
      openHandler = handler;
    },
  } as unknown as Page;
  const openExternal = vi.fn(async () => {});
  // Announces the window as soon as the guard subscribes, so the guard is attached before the
  // installation returns.
  const windows = { on: (_event: string, created: (window: AppWindow) => void) => created({ page } as AppWindow) };
  installWindowNavigationGuard({
    windows: windows as never,
    shell: { openExternal },
    developmentServer,
    pagesOrigin: 'http://app.localhost',
  });

  async function outcome(act: (prevent: () => void) => void) {
    // Lets a test play several events in one window without counting earlier ones.
    openExternal.mockClear();
    const prevent = vi.fn();
    act(prevent);
    // The guard calls `openExternal` in a promise callback, after the event. Without this wait,
    // `opened` would still be empty.
    await Promise.resolve();
    return { stopped: prevent.mock.calls.length > 0, opened: openExternal.mock.calls.flat() };
  }
  return {
    page,
    navigate: (url: string) => outcome((prevent) => listeners.get('will-navigate')?.({ url, prevent })),
    redirect: (url: string) => outcome((prevent) => listeners.get('will-redirect')?.({ url, prevent })),
    // A new window has no event to prevent, so `stopped` is false here whatever the guard decides.
    open: (url: string) => outcome(() => openHandler(url)),
  };
}

// Files below `/_` are blocked but not opened, because they share the origin of the pages. A
// longer host name or another scheme makes a different origin, which counts as external. Port 5173
// is external too, as no development server is set.
it.each([
  ['http://app.localhost/index.html?mode=library', false, []],
  ['http://app.localhost/_files/abc/page.html', true, []],
  ['http://app.localhost.example.com/', true, ['http://app.localhost.example.com/']],
  ['https://app.localhost/', true, ['https://app.localhost/']],
  ['https://example.com/a', true, ['https://example.com/a']],
  ['mailto:a@example.com', true, ['mailto:a@example.com']],
  ['http://localhost:5173/', true, ['http://localhost:5173/']],
  ['file:///etc/passwd', true, []],
  ['data:text/html,x', true, []],
  ['javascript:alert(1)', true, []],
  ['nonsense', true, []],
])('navigating to %s is prevented: %s; opened in the browser: %j', async (url, stopped, opened) => {
  expect(await openWindow().navigate(url)).toEqual({ stopped, opened });
});

it('allows the development server in development only', async () => {
  const { navigate } = openWindow('http://localhost:5173');
  expect(await navigate('http://127.0.0.1:5173/index.html')).toEqual({ stopped: false, opened: [] });
  expect((await navigate('http://127.0.0.1:5174/')).stopped).toBe(true);
});

it('blocks redirects and opens external links from new windows in the browser', async () => {
  const { redirect, open } = openWindow();
  expect(await redirect('https://example.com/')).toEqual({ stopped: true, opened: [] });
  expect((await open('https://example.com/')).opened).toEqual(['https://example.com/']);
  expect((await open('tarvexbrd://x')).opened).toEqual([]);
});

it('ignores pages that manage their own navigation', async () => {
  const { page, navigate } = openWindow();
  // Marking works after the guard was attached, because the guard looks the page up at each event.
  markSelfManagedNavigation(page);
  expect(await navigate('https://close-prompt.invalid/wait')).toEqual({ stopped: false, opened: [] });
});
