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

type Change = (state: HelpGuideState) => Partial<HelpGuideState>;

const withChange = (state: HelpGuideState, change: Change): HelpGuideState => {
  return { ...state, ...change(state), updatedAt: Date.now() };
};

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
  let unsaved: readonly Change[] = [];

  async function save(): Promise<void> {
    retries.cancel();
    const sent = unsaved;
    try {
      // Another computer may have disabled the tips since this one has loaded the progress.
      const stored = await invoke('help-guide:get', { userId });
      if (!stored.success) throw new Error(stored.error);
      const state = unsaved.reduce(withChange, normalizeHelpGuideState(stored.helpGuide) ?? FRESH);
      store.setState({ state });
      const answer = await invoke('help-guide:save', { userId, helpGuide: state });
      if (!answer.success) throw new Error(answer.error);
      unsaved = unsaved.filter((change) => !sent.includes(change));
      retries.forget();
    } catch (error) {
      console.warn('[help-guide] progress was not saved:', messageOf(error));
      // Without a retry, tips that were disabled offline would return at the next start.
      retries.later();
    }
  }

  function change(next: Change): void {
    const { state } = store.getState();
    if (!state) return;
    unsaved = [...unsaved, next];
    store.setState({ state: withChange(state, next) });
    saving.schedule();
  }

  return {
    store,
    async load(): Promise<void> {
      const answer = await invoke('help-guide:get', { userId }).catch(() => null);
      if (answer?.success) store.setState({ state: normalizeHelpGuideState(answer.helpGuide) ?? FRESH });
    },
    setOn: (on: boolean) => change(() => ({ on })),
    restart: () => change(() => FRESH),
    finishStep(index: number): void {
      const next = index + 1;
      if (next === store.getState().state?.startStep) store.setState({ leadsOnTo: next });
      else change(() => ({ startStep: next }));
    },
    markSeen(tipId: string): void {
      const seenAt = new Date().toISOString();
      change(({ seen }) => ({ seen: { ...seen, [tipId]: seenAt } }));
    },
  };
}
