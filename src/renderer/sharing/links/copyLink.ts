import { i18n } from '../../locales/index.ts';
import { addToast } from '../../ui/index.ts';

/** `copied` is the message that is shown after copying. */
export async function copyLink(link: string, copied: string): Promise<void> {
  const isCopied = await navigator.clipboard.writeText(link).then(
    () => true,
    () => false,
  );
  addToast(
    isCopied
      ? { type: 'success', message: copied, replaceKey: 'share-link' }
      : { type: 'error', message: i18n.t('share:link.copyFailed'), replaceKey: 'share-link' },
  );
}
