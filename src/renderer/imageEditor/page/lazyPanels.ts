/** Parts of the editor that are not needed for the first paint. */
import { lazy } from 'react';

const loadAiPanel = () => import('../ai/panel/AiPanel.tsx');
const loadSourcePicker = () => import('../../ai/kit/source/SourcePicker.tsx');
const loadResults = () => import('../ai/placeResult.ts');

export const AiPanel = lazy(async () => ({ default: (await loadAiPanel()).AiPanel }));
export const SourcePicker = lazy(async () => ({ default: (await loadSourcePicker()).SourcePicker }));

const DELAY_MS = 3_000;
const IDLE_DEADLINE_MS = 2_000;

/**
 * Preloads these parts while the window is idle, so that they open without a delay. Returns the function that stops it.
 */
export function loadEditorModulesInBackground(): () => void {
  const waiting: (() => Promise<unknown>)[] = [loadAiPanel, loadSourcePicker, loadResults];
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
