/** The progress of the account in the help guide. It is stored on the server, so that it applies to all computers. */
import { createStore } from 'zustand/vanilla';
import { createDebouncedRun } from '../../../shared/async/debouncedRun.ts';
import { createRetries } from '../../../shared/async/retries.ts';
import { messageOf } from '../../../shared/errors/codedError.ts';
import { type InvokeMain, invokeMain } from '../../bridge/index.ts';
import { type HelpGuideState, normalizeHelpGuideState } from './helpRules.ts';

const SAVE_TIMES = { delayMs: 1_000, maxWaitMs: 5_000 };
const RETRY_DELAYS_MS = [10_000, 60_000];
const FRESH: HelpGuideState = { on: true, seen: {}, startStep: 0, updatedAt: 0 };

interface HelpGuideProgress {
  /** Null until the progress is loaded, so that no tip is shown twice. */
  state: HelpGuideState | null;
  /** The step whose previous step was already repeated and confirmed, so that it is not repeated again. */
  leadsOnTo: number | null;
}

export type HelpGuideController = ReturnType<typeof createHelpGuide>;

export function createHelpGuide(userId: string, { invoke = invokeMain }: { invoke?: InvokeMain } = {}) {
  const store = createStore<HelpGuideProgress>(() => ({ state: null, leadsOnTo: null }));
  const saving = createDebouncedRun(() => void save(), SAVE_TIMES);

  const retries = createRetries(() => void save(), RETRY_DELAYS_MS);

  async function save(): Promise<void> {
    retries.cancel();
    const answer = await invoke('help-guide:save', { userId, helpGuide: store.getState().state }).catch(
      (error: unknown) => ({ success: false as const, error: messageOf(error) }),
    );
    if (answer.success) return retries.forget();
    console.warn('[help-guide] progress was not saved:', answer.error);
    // Without a retry, tips that were disabled offline would return at the next start.
    retries.later();
  }

  function change(next: Partial<HelpGuideState>): void {
    const { state } = store.getState();
    if (!state) return;
    store.setState({ state: { ...state, ...next, updatedAt: Date.now() } });
    saving.schedule();
  }

  return {
    store,
    async load(): Promise<void> {
      const answer = await invoke('help-guide:get', { userId }).catch(() => null);
      if (answer?.success) store.setState({ state: normalizeHelpGuideState(answer.helpGuide) ?? FRESH });
    },
    setOn: (on: boolean) => change({ on }),
    restart: () => change({ ...FRESH }),
    finishStep(index: number): void {
      const next = index + 1;
      if (next === store.getState().state?.startStep) store.setState({ leadsOnTo: next });
      else change({ startStep: next });
    },
    markSeen(tipId: string): void {
      const seen = store.getState().state?.seen ?? {};
      change({ seen: { ...seen, [tipId]: new Date().toISOString() } });
    },
  };
}
