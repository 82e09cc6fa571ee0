import { codedError } from '../../../../shared/errors/codedError.ts';
import type { PresetDetail, PresetFeature, PresetGroup } from '../../../../shared/presets/presetCatalog.ts';
import { hasDesktopBridge, invokeMain } from '../../../bridge/index.ts';
import { useLoaded } from '../../../platform/useLoaded.ts';
import type { SavedStyle } from '../../tools/savedStyle.ts';

const loads = new Map<PresetFeature, Promise<readonly PresetGroup[]>>();

/** The groups are loaded once and shared by all pages of the window. After a failure, the next call tries again. */
export function loadPresetGroups(feature: PresetFeature): Promise<readonly PresetGroup[]> {
  const known = loads.get(feature) ?? readGroups(feature);
  loads.set(feature, known);
  known.catch(() => loads.delete(feature));
  return known;
}

async function readGroups(feature: PresetFeature): Promise<readonly PresetGroup[]> {
  if (!hasDesktopBridge()) throw codedError('ipc_unavailable');
  const answer = await invokeMain('preset-library:list-for-page', feature);
  if (!answer.success) throw codedError(answer.error || 'preset_library_load_failed');
  // Categories without presets are removed.
  const groups = answer.groups.filter(({ presets }) => presets.length > 0);
  if (groups.length === 0) throw codedError('preset_library_empty');
  return groups;
}

export function usePresetGroups(feature: PresetFeature) {
  return useLoaded(() => loadPresetGroups(feature));
}

/** Reads the whole preset, because lists don't contain the prompt. */
export async function readPreset(id: string): Promise<PresetDetail> {
  const answer = await invokeMain('preset-library:detail', id);
  if (!answer.success) throw codedError(answer.code ?? answer.error);
  return answer.preset;
}

/** Adds the prompt to a style that was selected from a list. */
export async function completeStyle(style: SavedStyle): Promise<SavedStyle> {
  return style.promptText ? style : { ...style, promptText: (await readPreset(style.id)).promptText };
}
