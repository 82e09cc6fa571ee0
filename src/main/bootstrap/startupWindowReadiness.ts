/** Shows the hidden main window once its page reports the right first screen, or once the page has failed. */
import type { AppWindow, ChannelEvent, Dialogs } from '../../desktop/contract.ts';
import type { StartupReadiness, UiReadyAnswer, UiReadyReport } from '../../shared/channels/app.ts';
import { IPC_CHANNELS } from '../../shared/constants/ipcChannels.ts';
import type { AppChannels } from '../bridge/channels.ts';

export const STARTUP_UI_READY_TIMEOUT_MS = 15_000;
/**
 * Typed as unknown so that a reported value of any type can be looked up without a cast.
 */
const READY_UI_STATES: readonly unknown[] = ['login', 'authenticated'];
const { GET_STARTUP_NAVIGATION, RENDERER_UI_READY, STARTUP_MARK } = IPC_CHANNELS.APP;

interface TimingLog {
  mark(name: string): unknown;
  markFromRenderer(name: string): boolean;
  setUiState(state: string): unknown;
  scheduleFlush(): unknown;
}

export interface ReadinessParts {
  channels: AppChannels;
  mainWindow: AppWindow;
  closeSplashWindow: () => void;
  dialogs: Pick<Dialogs, 'message'>;
  /**
   * Null means that the state is unknown, and then every report is refused.
   */
  captureExpectedAuthState: () => StartupReadiness | null;
  timingLog?: TimingLog;
  /**
   * Also receives names that the timing log does not record.
   */
  onRendererMark?: (name: string) => unknown;
  timeoutMs?: number;
}

/**
 * Call install first and beginNavigation for each load of the page. The page then asks for the
 * generation and sends it back in its report. A matching report, a failed load or the deadline
 * reveals the window, whichever comes first.
 */
export function createStartupWindowReadiness(parts: ReadinessParts) {
  const { channels, mainWindow, timingLog, timeoutMs = STARTUP_UI_READY_TIMEOUT_MS } = parts;
  let installed = false;
  // Zero means that no navigation has begun, and the page is then told that none is available.
  let generation = 0;
  let revealed = false;
  let deadline: NodeJS.Timeout | undefined;

  // Runs once per navigation. The flag is set before the other steps, so a nested call does
  // nothing. The splash is closed even if the main window is already destroyed.
  function reveal(): void {
    if (revealed) return;
    revealed = true;
    clearTimeout(deadline);
    parts.closeSplashWindow();
    if (mainWindow.destroyed) return;
    mainWindow.show();
    mainWindow.focus();
    mainWindow.page.focus();
  }

  // The window is revealed before the dialog opens, because the dialog belongs to it. Nobody waits
  // for the dialog, and its failure is only logged.
  function showAnyway(code: string): void {
    console.error('[startup] renderer UI readiness failed:', code);
    timingLog?.mark('uiReadyFailed');
    reveal();
    parts.dialogs
      .message({
        window: mainWindow,
        type: 'error',
        title: 'Tarvexbrd startup warning',
        message: 'The app window opened, but startup readiness could not be confirmed.',
        detail: `Diagnostic code: ${code}`,
        buttons: ['OK'],
        defaultId: 0,
      })
      .catch((error) => {
        console.error('[startup] readiness diagnostic dialog failed:', error?.code ?? 'startup_ui_ready_dialog_failed');
      });
  }

  // Accepts only the top frame of the main window's page. An embedded frame has a parent, and a
  // frame that no longer exists is null; both are refused.
  function isTrusted({ sender, senderFrame }: ChannelEvent): boolean {
    return !mainWindow.destroyed && sender === mainWindow.page && senderFrame !== null && senderFrame.parent === null;
  }

  // The sender is checked before the content. A late report from an earlier load fails on the
  // generation: after a second beginNavigation the number is 2, so a report with 1 is refused. The
  // check for an already revealed window comes last, so a wrong report gets its error even then.
  function judgeReport(report: UiReadyReport | null, event: ChannelEvent): UiReadyAnswer {
    if (!isTrusted(event)) return refused('startup_ui_ready_sender_rejected');
    if (report?.navigationGeneration !== generation) return refused('startup_ui_ready_generation_rejected');
    if (!READY_UI_STATES.includes(report.uiState)) return refused('startup_ui_ready_state_rejected');
    if (!matchesAuthState(report)) return refused('startup_ui_ready_auth_rejected');
    if (revealed) return { ok: true, revealed: false, reason: 'already_revealed' };
    reveal();
    timingLog?.setUiState(String(report.uiState));
    timingLog?.mark('uiReady');
    return { ok: true, revealed: true };
  }

  // Reads the expected state anew for each report, so a sign-in or sign-out since the load began
  // is noticed. A missing, empty or null account id all mean no account.
  function matchesAuthState(report: UiReadyReport): boolean {
    const expected = captureQuietly(parts.captureExpectedAuthState);
    return (
      expected !== null &&
      report.uiState === expected.uiState &&
      report.sessionIncarnation === expected.sessionIncarnation &&
      (report.accountUserId || null) === (expected.accountUserId || null)
    );
  }

  function takeMark(mark: { name: string } | null, event: ChannelEvent) {
    if (!isTrusted(event) || typeof mark?.name !== 'string') return { ok: false };
    try {
      parts.onRendererMark?.(mark.name);
    } catch {
      // Ignore errors in the listener, so that the step is still recorded.
    }
    // Answers false without a timing log, and also when the log did not record the name.
    return { ok: timingLog?.markFromRenderer(mark.name) ?? false };
  }

  function dispose(): boolean {
    // Comes before the installed check, because beginNavigation can start the deadline without
    // install.
    clearTimeout(deadline);
    if (!installed) return false;
    installed = false;
    for (const channel of [GET_STARTUP_NAVIGATION, RENDERER_UI_READY, STARTUP_MARK]) channels.removeHandler(channel);
    return true;
  }

  return {
    install(): boolean {
      if (installed) return false;
      installed = true;
      channels.handle(GET_STARTUP_NAVIGATION, (_, event) => {
        if (!isTrusted(event)) return refused('startup_ui_ready_sender_rejected');
        return generation === 0
          ? refused('startup_ui_ready_navigation_unavailable')
          : { ok: true, navigationGeneration: generation };
      });
      channels.handle(RENDERER_UI_READY, judgeReport);
      channels.handle(STARTUP_MARK, takeMark);
      // Only a failed first load of the page itself can leave the window without a first screen.
      mainWindow.page.on('did-fail-load', ({ code, mainFrame }) => {
        // Once the window is revealed, a failed load is ignored until the next beginNavigation.
        if (mainFrame && !revealed) showAnyway(`startup_renderer_load_failed_${code}`);
      });
      // Removes the handlers and stops the deadline, which would otherwise report a timeout for a
      // closed window.
      mainWindow.once('closed', dispose);
      return true;
    },

    // Starts a new round: earlier reports become invalid, the window may be revealed again, and
    // the deadline starts from zero.
    beginNavigation(): number {
      generation += 1;
      revealed = false;
      timingLog?.mark('windowLoadStart');
      timingLog?.scheduleFlush();
      clearTimeout(deadline);
      deadline = setTimeout(() => showAnyway('startup_renderer_ui_ready_timeout'), timeoutMs);
      return generation;
    },

    dispose,
  };
}

/**
 * The type parameter keeps the exact code in the return type, where a plain string would lose it.
 */
function refused<Code extends string>(error: Code) {
  return { ok: false as const, error };
}

function captureQuietly(capture: () => StartupReadiness | null): StartupReadiness | null {
  try {
    return capture();
  } catch {
    // The sign-in state is unknown, so no report can match it.
    return null;
  }
}
