import { randomUUID } from 'node:crypto';
import type { Application, AppWindow, Dialogs, MessageBox } from '../../../desktop/contract.ts';
import type { VrUnfinishedWork } from '../../../shared/channels/vrBuilder.ts';
import type { SaveOutcome } from '../../../shared/channels/window.ts';
import { IPC_CHANNELS } from '../../../shared/constants/ipcChannels.ts';
import { messageOf } from '../../../shared/errors/codedError.ts';
import { type AppChannels, sendEvent } from '../../bridge/channels.ts';
import { mainTexts } from '../../locales/index.ts';
import { logWindowWarning } from './logWindowWarning.ts';

export const VR_AUTOSAVE_FLUSH_CLOSE_TIMEOUT_MS = 12_000;

/** How often the page is asked whether its unfinished work is done, while the user is being asked about it. */
const WORK_CHECK_MS = 1_000;

const FLUSH_FAILED = 'vr_autosave_flush_failed';

export type FlushResult = { success: true; unfinished: VrUnfinishedWork } | { success: false; error: string };

const NO_WORK: VrUnfinishedWork = { files: 0, isExporting: false, isPublishing: false };

export interface VrAutosaveCloseGuard {
  /** Unless the answer is `saved`, the main window must stay open too. The user has already been informed. */
  saveForMainWindow(): Promise<SaveOutcome>;
}

/**
 * Keeps the VR builder window open until its page has saved all edits, and asks the user before unfinished work is
 * canceled.
 */
export function installVrAutosaveCloseGuard(
  window: AppWindow,
  registry: AppChannels,
  { dialogs, application }: { dialogs: Pick<Dialogs, 'message'>; application: Pick<Application, 'locale'> },
): VrAutosaveCloseGuard {
  // The user can change the language while the window is open.
  const texts = () => mainTexts(application.locale).vrBuilder;
  let isLoaded = false;
  let hasCrashed = false;
  let isHanging = false;
  let saving: Promise<SaveOutcome> | null = null;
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
    if (!saving) void saveOrWarn().then((outcome) => outcome === 'saved' && window.destroy());
  });

  function saveOrWarn(input: { forMainWindow?: boolean } = {}): Promise<SaveOutcome> {
    saving ??= flushThenWarn(input).finally(() => {
      saving = null;
    });
    return saving;
  }

  async function flushThenWarn({ forMainWindow = false }: { forMainWindow?: boolean }): Promise<SaveOutcome> {
    let flushed = await requestVrAutosaveFlushBeforeClose(window, registry);
    const work = namesOf(flushed, forMainWindow);
    if (work.length > 0) {
      if (!(await mayCancel(work, forMainWindow))) return 'canceled';
      // Files that were added while the question was open have to be saved as well.
      flushed = await requestVrAutosaveFlushBeforeClose(window, registry);
    }
    if (flushed.success || window.destroyed || (forMainWindow && isHanging)) return 'saved';
    await show({ type: 'warning', ...texts().unsaved });
    return 'unsaved';
  }

  /** The question closes by itself when the work is done, because closing the window then cancels nothing. */
  async function mayCancel(work: string[], forMainWindow: boolean): Promise<boolean> {
    const done = new AbortController();
    const timer = setInterval(async () => {
      const flushed = await requestVrAutosaveFlushBeforeClose(window, registry);
      if (flushed.success && namesOf(flushed, forMainWindow).length === 0) done.abort();
    }, WORK_CHECK_MS);
    const { signal } = done;
    const pressed = await show({ type: 'question', message: work.join('\n'), ...texts().unfinished, signal });
    clearInterval(timer);
    return pressed === 1 || signal.aborted;
  }

  /** A publication continues without this window, but ends when the user quits or signs out. */
  function namesOf(flushed: FlushResult, forMainWindow: boolean): string[] {
    if (!flushed.success) return [];
    const { files, isExporting, isPublishing } = flushed.unfinished;
    return [
      ...(files > 0 ? [texts().files(files)] : []),
      ...(isExporting ? [texts().exporting] : []),
      ...(isPublishing && forMainWindow ? [texts().publishing] : []),
    ];
  }

  /** Returns null if the dialog can't be shown. */
  async function show(box: Pick<MessageBox, 'type' | 'title' | 'message' | 'detail' | 'buttons' | 'signal'>) {
    try {
      window.focus();
      return await dialogs.message({ window, ...box, defaultId: 0, cancelId: 0 });
    } catch (error) {
      logWindowWarning('VR autosave notice failed:', error);
      return null;
    }
  }

  return {
    async saveForMainWindow() {
      if (!isLoaded || hasCrashed || window.destroyed) return 'saved';
      // A page that hangs will never save, and would prevent the program from quitting.
      return saveOrWarn({ forMainWindow: true });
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
      const { success, error = FLUSH_FAILED, unfinished = NO_WORK } = answer;
      settle(success === true ? { success, unfinished } : { success: false, error });
    });
    try {
      sendEvent(window.page, IPC_CHANNELS.VR_BUILDER.FLUSH_AUTOSAVE_REQUEST, { requestId, reason: 'before-quit' });
    } catch (error) {
      settle({ success: false, error: messageOf(error) || FLUSH_FAILED });
    }
  });
}
