/** Parts of the editor that are not needed for the first paint. */
import { loadOnDemand } from '../../platform/pages/loadOnDemand.tsx';
import { loadWhileIdle } from '../../platform/pages/loadWhileIdle.ts';

const loadResults = () => import('../ai/placeResult.ts');

export const AiPanel = loadOnDemand(async () => ({ default: (await import('../ai/panel/AiPanel.tsx')).AiPanel }));
export const SourcePicker = loadOnDemand(async () => ({
  default: (await import('../../ai/kit/source/SourcePicker.tsx')).SourcePicker,
}));

/** Returns the function that stops it. */
export const loadEditorModulesInBackground = () => loadWhileIdle([AiPanel.preload, SourcePicker.preload, loadResults]);
