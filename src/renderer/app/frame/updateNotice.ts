/**
 * Shows a notice when an update is downloaded, with a button to restart. Otherwise, the next start installs it.
 */
import { useEffect } from 'react';
import type { UpdateState } from '../../../shared/channels/app.ts';
import { hasDesktopBridge, invokeMain, onMainEvent } from '../../bridge/index.ts';
import { i18n } from '../../locales/index.ts';
import { addToast, dismissToast, type Toast } from '../../ui/index.ts';
import { type RestartAnswer, restartForUpdate } from './useAppUpdateState.ts';

const KEY = 'desktop-update';

export function createUpdateNotice({
  add = addToast,
  dismiss = dismissToast,
  restart = restartForUpdate,
}: {
  add?: (toast: Toast) => unknown;
  dismiss?: (key: string) => void;
  restart?: () => Promise<RestartAnswer>;
} = {}) {
  /** The update that was shown last. A closed notice returns only for a new version or on request. */
  let told: string | null = null;

  async function restartNow(): Promise<void> {
    const answer = await restart();
    if (answer.ok || answer.reason === 'not_ready' || answer.reason === 'canceled') return;
    const text = answer.reason === 'busy' ? 'common:update.busy' : 'common:update.unavailable';
    add({ type: 'info', message: i18n.t(text), replaceKey: KEY });
  }

  return {
    show({ status, version, restarting, reminder }: UpdateState): void {
      if (status !== 'ready' || restarting) {
        dismiss(KEY);
        told = null;
        return;
      }
      const news = `${version}/${reminder}`;
      if (news === told) return;
      told = news;
      add({
        title: i18n.t('common:update.ready', { version }),
        message: i18n.t('common:update.readyDetail'),
        duration: 0,
        replaceKey: KEY,
        actions: [{ label: i18n.t('common:update.restart'), onClick: () => void restartNow() }],
      });
    },
    dispose: () => dismiss(KEY),
  };
}

export function useDesktopUpdateNotice(): void {
  useEffect(() => {
    if (!hasDesktopBridge()) return;
    const notice = createUpdateNotice();
    invokeMain('app:update-state-get').then(notice.show, () => {
      // The request fails if the program is not installed, because only installed programs update themselves.
    });
    const release = onMainEvent('app:update-state-changed', (_event, state) => notice.show(state));
    return () => {
      notice.dispose();
      release();
    };
  }, []);
}
