import { type RefObject, useEffect, useRef, useState } from 'react';
import { flushSync } from 'react-dom';
import { changeRowOfField } from './estimateFields.ts';
import type { EstimateHistory } from './estimateHistory.ts';

type HistoryStep = 'undo' | 'redo';

/**
 * Moves the cursor between the fields of an estimate. Undo and redo work like the buttons of the page: otherwise, the
 * browser would revert the last typing in any of its text fields.
 */
export function useEstimateFocus(history: EstimateHistory) {
  const frame = useRef<HTMLDivElement>(null);
  const [wanted, setWanted] = useState<string | null>(null);
  const latest = useRef(history);
  latest.current = history;

  // Runs after each render, because the field may be in a row that doesn't exist yet.
  useEffect(() => {
    const field = wanted && fieldsIn(frame).find(({ dataset }) => dataset.field === wanted);
    if (!field) return;
    setWanted(null);
    field.focus();
    field.setSelectionRange(field.value.length, field.value.length);
  });

  useEffect(() => {
    const { current } = frame;
    if (!current) return;
    const step = (way: HistoryStep, event: Event) => {
      event.preventDefault();
      event.stopPropagation();
      const { dataset } = document.activeElement as HTMLElement;
      // The step may delete the row with the cursor. React would only remove its field after the check below.
      flushSync(() => latest.current[way]());
      if (!current.contains(document.activeElement)) setWanted(fieldNear(frame, dataset.field));
    };
    let isTabbing = false;
    const onKeyDown = (event: KeyboardEvent) => {
      isTabbing = event.key === 'Tab';
      if (!event.ctrlKey && !event.metaKey) return;
      const way = historyKey(event);
      if (way) step(way, event);
      // After a click beside the fields, the browser would select nothing, or the whole window.
      else if (event.code === 'KeyA' && !(event.target as Element).matches('[data-field]')) {
        event.preventDefault();
        event.stopPropagation();
        latest.current.select();
      }
    };
    const onPointerDown = () => {
      isTabbing = false;
    };
    // The browser selects the text of single-line fields only. In the others, the next text would be added to the old one.
    const onFocusIn = ({ target }: FocusEvent) => {
      if (isTabbing && target instanceof HTMLTextAreaElement && target.dataset.wraps !== undefined) target.select();
    };
    // The Edit menu of the program sends these without a key.
    const onInput = (event: InputEvent) => {
      if (event.inputType === 'historyUndo') step('undo', event);
      else if (event.inputType === 'historyRedo') step('redo', event);
    };
    current.addEventListener('keydown', onKeyDown, { capture: true });
    current.addEventListener('pointerdown', onPointerDown, { capture: true });
    current.addEventListener('focusin', onFocusIn);
    current.addEventListener('beforeinput', onInput, { capture: true });
    return () => {
      current.removeEventListener('keydown', onKeyDown, { capture: true });
      current.removeEventListener('pointerdown', onPointerDown, { capture: true });
      current.removeEventListener('focusin', onFocusIn);
      current.removeEventListener('beforeinput', onInput, { capture: true });
    };
  }, []);

  return {
    frame,
    focusField: setWanted,
    /** Selects the text of the next field, like the Tab key. */
    focusNext(key: string): void {
      const fields = fieldsIn(frame);
      selectField(fields[fields.findIndex(({ dataset }) => dataset.field === key) + 1]);
    },
    /** Selects the text of the same column in another row. Returns false if there is no such row. */
    focusRow(key: string, distance: number): boolean {
      const other = changeRowOfField(key, (row) => row + distance);
      const field = fieldsIn(frame).find(({ dataset }) => dataset.field === other);
      selectField(field);
      return field !== undefined;
    },
  };
}

function selectField(field: HTMLInputElement | undefined): void {
  field?.focus();
  // The next letter would replace all notes.
  if (field?.matches('input, [data-wraps]')) field.select();
  else field?.setSelectionRange(field.value.length, field.value.length);
}

function historyKey({ code, shiftKey, altKey }: KeyboardEvent): HistoryStep | null {
  if (altKey) return null;
  if (code === 'KeyZ') return shiftKey ? 'redo' : 'undo';
  return code === 'KeyY' && !shiftKey ? 'redo' : null;
}

function fieldsIn({ current }: RefObject<HTMLElement | null>): HTMLInputElement[] {
  return [...(current?.querySelectorAll<HTMLInputElement>('[data-field]') ?? [])];
}

function fieldNear(frame: RefObject<HTMLElement | null>, key: string | undefined): string | null {
  const fields = fieldsIn(frame).map(({ dataset }) => dataset.field ?? '');
  const ofItems = fields.filter((field) => field.startsWith('items.') && field.endsWith('.d'));
  return key && fields.includes(key) ? key : (ofItems.at(-1) ?? null);
}
