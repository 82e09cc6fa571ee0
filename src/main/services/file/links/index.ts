/** The channels for links on boards: their cards, and opening the page. */
import type { Desktop } from '../../../../desktop/contract.ts';
import { IPC_CHANNELS } from '../../../../shared/constants/ipcChannels.ts';
import type { AppChannels } from '../../../bridge/channels.ts';
import { EXTERNAL_OPEN_SCHEMES } from '../../../security/windowNavigationGuard.ts';

/**
 * A failed fetch or a failed open becomes an answer with ok set to false and an error code, so the
 * caller must check ok and can't rely on a rejection.
 */
export function registerLinkPreviewHandlers(channels: AppChannels, { shell }: Pick<Desktop, 'shell'>): void {
  const { FETCH_PREVIEW, OPEN_EXTERNAL } = IPC_CHANNELS.LINK;

  channels.handle(FETCH_PREVIEW, async (link) => {
    const { fetchLinkPreview, publicLinkError } = await import('./linkPreview.ts');
    try {
      // The await must stay inside the try block. Without it, a rejection would pass the catch and
      // reach the channel.
      return { ok: true, preview: await fetchLinkPreview(link) };
    } catch (error) {
      return { ok: false, error: publicLinkError(error) };
    }
  });

  channels.handle(OPEN_EXTERNAL, async (link) => {
    const address = URL.parse(link?.url ?? '');
    // The protocol of a parsed URL is in lower case and ends with a colon, so the schemes must be
    // listed in that form, such as "https:".
    if (!address || !EXTERNAL_OPEN_SCHEMES.includes(address.protocol)) return { ok: false, error: 'invalid_link_url' };
    try {
      await shell.openExternal(address.href);
      return { ok: true };
    } catch {
      return { ok: false, error: 'link_open_failed' };
    }
  });
}
