/** How far the account has come with the help guide. The server keeps it, so that no other computer begins anew. */
import { createStore } from 'zustand/vanilla';
import { createDebouncedRun } from '../../../shared/async/debouncedRun.ts';
import { createRetries } from '../../../shared/async/retries.ts';
import { messageOf } from '../../../shared/errors/codedError.ts';
import { type InvokeMain, invokeMain } from '../../bridge/index.ts';
import { type HelpGuideState, normalizeHelpGuideState } from './helpRules.ts';

const SAVE_TIMES = { delayMs: 1_000, longestMs: 5_000 };
const RETRY_DELAYS_MS = [10_000, 60_000];
const FRESH: HelpGuideState = { on: true, seen: {}, startStep: 0, updatedAt: 0 };

interface HelpGuideProgress {
  /** Null until the progress is known: nobody is shown a tip twice because an answer is slow. */
  state: HelpGuideState | null;
  /** The step whose way there was shown a second time and understood; it is not shown a third time. */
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
    // Otherwise tips that were switched off without a network would be back at the next start.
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
