import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import { invokeMain } from '../../bridge/index.ts';
import { useLoaded } from '../../platform/useLoaded.ts';
import { addToast, Button } from '../../ui/index.ts';
import { useAppUpdateState } from '../frame/useAppUpdateState.ts';
import { SettingsRow } from './SettingsRow.tsx';

/** Shows the version. Users who have closed the update notice can install the update here. */
export function VersionRow() {
  const { t } = useTranslation(['account', 'common']);
  const [loaded] = useLoaded(async () => (await invokeMain('app:get-version')).version);
  const { updateState, restart } = useAppUpdateState();
  const [isRestarting, setRestarting] = useState(false);
  const { status = 'idle', version = null } = updateState ?? {};

  const restartNow = async () => {
    setRestarting(true);
    const answer = await restart();
    setRestarting(false);
    if (answer.ok || answer.reason === 'canceled') return;
    const text = answer.reason === 'busy' ? 'common:update.busy' : 'common:update.unavailable';
    addToast({ message: t(text), replaceKey: 'version-restart' });
  };

  if (loaded.status !== 'ready') return null;
  return (
    <SettingsRow
      label={t('version.label')}
      {...(status !== 'idle' && { hint: t(`version.${status}`, { version }) })}
      action={
        status === 'ready' && (
          <Button busy={isRestarting || updateState?.restarting === true} onClick={() => void restartNow()}>
            {t('common:update.restart')}
          </Button>
        )
      }
    >
      {loaded.value}
    </SettingsRow>
  );
}
