import { i18n } from '../../locales/index.ts';
import { addToast } from '../../ui/index.ts';
import type { CopyTarget } from './itemCopies.ts';

/** Offers to open the copy. Otherwise, users would go on editing the original, for example the estimate of another client. */
export function notifyCopied(target: CopyTarget, openCopy: () => void): void {
  addToast({
    type: 'success',
    message: i18n.t('pages:copy.done', { name: target.name }),
    actions: [{ label: i18n.t('common:boardList.open'), onClick: openCopy }],
  });
}
