import { i18n } from '../../locales/index.ts';
import { confirm } from '../../ui/index.ts';

/** Asks before changes are deleted that exist only on this computer. */
export const confirmDiscard = (): Promise<boolean> =>
  confirm({
    title: i18n.t('common:boardList.lostEdits.discardQuestion'),
    message: i18n.t('common:boardList.lostEdits.discardDetail'),
    confirmLabel: i18n.t('common:boardList.lostEdits.discard'),
    danger: true,
  });
