/** Which page the main window shows. The address keeps it, so that a reloaded window comes back to the same place. */
import { useSyncExternalStore } from 'react';
import { onAccountCleanup } from '../session/accountCleanup.ts';
import type { PageRoute } from './pageRegistry.ts';

export interface Place {
  route: string;
  params: Readonly<Record<string, string>>;
}

const HOME: PageRoute = 'home';

/** The next account has nothing where the last one was. */
onAccountCleanup(() => location.replace(pageLink(HOME)));

/** The link to a page, for `href` as well as for `openPage`. */
export function pageLink(route: PageRoute, params: Record<string, string> = {}): string {
  const query = new URLSearchParams(params).toString();
  return `#/${route}${query && `?${query}`}`;
}

export function openPage(route: PageRoute, params?: Record<string, string>): void {
  location.hash = pageLink(route, params);
}

/** For a page that has to be made first: it opens only for somebody who is still where the waiting began. */
export function openPageFromHere(): typeof openPage {
  const { hash } = location;
  // Many people type the title at once. On a focused "New page" button, the first space would create another page.
  if (document.activeElement instanceof HTMLButtonElement) document.activeElement.blur();
  return (route, params) => {
    if (location.hash === hash) openPage(route, params);
  };
}

export function placeOf(hash: string): Place {
  const [route = '', query = ''] = hash.replace(/^#\/?/, '').split('?');
  return { route: route || HOME, params: Object.fromEntries(new URLSearchParams(query)) };
}

/** A window of its own for one document has no other pages to go back to. */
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
