import { useCallback, useLayoutEffect, useMemo, useState } from 'react';
import { TEXT_FIELD } from '../../board/keyboard/isEditableTarget.ts';
import { undoOrRedo } from '../../board/keyboard/shortcuts.ts';

export interface SettingsHistory<Settings> {
  /** Successive changes with the same key are undone in one step, for example those of one slider. */
  change: (next: Settings, historyKey: string) => void;
  undo: () => void;
  redo: () => void;
  canUndo: boolean;
  canRedo: boolean;
}

interface Steps<Settings> {
  past: readonly Settings[];
  future: readonly Settings[];
  lastKey: string | null;
}

const MOST_STEPS = 100;

/**
 * Undo and redo for the settings of a page, including the keyboard shortcuts. `apply` must stay the same between
 * renders. The steps are forgotten when `restoreId` changes, because the settings were replaced from outside.
 */
export function useSettingsHistory<Settings>(
  settings: Settings,
  apply: (settings: Settings) => void,
  restoreId?: string,
): SettingsHistory<Settings> {
  const [steps, setSteps] = useState<Steps<Settings>>({ past: [], future: [], lastKey: null });
  const [knownId, setKnownId] = useState(restoreId);
  if (knownId !== restoreId) {
    setKnownId(restoreId);
    setSteps({ past: [], future: [], lastKey: null });
  }
  const move = useCallback(
    (from: 'past' | 'future') => {
      const next = steps[from].at(-1);
      if (next === undefined) return;
      const to = from === 'past' ? 'future' : 'past';
      setSteps({
        past: [],
        future: [],
        [from]: steps[from].slice(0, -1),
        [to]: [...steps[to], settings],
        lastKey: null,
      });
      apply(next);
    },
    [steps, settings, apply],
  );
  const history = useMemo(
    () => ({
      change(next: Settings, historyKey: string) {
        const isContinued = historyKey === steps.lastKey;
        const past = isContinued ? steps.past : [...steps.past, settings].slice(-MOST_STEPS);
        setSteps({ past, future: [], lastKey: historyKey });
        apply(next);
      },
      undo: () => move('past'),
      redo: () => move('future'),
      canUndo: steps.past.length > 0,
      canRedo: steps.future.length > 0,
    }),
    [steps, settings, apply, move],
  );
  useUndoKeys(history);
  return history;
}

/** The shortcuts for undo and redo. They take precedence over those of the board behind the page. */
export function useUndoKeys({ undo, redo, canUndo, canRedo }: Omit<SettingsHistory<unknown>, 'change'>): void {
  // Not `useEffect`, which can run long after the page shows other work. Until then, the keys would change the previous one.
  useLayoutEffect(() => {
    const press = (event: KeyboardEvent) => {
      // While a polygon is open, undo removes its last corner. The mask layer handles this.
      const isTyping = event.target instanceof Element && event.target.closest(`${TEXT_FIELD}, [data-open-polygon]`);
      const step = undoOrRedo(event);
      if (isTyping || event.isComposing || !step) return;
      if (step === 'undo' ? canUndo : canRedo) {
        (step === 'undo' ? undo : redo)();
        event.preventDefault();
      }
      // The board behind the page has the same shortcuts.
      event.stopPropagation();
    };
    addEventListener('keydown', press, { capture: true });
    return () => removeEventListener('keydown', press, { capture: true });
  }, [undo, redo, canUndo, canRedo]);
}
