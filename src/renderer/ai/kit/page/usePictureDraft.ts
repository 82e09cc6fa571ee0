/**
 * Persists what the user marks on a picture, such as a selection, so that it survives a restart. A reopened result shows
 * its own marks instead. The user's own ones stay in memory, and return when the user undoes the reopening.
 */
import { useEffect } from 'react';
import { messageOf } from '../../../../shared/errors/codedError.ts';
import { textOf } from '../../../locales/index.ts';
import type { Drafts } from '../../../platform/drafts/drafts.ts';
import { useDebouncedSave } from '../../../platform/drafts/useDebouncedSave.ts';
import { addToast } from '../../../ui/index.ts';

export interface PictureDraft<Marks> {
  drafts: Drafts;
  /** Identifies the picture. Empty while there is none. */
  key: string;
  /** See `ToolSession`. */
  version: string | undefined;
  marks: Marks;
  isEmpty: boolean;
  /** The marks in memory, by `marksId`. */
  store: { has: (id: string) => boolean; add: (id: string, marks: Marks) => void };
  read: (saved: unknown) => Promise<Marks>;
  write: (marks: Marks) => Promise<unknown>;
  /** Reads the marks of the reopened result. */
  readResult: () => Promise<Marks>;
}

export function marksId(key: string, version: string | undefined): string {
  return version ? `${key} ${version}` : key;
}

const SAVE_DELAY_MS = 1000;
/** Results whose marks are already in memory or in the draft. The user may have changed them since. */
const openedResults = new Set<string>();
/** The marks that were loaded. A draft that was not read yet must not be removed. */
const loaded = new Set<string>();

/** The id of the marks that each draft contains, by picture. Marks that a reopened result has replaced are not in it. */
const savedIds = new Map<string, string>();

/** The marks on the screen. If they were removed from memory, the page would delete their draft, too. */
const shownIds = new Set<string>();

/** Removes the marks of the oldest pictures from memory, but only those that can be read again. */
export function removeOldest(marks: Map<string, unknown>, most: number): void {
  const saved = new Set(savedIds.values());
  for (const id of [...marks.keys()].slice(0, -1)) {
    if (marks.size <= most) return;
    if (saved.has(id) && !shownIds.has(id)) marks.delete(id);
  }
}

/** Returns a function that removes the draft of this picture. */
export function usePictureDraft<Marks>(options: PictureDraft<Marks>): () => void {
  const { drafts, key, version, marks, isEmpty, store, read, write, readResult } = options;
  const id = marksId(key, version);
  const scheduleSave = useDebouncedSave(key, SAVE_DELAY_MS);

  // biome-ignore lint/correctness/useExhaustiveDependencies: must only run when another picture or result is opened
  useEffect(() => {
    if (!key) return;
    shownIds.add(id);
    const loadDraft = async (into: string) => {
      if (store.has(into)) return;
      loaded.delete(into);
      const saved = await drafts.of(key).read();
      const marks = saved ? await read(saved) : null;
      // The user may have started to draw in the meantime.
      if (!marks || store.has(into)) return;
      savedIds.set(key, into);
      store.add(into, marks);
    };
    const load = async () => {
      // After a failure, the user may have drawn a selection instead.
      const isChanged = store.has(id) || savedIds.get(key) === id;
      if (version && !openedResults.has(version) && !isChanged) {
        openedResults.add(version);
        // The marks of the result will replace the draft.
        await loadDraft(key);
        try {
          store.add(id, await readResult());
        } catch (error) {
          // They are read again when the user returns to the result.
          openedResults.delete(version);
          addToast({ type: 'error', message: textOf('aiTools:result.settingsNotLoaded') });
          throw error;
        }
      } else await loadDraft(id);
      loaded.add(id);
    };
    load().catch((error) => console.warn('[ai] the last selections could not be read:', messageOf(error)));
    return () => void shownIds.delete(id);
  }, [id]);

  // biome-ignore lint/correctness/useExhaustiveDependencies: the other options only change together with these
  useEffect(() => {
    if (!key) return;
    const draft = drafts.of(key);
    scheduleSave(async () => {
      if (!isEmpty) await draft.write(await write(marks));
      else if (loaded.has(id)) await draft.remove();
      else return;
      savedIds.set(key, id);
    });
  }, [id, marks, isEmpty, scheduleSave]);

  // Replaces a save that is still waiting, which would write the draft again.
  return () => scheduleSave(() => drafts.of(key).remove());
}
