/**
 * Saves the picture with which the video page was opened in the history state of the window, so that it survives a
 * reload.
 */
import { isRecord, type LooseRecord, recordOf, textOf } from '../../../shared/records/looseValues.ts';

const KEY = 'videoDirector';

export function queueVideoDirectorAsset(source: { assetId?: string | null } | null): { assetId: string } | null {
  const assetId = textOf(source?.assetId);
  if (!assetId) return null;
  replaceState({ ...recordOf(history.state), [KEY]: { assetId } });
  return { assetId };
}

/** Older history states contain the id in other fields. */
export function readQueuedVideoDirectorAsset(): { assetId: string } | null {
  const state = recordOf(history.state);
  const places = [recordOf(state[KEY]), state, recordOf(state.usr), recordOf(state.state)];
  const assetId = places.map((place) => textOf(place.assetId)).find(Boolean);
  return assetId ? { assetId } : null;
}

export function clearQueuedVideoDirectorAsset(): void {
  const { [KEY]: _, ...state } = withoutAsset(recordOf(history.state));
  const inner = ['usr', 'state'].flatMap((name) => {
    const value = state[name];
    return isRecord(value) ? [[name, withoutAsset(value)]] : [];
  });
  replaceState({ ...state, ...Object.fromEntries(inner) });
}

function withoutAsset({ assetId: _, ...state }: LooseRecord): LooseRecord {
  return state;
}

function replaceState(state: LooseRecord): void {
  try {
    history.replaceState(state, '');
  } catch (error) {
    // No error is shown, because this is only needed after a reload.
    console.warn('[video] the picture of the page is not kept:', error);
  }
}
