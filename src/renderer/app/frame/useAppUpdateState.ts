import { useEffect, useState } from 'react';
import type { UpdateRestartResult, UpdateState } from '../../../shared/channels/app.ts';
import { hasDesktopBridge, invokeMain, onMainEvent } from '../../bridge/index.ts';

export type RestartAnswer = UpdateRestartResult | { ok: false; reason: 'error' };

/** What the updater does; null until it has said so. */
export function useAppUpdateState(): { updateState: UpdateState | null; restart: () => Promise<RestartAnswer> } {
  const [updateState, setUpdateState] = useState<UpdateState | null>(null);
  useEffect(() => {
    if (!hasDesktopBridge()) return;
    let isShown = true;
    const show = (state: UpdateState) => isShown && setUpdateState(state);
    invokeMain('app:update-state-get').then(show, () => {
      // Only an installed program updates itself.
    });
    const release = onMainEvent('app:update-state-changed', (_event, state) => show(state));
    return () => {
      isShown = false;
      release();
    };
  }, []);
  return { updateState, restart: restartForUpdate };
}

async function restartForUpdate(): Promise<RestartAnswer> {
  if (!hasDesktopBridge()) return { ok: false, reason: 'unavailable' };
  return invokeMain('app:update-restart').catch(() => ({ ok: false, reason: 'error' }));
}
