import { randomUUID } from 'node:crypto';
import type { AppWindow, Dialogs } from '../../../desktop/contract.ts';
import { IPC_CHANNELS } from '../../../shared/constants/ipcChannels.ts';
import { messageOf } from '../../../shared/errors/codedError.ts';
import { type AppChannels, sendEvent } from '../../bridge/channels.ts';
import { logWindowWarning } from './logWindowWarning.ts';

export const VR_AUTOSAVE_FLUSH_CLOSE_TIMEOUT_MS = 12_000;

const FLUSH_FAILED = 'vr_autosave_flush_failed';

const SAVE_UNCONFIRMED_BOX = {
  type: 'warning',
  title: 'VR 저장 확인',
  message: '저장 완료를 아직 확인하지 못했습니다.',
  detail: '작업 창을 유지합니다. 저장 상태를 확인한 뒤 다시 닫아주세요.',
  buttons: ['확인'],
  defaultId: 0,
  cancelId: 0,
} as const;

export type FlushResult = { success: true } | { success: false; error: string };

export interface VrAutosaveCloseGuard {
  /**
   * Returns false if edits could not be saved. The user has already been informed, and the main window must stay open
   * too.
   */
  allowsMainWindowToClose(): Promise<boolean>;
}

/** Keeps the VR builder window open until its page has saved all edits. */
export function installVrAutosaveCloseGuard(
  window: AppWindow,
  registry: AppChannels,
  dialogs: Dialogs,
): VrAutosaveCloseGuard {
  let isLoaded = false;
  let hasCrashed = false;
  let isHanging = false;
  let saving: Promise<boolean> | null = null;
  // A crashed page can't answer. Its window must close anyway. Otherwise the builder couldn't be opened again.
  window.page.on('gone', () => {
    hasCrashed = true;
    if (saving) window.destroy();
  });
  window.page.on('did-finish-load', () => {
    isLoaded = true;
    hasCrashed = false;
    isHanging = false;
  });
  window.on('unresponsive', () => {
    isHanging = true;
  });
  window.on('responsive', () => {
    isHanging = false;
  });
  window.on('close', (request) => {
    if (hasCrashed) return;
    request.prevent();
    if (!saving) void saveOrWarn().then((isSaved) => isSaved && window.destroy());
  });

  function saveOrWarn(input: { mayHang?: boolean } = {}): Promise<boolean> {
    saving ??= flushThenWarn(input).finally(() => {
      saving = null;
    });
    return saving;
  }

  async function flushThenWarn({ mayHang = false }: { mayHang?: boolean }): Promise<boolean> {
    const flushed = await requestVrAutosaveFlushBeforeClose(window, registry);
    if (flushed.success || window.destroyed || (mayHang && isHanging)) return true;
    try {
      window.focus();
      await dialogs.message({ window, ...SAVE_UNCONFIRMED_BOX, buttons: [...SAVE_UNCONFIRMED_BOX.buttons] });
    } catch (error) {
      logWindowWarning('VR autosave notice failed:', error);
    }
    return false;
  }

  return {
    async allowsMainWindowToClose() {
      if (!isLoaded || hasCrashed || window.destroyed) return true;
      // A page that hangs will never save, and would prevent the program from quitting.
      return saveOrWarn({ mayHang: true });
    },
  };
}

export function requestVrAutosaveFlushBeforeClose(window: AppWindow, registry: AppChannels): Promise<FlushResult> {
  if (window.destroyed || window.page.destroyed) {
    return Promise.resolve({ success: false, error: 'vr_autosave_window_unavailable' });
  }
  return new Promise((resolve) => {
    const requestId = randomUUID();
    const settle = (result: FlushResult): void => {
      clearTimeout(timer);
      stopListening();
      resolve(result);
    };
    const timer = setTimeout(
      () => settle({ success: false, error: 'vr_autosave_flush_timeout' }),
      VR_AUTOSAVE_FLUSH_CLOSE_TIMEOUT_MS,
    );
    const stopListening = registry.on(IPC_CHANNELS.VR_BUILDER.FLUSH_AUTOSAVE_RESPONSE, (answer, event) => {
      if (event.sender !== window.page || answer?.requestId !== requestId) return;
      settle(answer.success === true ? { success: true } : { success: false, error: answer.error || FLUSH_FAILED });
    });
    try {
      sendEvent(window.page, IPC_CHANNELS.VR_BUILDER.FLUSH_AUTOSAVE_REQUEST, { requestId, reason: 'before-quit' });
    } catch (error) {
      settle({ success: false, error: messageOf(error) || FLUSH_FAILED });
    }
  });
}
