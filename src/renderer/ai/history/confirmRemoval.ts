import { i18n } from '../../locales/index.ts';
import { confirm } from '../../ui/index.ts';

/** Call it before deleting results from the history: they can't be restored, and each one was paid for. */
export async function confirmRemoval(count: number): Promise<boolean> {
  await i18n.loadNamespaces('history');
  return confirm({
    title: i18n.t('history:removeTitle', { count }),
    message: i18n.t('history:removeMessage'),
    confirmLabel: i18n.t('history:removeConfirm'),
    danger: true,
  });
}
