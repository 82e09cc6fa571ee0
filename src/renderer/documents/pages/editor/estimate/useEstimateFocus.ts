import { useEffect, useRef, useState } from 'react';
import { flushSync } from 'react-dom';
import type { EstimateHistory } from './estimateHistory.ts';

/**
 * Moves the cursor between the fields of an estimate. Undo and redo work like the buttons of the page: otherwise, the
 * browser would revert the last typing in any of its text fields.
 */
export function useEstimateFocus(history: EstimateHistory) {
  const frame = useRef<HTMLDivElement>(null);
  const [wanted, setWanted] = useState<string | null>(null);
  const latest = useRef(history);
  latest.current = history;
  const fields = () => [...(frame.current?.querySelectorAll<HTMLInputElement>('[data-field]') ?? [])];

  // Runs after each render, because the field may be in a row that doesn't exist yet.
  useEffect(() => {
    const field = wanted && fields().find(({ dataset }) => dataset.field === wanted);
    if (!field) return;
    setWanted(null);
    field.focus();
    field.setSelectionRange(field.value.length, field.value.length);
  });

  useEffect(() => {
    const { current } = frame;
    if (!current) return;
    const step = (way: 'undo' | 'redo', event: Event) => {
      event.preventDefault();
      event.stopPropagation();
      flushSync(() => latest.current[way]());
      // The step may have deleted the row with the cursor. The next one needs the focus in the estimate.
      if (document.activeElement === document.body) current.focus({ preventScroll: true });
    };
    const onKeyDown = (event: KeyboardEvent) => {
      const { code, shiftKey, altKey } = event;
      if ((!event.ctrlKey && !event.metaKey) || altKey) return;
      if (code === 'KeyZ') step(shiftKey ? 'redo' : 'undo', event);
      else if (code === 'KeyY') step('redo', event);
    };
    // The Edit menu of the program sends these without a key.
    const onInput = (event: InputEvent) => {
      if (event.inputType === 'historyUndo') step('undo', event);
      else if (event.inputType === 'historyRedo') step('redo', event);
    };
    // Fields cut their own text. After a click beside them, the page would cut the whole estimate.
    const onCut = (event: Event) => event.stopPropagation();
    current.addEventListener('cut', onCut);
    current.addEventListener('keydown', onKeyDown, { capture: true });
    current.addEventListener('beforeinput', onInput, { capture: true });
    return () => {
      current.removeEventListener('cut', onCut);
      current.removeEventListener('keydown', onKeyDown, { capture: true });
      current.removeEventListener('beforeinput', onInput, { capture: true });
    };
  }, []);

  return {
    frame,
    focusField: setWanted,
    /** Selects the text of the next field, like the Tab key. */
    focusNext(key: string): void {
      const all = fields();
      const next = all[all.findIndex(({ dataset }) => dataset.field === key) + 1];
      next?.focus();
      // The next letter would replace all notes.
      if (next?.dataset.field !== 'notes') next?.select();
    },
  };
}
