import { hasDesktopBridge, invokeMain } from '../bridge/index.ts';
import { i18n } from '../locales/index.ts';
import { addToast } from '../ui/index.ts';

/** Opens a link in the system's browser or mail program. Shows an error if that fails, for example because it was typed wrongly. */
export async function openExternalLink(url: string): Promise<void> {
  // The URL may come from another user, so only web pages may be opened.
  if (!hasDesktopBridge() && /^https?:$/.test(URL.parse(url)?.protocol ?? '')) {
    window.open(url, '_blank', 'noopener,noreferrer');
    return;
  }
  const answer = await invokeMain('link:open-external', { url }).catch(() => null);
  if (!answer?.ok) addToast({ type: 'error', message: i18n.t('common:linkNotOpened'), replaceKey: 'external-link' });
}

/** Opens the links that pages, tours and texts contain. The window would open them, too, but without showing errors. */
export function openClickedExternalLinks(): void {
  document.addEventListener('click', (event) => {
    const link = event.target instanceof Element ? event.target.closest('a[target="_blank"]') : null;
    if (!link || event.defaultPrevented) return;
    event.preventDefault();
    void openExternalLink(link.getAttribute('href') ?? '');
  });
}
