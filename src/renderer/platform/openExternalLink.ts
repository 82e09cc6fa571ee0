import { invokeMain } from '../bridge/index.ts';
import { i18n } from '../locales/index.ts';
import { addToast } from '../ui/index.ts';

/** Opens a link in the system's browser or mail program. Shows an error if that fails, for example because it was typed wrongly. */
export async function openExternalLink(url: string): Promise<void> {
  const answer = await invokeMain('link:open-external', { url }).catch(() => null);
  if (!answer?.ok) addToast({ type: 'error', message: i18n.t('common:linkNotOpened'), replaceKey: 'external-link' });
}
