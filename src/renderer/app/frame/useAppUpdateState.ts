import { useEffect, useState } from 'react';
import type { UpdateRestartResult, UpdateState } from '../../../shared/channels/app.ts';
import { hasDesktopBridge, invokeMain, onMainEvent } from '../../bridge/index.ts';
import { i18n } from '../../locales/index.ts';
import { confirm } from '../../ui/index.ts';

export type RestartAnswer = UpdateRestartResult | { ok: false; reason: 'error' | 'canceled' };

/** Returns the state of the updater, which is null until it is loaded. */
export function useAppUpdateState(): { updateState: UpdateState | null; restart: () => Promise<RestartAnswer> } {
  const [updateState, setUpdateState] = useState<UpdateState | null>(null);
  useEffect(() => {
    if (!hasDesktopBridge()) return;
    let isShown = true;
    const show = (state: UpdateState) => isShown && setUpdateState(state);
    invokeMain('app:update-state-get').then(show, () => {
      // The request fails if the program is not installed, because only installed programs update themselves.
    });
    const release = onMainEvent('app:update-state-changed', (_event, state) => show(state));
    return () => {
      isShown = false;
      release();
    };
  }, []);
  return { updateState, restart: restartForUpdate };
}

/**
 * Restarts the app to install the update. If the user is offline, this asks for confirmation first: after the restart, only
 * the sign-in screen appears until the connection is back.
 */
export async function restartForUpdate(): Promise<RestartAnswer> {
  if (!hasDesktopBridge()) return { ok: false, reason: 'unavailable' };
  const isAgreed =
    navigator.onLine ||
    (await confirm({
      title: i18n.t('common:update.offline'),
      message: i18n.t('common:update.offlineDetail'),
      confirmLabel: i18n.t('common:update.restart'),
    }));
  if (!isAgreed) return { ok: false, reason: 'canceled' };
  return invokeMain('app:update-restart').catch(() => ({ ok: false, reason: 'error' }));
}
