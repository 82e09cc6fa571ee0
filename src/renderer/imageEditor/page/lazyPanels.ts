/** Parts of the editor that are not needed for its first picture. */
import { lazy } from 'react';

const loadAiPanel = () => import('../ai/panel/AiPanel.tsx');
const loadSourcePicker = () => import('../../ai/kit/source/SourcePicker.tsx');
const loadResults = () => import('../ai/placeResult.ts');

export const AiPanel = lazy(async () => ({ default: (await loadAiPanel()).AiPanel }));
export const SourcePicker = lazy(async () => ({ default: (await loadSourcePicker()).SourcePicker }));

const DELAY_MS = 3_000;
const IDLE_DEADLINE_MS = 2_000;

/** Loads them one after another while nothing else happens, so that they open at once. Returns the function that stops it. */
export function loadEditorModulesInBackground(): () => void {
  const waiting: (() => Promise<unknown>)[] = [loadAiPanel, loadSourcePicker, loadResults];
  let idle = 0;
  let isStopped = false;
  const next = () => {
    const load = waiting.shift();
    if (!load || isStopped) return;
    idle = requestIdleCallback(
      // It is loaded again when somebody needs it.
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
