import { i18n } from '../../locales/index.ts';
import { addToast } from '../../ui/index.ts';

/** Word and Hangul copy their images as addresses of local files, which pasted content must not read. */
export async function showMissingImages(replaceKey?: string): Promise<void> {
  await i18n.loadNamespaces('canvas');
  addToast({ type: 'warning', message: i18n.t('canvas:notices.imagesNotPasted'), ...(replaceKey && { replaceKey }) });
}
