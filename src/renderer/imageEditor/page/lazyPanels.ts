/** Parts of the editor that are not needed for the first paint. */
import { loadOnDemand } from '../../platform/pages/loadOnDemand.tsx';

const loadResults = () => import('../ai/placeResult.ts');

export const AiPanel = loadOnDemand(async () => ({ default: (await import('../ai/panel/AiPanel.tsx')).AiPanel }));
export const SourcePicker = loadOnDemand(async () => ({
  default: (await import('../../ai/kit/source/SourcePicker.tsx')).SourcePicker,
}));

const DELAY_MS = 3_000;
const IDLE_DEADLINE_MS = 2_000;

/**
 * Preloads these parts while the window is idle, so that they open without a delay. Returns the function that stops it.
 */
export function loadEditorModulesInBackground(): () => void {
  const waiting: (() => Promise<unknown>)[] = [AiPanel.preload, SourcePicker.preload, loadResults];
  let idle = 0;
  let isStopped = false;
  const next = () => {
    const load = waiting.shift();
    if (!load || isStopped) return;
    idle = requestIdleCallback(
      // Errors are ignored, because the part is loaded again when the user opens it.
      () =>
        void load()
          .catch(() => {})
          .then(next),
      { timeout: IDLE_DEADLINE_MS },
    );
  };
  const delay = setTimeout(next, DELAY_MS);
  return () => {
    isStopped = true;
    clearTimeout(delay);
    cancelIdleCallback(idle);
  };
}
