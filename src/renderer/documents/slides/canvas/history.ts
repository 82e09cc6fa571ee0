/** The undo history of one page. Steps share the JSON of objects that have not changed, to save memory. */

export interface PageState {
  /** The JSON of the stored objects, from bottom to top. */
  objects: readonly string[];
  /** The JSON of everything else that can be undone. */
  page: string;
}

interface Step extends PageState {
  /** The time of the change. */
  at: number;
}

const MAX_STEPS = 100;
const MERGE_MS = 1_000;

export type History = ReturnType<typeof createHistory>;

export function createHistory(start: PageState) {
  let steps: Step[] = [{ ...start, at: 0 }];
  let position = 0;
  let last = { key: '', time: 0 };
  /** The time of the last undo or redo. */
  let movedAt = 0;

  const current = (): PageState => steps[position] ?? start;

  return {
    /** Returns the same object again after later steps were undone. */
    current,
    isCurrent: (state: PageState) => isSameState(state, current()),
    canUndo: () => position > 0,
    canRedo: () => position < steps.length - 1,
    /**
     * Replaces the JSON of objects that are now stored differently. This adds no undo step, because the user has not
     * changed them.
     */
    rewrite(texts: ReadonlyMap<string, string>): void {
      for (const step of steps) step.objects = step.objects.map((json) => texts.get(json) ?? json);
    },
    /**
     * Call it after the objects of the page were created again, because their JSON may have more fields now. Another user
     * may have changed the background meanwhile, and undo must not restore the earlier one.
     */
    replaceCurrent({ objects, page }: PageState): void {
      const before = { ...current() };
      this.rewrite(new Map(before.objects.map((json, index) => [json, objects[index] ?? json])));
      for (const step of steps) if (step.page === before.page) step.page = page;
    },
    /**
     * Returns false if nothing has changed. Changes with the same key that follow each other within `mergeMs` become one
     * step. Otherwise, dragging a slider would push all earlier steps out of the history.
     */
    record({ objects, page }: PageState, key = '', mergeMs = MERGE_MS): boolean {
      const before = current();
      const known = new Map(before.objects.map((json) => [json, json]));
      const next = { objects: objects.map((json) => known.get(json) ?? json), page };
      if (isSameState(next, before)) return false;
      const time = Date.now();
      const isMerged = key !== '' && key === last.key && time - last.time < mergeMs;
      last = { key, time };
      steps = [...steps.slice(0, isMerged ? position : position + 1), { ...next, at: time }].slice(-MAX_STEPS);
      position = steps.length - 1;
      return true;
    },
    /**
     * Adds objects that were loading while the user went on editing. Their step is placed below the edits since `startedAt`.
     * Otherwise, undo would remove them instead of the last edit. `changed` contains the new JSON of other objects that had
     * to change with them, such as the legend. `changePage` changes the JSON of the page, for example its scale. It must keep
     * the rest, which can differ between the steps. If this is the latest step, changes with the same `key` join it, as after
     * `record`.
     */
    insert(
      added: readonly string[],
      startedAt: number,
      changed: ReadonlyMap<string, string>,
      { changePage = (page: string) => page, key = '' } = {},
    ): void {
      const withAdded = (objects: readonly string[]) => [...objects.map((json) => changed.get(json) ?? json), ...added];
      // As after any other change, earlier undone steps can't be redone. Otherwise, a paste that was undone could come back at
      // the same place as this one.
      if (movedAt <= startedAt) steps = steps.slice(0, position + 1);
      const place = Math.max(
        0,
        steps.findLastIndex(({ at }, index) => index <= position && at <= startedAt),
      );
      const below = steps[place] ?? start;
      const next = { objects: withAdded(below.objects), page: changePage(below.page), at: startedAt };
      for (const step of steps.slice(place + 1)) {
        step.objects = withAdded(step.objects);
        step.page = changePage(step.page);
      }
      steps = steps.toSpliced(place + 1, 0, next);
      position += 1;
      last = { key: place + 1 === position ? key : '', time: Date.now() };
      if (steps.length > MAX_STEPS) {
        steps = steps.slice(1);
        position -= 1;
      }
    },
    undo(): PageState | null {
      if (position === 0) return null;
      last.key = '';
      movedAt = Date.now();
      position -= 1;
      return current();
    },
    redo(): PageState | null {
      if (position >= steps.length - 1) return null;
      last.key = '';
      movedAt = Date.now();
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
