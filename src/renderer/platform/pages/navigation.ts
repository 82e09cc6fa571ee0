/** Which page the main window shows. It is stored in the URL hash, so that it survives a reload. */
import { useSyncExternalStore } from 'react';
import { onAccountCleanup } from '../session/accountCleanup.ts';
import type { PageRoute } from './pageRegistry.ts';

export interface Place {
  route: string;
  params: Readonly<Record<string, string>>;
}

const HOME: PageRoute = 'home';

/** The next account may not have access to the page of the previous one. */
onAccountCleanup(() => location.replace(pageLink(HOME)));

/** Returns the address of a page, for `href`. */
export function pageLink(route: PageRoute, params: Record<string, string> = {}): string {
  const query = new URLSearchParams(params).toString();
  return `#/${route}${query && `?${query}`}`;
}

export function openPage(route: PageRoute, params?: Record<string, string>): void {
  location.hash = pageLink(route, params);
}

/** The user needs this time to notice the new page and read why the old one has disappeared. */
const NOTICE_MS = 3_000;

/**
 * For changes that the user has not asked for, for example because somebody else deleted the open project. Keys are then
 * ignored until the user pauses or clicks. They are meant for the previous page, and would press buttons of the new one.
 */
export function openPageAutomatically(route: PageRoute, params?: Record<string, string>): void {
  const ending = new AbortController();
  const settings = { capture: true, signal: ending.signal };
  const end = () => ending.abort();
  let timer = setTimeout(end, NOTICE_MS);
  addEventListener('pointerdown', end, settings);
  addEventListener(
    'keydown',
    (event) => {
      clearTimeout(timer);
      timer = setTimeout(end, NOTICE_MS);
      event.preventDefault();
      event.stopImmediatePropagation();
      // An input method writes into a focused text field even if the key is ignored.
      if (document.activeElement instanceof HTMLElement) document.activeElement.blur();
    },
    settings,
  );
  openPage(route, params);
}

/**
 * For pages that have to be created first. Call it before the request, and the returned function after it: it opens the
 * page only if the user has not gone to another one in the meantime.
 */
export function openPageFromHere(): typeof openPage {
  const { hash } = location;
  // Many people type the title at once. On a focused "New page" button, the first space would create another page.
  if (document.activeElement instanceof HTMLButtonElement) document.activeElement.blur();
  return (route, params) => {
    if (location.hash === hash) openPage(route, params);
  };
}

let latestOpening = 0;

/**
 * For pages of existing items that have to be prepared first, such as the settings of a result. The returned function
 * returns false if the user has gone to another page in the meantime, or has chosen another item.
 */
export function beginOpening(): () => boolean {
  const { hash } = location;
  latestOpening += 1;
  const own = latestOpening;
  return () => own === latestOpening && location.hash === hash;
}

export function placeOf(hash: string): Place {
  const [route = '', query = ''] = hash.replace(/^#\/?/, '').split('?');
  return { route: route || HOME, params: Object.fromEntries(new URLSearchParams(query)) };
}

/** Returns true if the window shows a single document. It has no other pages to go back to. */
export function isDocumentWindow(): boolean {
  return /^(?:page|slide)-document$/.test(new URLSearchParams(location.search).get('mode') ?? '');
}

export function usePlace(): Place {
  const hash = useSyncExternalStore(subscribe, () => location.hash);
  return placeOf(hash);
}

function subscribe(changed: () => void): () => void {
  addEventListener('hashchange', changed);
  return () => removeEventListener('hashchange', changed);
}
