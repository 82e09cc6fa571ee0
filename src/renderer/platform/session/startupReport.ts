/**
 * Tells the main process that the first screen is up, so that it shows the window. Each report is judged by the
 * sign-in state of that moment; a refused one is sent again once the page has read the session anew.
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
  /** A newer screen state takes the place of a report that is still being repeated. */
  let newest: StartupReadiness | null = null;

  /** True once the main process has taken a report. */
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

/** Notes a step of the start for the timing log. Only the first time counts. */
export function markStartup(name: StartupMark): void {
  if (marked.has(name) || !hasDesktopBridge()) return;
  marked.add(name);
  invokeMain('app:startup-mark', { name }).catch(() => {
    // The log is an aid; a lost mark changes nothing.
  });
}
