/**
 * Reports to the main process that the first screen is rendered, so that it shows the window. The main process compares
 * the report with the current sign-in state. If it refuses, the page reads the session again and repeats the report.
 */
import { pause } from '../../../shared/async/pause.ts';
import type { StartupReadiness } from '../../../shared/channels/app.ts';
import { hasDesktopBridge, type InvokeMain, invokeMain } from '../../bridge/index.ts';

const RETRY_DELAYS_MS = [100, 300, 1_000, 3_000, 5_000];

export function createStartupReport({
  invoke = invokeMain,
  refreshSession,
  wait = pause,
}: {
  invoke?: InvokeMain;
  refreshSession: () => Promise<void>;
  wait?: (ms: number) => Promise<void>;
}) {
  let revealed = false;
  /** The latest state of the screen. Retries of an older one stop. */
  let newest: StartupReadiness | null = null;

  /** Returns true once the main process has accepted a report. */
  async function report(shown: StartupReadiness): Promise<boolean> {
    newest = shown;
    for (const delay of [0, ...RETRY_DELAYS_MS]) {
      if (delay > 0) await wait(delay);
      if (revealed || newest !== shown) return revealed;
      const refusal = await send(shown);
      if (refusal === null) return true;
      if (refusal === 'startup_ui_ready_auth_rejected') await refreshSession();
    }
    return revealed;
  }

  async function send(shown: StartupReadiness): Promise<string | null> {
    try {
      const navigation = await invoke('app:get-startup-navigation');
      if (!navigation.ok) return navigation.error;
      const { navigationGeneration } = navigation;
      const answer = await invoke('app:renderer-ui-ready', { ...shown, navigationGeneration });
      if (!answer.ok) return answer.error;
      revealed = true;
      return null;
    } catch (error) {
      console.warn('[startup] readiness report failed:', error);
      return 'startup_ui_ready_unanswered';
    }
  }

  return { report };
}

export type StartupMark =
  | 'screenFirstRender'
  | 'homeListReady'
  | 'boardRestored'
  | 'boardAppLoadStart'
  | 'boardAppLoaded'
  | 'boardAppFirstRender'
  | 'boardBodyReadStart'
  | 'boardBodyReadEnd'
  | 'homeOwnedSynced';

const marked = new Set<StartupMark>();

/** Adds a step of the startup to the timing log. Each step is recorded once. */
export function markStartup(name: StartupMark): void {
  if (marked.has(name) || !hasDesktopBridge()) return;
  marked.add(name);
  invokeMain('app:startup-mark', { name }).catch(() => {
    // The log is only for diagnosis, so a missing entry does no harm.
  });
}
