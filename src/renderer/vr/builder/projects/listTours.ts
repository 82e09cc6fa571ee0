import { invokeMain } from '../../../bridge/index.ts';
import { i18n } from '../../../locales/index.ts';
import { addToast } from '../../../ui/index.ts';

/** Loads the tours of the user or of a team. Also tells the user which ones were deleted elsewhere and kept here. */
export async function listTours(organizationId?: string) {
  const answer = await invokeMain('vr-builder:list-projects', { organizationId });
  const names = answer.success ? answer.deletedElsewhere.join(', ') : '';
  if (names) {
    addToast({
      type: 'warning',
      duration: 0,
      title: i18n.t('vrBuilder:list.deletedElsewhere', { names }),
      message: i18n.t('vrBuilder:list.deletedElsewhereDetail'),
    });
  }
  return answer;
}
