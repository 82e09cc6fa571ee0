/** The user's own presets. They are stored on this computer, separately for each account. */
import { useStore } from 'zustand';
import { createStore } from 'zustand/vanilla';
import { finiteNumberOf, listOf, recordOf, textOf } from '../../../shared/records/looseValues.ts';
import { currentExpectedUserId } from '../../bridge/index.ts';
import { recall, remember } from '../../bridge/remembered.ts';
import { addCustomRetouchPreset, type CustomPreset, type NewPreset, type PresetCollection } from './presets.ts';
import { readRetouchSettings } from './settings.ts';

/**
 * Built anew on each call, so that it follows the account that is current at that moment.
 */
const keyOf = () => `tarvexbrd-retouch-presets:${currentExpectedUserId()}`;

/**
 * The last state written and the key it was written under. Setting it makes the components that
 * use it render again.
 */
const collection = createStore<{ key: string; state: PresetCollection }>(() => ({
  key: '',
  state: { items: [], autoSort: true },
}));

/**
 * The copy in memory counts only if it belongs to the current account. Otherwise, the presets are
 * read from storage.
 */
export function useCustomPresets(): PresetCollection {
  const { key, state } = useStore(collection);
  return key === keyOf() ? state : readStored();
}

function store(state: PresetCollection): void {
  remember(keyOf(), state);
  collection.setState({ key: keyOf(), state });
}

/** Returns null if the maximum number of presets is reached. */
export function saveCustomPreset(preset: NewPreset): CustomPreset | null {
  const added = addCustomRetouchPreset(readStored(), preset);
  store(added.state);
  return added.preset;
}

/**
 * Like the other changes, this starts from the stored list and not from the copy in memory, which
 * may belong to another account.
 */
export function removeCustomPreset(id: string): void {
  const { items, ...state } = readStored();
  store({ ...state, items: items.filter((item) => item.id !== id) });
}

/** Undoes `removeCustomPreset`. */
export function restoreCustomPreset(preset: CustomPreset, index: number): void {
  const { items, ...state } = readStored();
  // `index` is the position before the removal. If the list has become shorter than that, the
  // preset goes to the end.
  store({ ...state, items: items.toSpliced(index, 0, preset) });
}

export function countCustomPresetUse(id: string): void {
  const { items, autoSort } = readStored();
  const counted = items.map((item) => (item.id === id ? { ...item, uses: item.uses + 1 } : item));
  store({ autoSort, items: autoSort ? sorted(counted) : counted });
}

/**
 * Turning sorting off keeps the current order, because the order before sorting is not stored.
 */
export function setPresetAutoSort(autoSort: boolean): void {
  const { items } = readStored();
  store({ autoSort, items: autoSort ? sorted(items) : items });
}

/**
 * The sort is stable, so equal counts keep their order: with 3 and 2 uses, the second preset moves
 * ahead at 4, not at 3.
 */
function sorted(items: readonly CustomPreset[]): CustomPreset[] {
  return items.toSorted((a, b) => b.uses - a.uses);
}

function readStored(): PresetCollection {
  const stored = recordOf(recall(keyOf()));
  const items = listOf(stored.items).flatMap((each): CustomPreset[] => {
    const { id, name, settings, uses, createdAt } = recordOf(each);
    // An entry without a usable id or name is dropped, while unusable numbers become 0.
    if (!textOf(id) || !textOf(name)) return [];
    return [
      {
        id: textOf(id),
        kind: 'custom',
        name: textOf(name),
        settings: readRetouchSettings(recordOf(settings)),
        uses: finiteNumberOf(uses) ?? 0,
        createdAt: finiteNumberOf(createdAt) ?? 0,
      },
    ];
  });
  // Sorting is on unless `false` was stored.
  return { items, autoSort: stored.autoSort !== false };
}
