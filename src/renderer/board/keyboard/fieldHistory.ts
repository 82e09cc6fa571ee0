/**
 * Gives each text field beside a board or an edited image its own undo history. The browser has one for all fields of the
 * page: Ctrl+Z in one field would also undo the typing in another, and it forgets the steps of a field whose text is formatted.
 */
import { isEditingText } from './isEditableTarget.ts';
import { undoOrRedo } from './shortcuts.ts';

type Field = HTMLInputElement | HTMLTextAreaElement;

interface State {
  text: string;
  /** Null in fields that don't tell it, such as email addresses. */
  caret: number | null;
}

interface History {
  undo: State[];
  redo: State[];
  /** The text after the last input. If the program has changed it since, the earlier texts belong to something else. */
  latest: string;
  /** The kind and the time of the last input. Letters that are typed without a pause are one step. */
  inputType: string;
  time: number;
}

const PAUSE_MS = 1_000;
const histories = new WeakMap<Field, History>();

/** Returns the function that stops recording. */
export function followFields(): () => void {
  const ending = new AbortController();
  const { signal } = ending;
  document.addEventListener('beforeinput', recordStep, { signal });
  document.addEventListener('input', rememberText, { signal });
  document.addEventListener('keydown', handleKey, { signal });
  return () => ending.abort();
}

export function undoInField(field: Field, command: 'undo' | 'redo'): void {
  const history = historyOf(field);
  const state = history[command].pop();
  if (!state) return;
  history[command === 'undo' ? 'redo' : 'undo'].push(stateOf(field));
  Object.assign(history, { latest: state.text, inputType: '' });
  // React ignores the change if its own setter is used.
  const prototype = field instanceof HTMLInputElement ? HTMLInputElement.prototype : HTMLTextAreaElement.prototype;
  Object.getOwnPropertyDescriptor(prototype, 'value')?.set?.call(field, state.text);
  if (state.caret !== null) field.setSelectionRange(state.caret, state.caret);
  field.dispatchEvent(new InputEvent('input', { bubbles: true }));
}

function recordStep({ target, inputType, timeStamp: time }: InputEvent): void {
  if (!isField(target) || inputType.startsWith('history')) return;
  const history = historyOf(target);
  const isContinued = inputType === history.inputType && time - history.time < PAUSE_MS;
  if (!isContinued) history.undo.push(stateOf(target));
  Object.assign(history, { redo: [], inputType, time });
}

function handleKey(event: KeyboardEvent): void {
  const command = undoOrRedo(event);
  // Changing the text while a Korean syllable is being composed would write that syllable twice.
  if (!command || event.isComposing || event.defaultPrevented) return;
  // After a choice in a list, its read-only field keeps the focus, and the page undoes the choice.
  if (!isField(event.target) || event.target.readOnly || !isEditingText(event.target)) return;
  event.preventDefault();
  undoInField(event.target, command);
}

function rememberText({ target }: Event): void {
  const history = isField(target) && histories.get(target);
  // React may format the text after the event.
  if (history) queueMicrotask(() => Object.assign(history, { latest: target.value }));
}

function isField(target: unknown): target is Field {
  return target instanceof HTMLInputElement || target instanceof HTMLTextAreaElement;
}

function stateOf({ value: text, selectionEnd: caret }: Field): State {
  return { text, caret };
}

function historyOf(field: Field): History {
  const known = histories.get(field);
  if (known?.latest === field.value) return known;
  const history = { undo: [], redo: [], latest: field.value, inputType: '', time: 0 };
  histories.set(field, history);
  return history;
}
