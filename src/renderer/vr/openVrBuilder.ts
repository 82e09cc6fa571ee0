import { messageOf } from '../../shared/errors/codedError.ts';
import { invokeMain } from '../bridge/index.ts';
import { i18n } from '../locales/index.ts';
import { addToast } from '../ui/index.ts';
import { requestTeam } from './requestedTeam.ts';

/**
 * Opens the window of the builder, or brings it to the front. It then lists the tours of the given team, or with
 * `OWN_TOURS` those of the user. Without either, an open window stays as it is.
 */
export async function openVrBuilder(organizationId?: string | null): Promise<void> {
  if (organizationId) requestTeam(organizationId);
  const error = await invokeMain('vr-builder:open-window').then(
    (answer) => (answer.ok ? null : answer.error),
    messageOf,
  );
  if (error === null) return;
  console.warn('[vr] the builder could not be opened:', error);
  await i18n.loadNamespaces('vrBuilder');
  addToast({ type: 'error', message: i18n.t('vrBuilder:openFailed') });
}
