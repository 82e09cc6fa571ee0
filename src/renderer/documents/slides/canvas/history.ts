/** The undo history of one page. Steps share the JSON of objects that have not changed, to save memory. */

export interface PageState {
  /** The JSON of the stored objects, from bottom to top. */
  objects: readonly string[];
  /** The JSON of everything else that can be undone. */
  page: string;
}

const MAX_STEPS = 100;
const MERGE_MS = 1_000;

export type History = ReturnType<typeof createHistory>;

export function createHistory(start: PageState) {
  let steps: PageState[] = [start];
  let position = 0;
  let last = { key: '', time: 0 };

  const current = (): PageState => steps[position] ?? start;

  return {
    current,
    isCurrent: (state: PageState) => isSameState(state, current()),
    canUndo: () => position > 0,
    canRedo: () => position < steps.length - 1,
    /**
     * Replaces the JSON of objects that are now stored differently. This adds no undo step, because the user has not
     * changed them.
     */
    rewrite(texts: ReadonlyMap<string, string>): void {
      steps = steps.map(({ objects, page }) => ({ objects: objects.map((json) => texts.get(json) ?? json), page }));
    },
    /**
     * Returns false if nothing has changed. Changes with the same key that quickly follow each other become one step.
     * Otherwise, dragging a slider would push all earlier steps out of the history.
     */
    record({ objects, page }: PageState, key = ''): boolean {
      const before = current();
      const known = new Map(before.objects.map((json) => [json, json]));
      const next = { objects: objects.map((json) => known.get(json) ?? json), page };
      if (isSameState(next, before)) return false;
      const time = Date.now();
      const isMerged = key !== '' && key === last.key && time - last.time < MERGE_MS;
      last = { key, time };
      steps = [...steps.slice(0, isMerged ? position : position + 1), next].slice(-MAX_STEPS);
      position = steps.length - 1;
      return true;
    },
    undo(): PageState | null {
      if (position === 0) return null;
      last.key = '';
      position -= 1;
      return current();
    },
    redo(): PageState | null {
      if (position >= steps.length - 1) return null;
      last.key = '';
      position += 1;
      return current();
    },
  };
}

function isSameState(first: PageState, second: PageState): boolean {
  return (
    first.page === second.page &&
    first.objects.length === second.objects.length &&
    first.objects.every((json, index) => json === second.objects[index])
  );
}
