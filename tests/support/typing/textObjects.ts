/** The model of the texts, notes and shapes on boards. */
import { fieldWith, insertText, isTextKey, pressTextKey, selectedText, type TextField } from './textField.ts';

export type Kind = 'text' | 'note' | 'shape';
export interface TextObject {
  /**
   * Undo and redo keep the ids, so a selection can be matched with the restored objects. Copies
   * get new ones.
   */
  id: symbol;
  kind: Kind;
  /** Objects are put on fixed places, so that they never cover each other. */
  place: number;
  text: string;
}

interface OpenText {
  /**
   * The object as it was when opened. Edits stay in `field` until `closed` writes them back, and a
   * new text isn't in `objects` before that.
   */
  object: TextObject;
  field: TextField;
  /** What undo restores, or null if that depends on the browser: it joins typed words until the caret moves. */
  undone: TextField | null;
  /**
   * If true, the next typed word starts a new undo step.
   */
  hasMovedCaret: boolean;
}

export interface Sheet {
  objects: readonly TextObject[];
  selected: readonly symbol[];
  open: OpenText | null;
  /** A new shape, whose text starts with the first letter. */
  waiting: symbol | null;
  /** Steps with the same `merge` that follow each other are one. */
  past: readonly { objects: readonly TextObject[]; merge: symbol | null }[];
  /**
   * The last entry is the next one to redo.
   */
  future: readonly (readonly TextObject[])[];
}

export interface State {
  sheets: readonly Sheet[];
  shown: number;
  /**
   * `object` is missing if the text was copied out of an open text.
   */
  copied: { object?: TextObject; text: string } | null;
}

/** `press` is a key for the open text or the selected objects. */
export type Action =
  | { create: Kind; at: number }
  | { click: number; isDouble?: true }
  | { type: string }
  | { press: string }
  | { duplicateTo: number }
  | { pasteAt: number }
  | { show: number };

/** The keys that open the selected text. */
const OPENING_KEYS: readonly string[] = ['Enter', 'F2'];
const EMPTY: Sheet = { objects: [], selected: [], open: null, waiting: null, past: [], future: [] };
const HANGUL = /[가-힣]/;
/** Longer texts would be wrapped, and then Home and End depend on the font. */
const MAX_LINE = 8;

export const emptySheets = (count: number): State => ({
  sheets: Array.from({ length: count }, () => EMPTY),
  shown: count - 1,
  copied: null,
});

/**
 * Returns null if the action does nothing useful or its result can't be predicted. `chooseAction`
 * then draws another one. States are never changed in place.
 */
export function applyAction(state: State, action: Action): State | null {
  const sheet = state.sheets[state.shown] ?? EMPTY;
  const put = (next: Sheet | null, changes: Partial<State> = {}): State | null =>
    next && { ...state, sheets: state.sheets.with(state.shown, next), ...changes };
  if ('show' in action) {
    if (action.show === state.shown || !state.sheets[action.show]) return null;
    // Leaving a sheet ends editing and drops the selection, but its undo steps stay.
    const { objects, past, future } = closed(sheet);
    return put({ ...EMPTY, objects, past, future }, { shown: action.show });
  }
  if ('press' in action && ['Control+c', 'Control+x'].includes(action.press)) {
    const copied = copyFrom(sheet);
    if (!copied) return null;
    // Cutting is copying and then Delete, which removes either the selected characters or the
    // selected object.
    return put(action.press === 'Control+c' ? sheet : press(sheet, 'Delete'), { copied });
  }
  if ('pasteAt' in action) return put(paste(sheet, state.copied, action.pasteAt));
  return put(changed(sheet, action));
}

function changed(sheet: Sheet, action: Action): Sheet | null {
  if ('create' in action) return create(sheet, action.create, action.at);
  if ('click' in action) return click(sheet, action.click, action.isDouble === true);
  if ('type' in action) return type(sheet, action.type);
  if ('press' in action) return press(sheet, action.press);
  return 'duplicateTo' in action ? duplicate(sheet, action.duplicateTo) : null;
}

function create(sheet: Sheet, kind: Kind, place: number): Sheet | null {
  // Closing comes first, because an empty text disappears then and its place becomes free.
  const before = closed(sheet);
  if (objectsAt(before, place).length > 0) return null;
  const object = { id: Symbol(kind), kind, place, text: '' };
  // A new text and its first words are one undo step.
  if (kind === 'text') return openText({ ...before, future: [] }, object);
  const added = commit(before, [...before.objects, object]);
  // A note is already one undo step before its text opens. A shape only gets selected and opens
  // with the first typed letter.
  return kind === 'note' ? openText(added, object) : { ...added, selected: [object.id], waiting: object.id };
}

function click(sheet: Sheet, place: number, isDouble: boolean): Sheet | null {
  if (sheet.open?.object.place === place) return null;
  const before = closed(sheet);
  const [object, ...others] = objectsAt(before, place);
  // Two objects share a place after undoing the drag of a copy. Which one gets the click would
  // depend on their stacking.
  if (others.length > 0) return null;
  if (!object) return isDouble ? create(sheet, 'text', place) : select(before, []);
  if (!isDouble) return select(before, [object.id]);
  // It selects the clicked word. In a note, its place depends on the font.
  const [word] = /^[^\s]{3,}/.exec(object.text) ?? [];
  // Only a text that starts with a word of three or more characters has a known selection: `sofa
  // 12` opens with 0 to 4 selected, while `3` is refused. Empty objects of every kind can be
  // opened.
  if (object.text && !(word && object.kind === 'text')) return null;
  const open = openText(before, object);
  return open.open && { ...open, open: { ...open.open, field: { ...open.open.field, caret: word?.length ?? 0 } } };
}

function type(sheet: Sheet, text: string): Sheet | null {
  const { open, waiting } = sheet;
  const object = sheet.objects.find(({ id }) => id === waiting);
  if (!open) {
    // Without an open text, typing only works on a waiting shape that is still empty, and not with
    // a space first.
    if (!object || object.text || text.startsWith(' ')) return null;
    const opened = openText(sheet, object);
    // The browser starts a new undo step after the first letter of a new shape, so what undo restores isn't known here.
    return opened.open && type({ ...opened, open: { ...opened.open, hasMovedCaret: false } }, text);
  }
  const { field, undone, hasMovedCaret } = open;
  // The limit is checked before typing, so a text of 24 characters can still grow by one more
  // word.
  if (field.text.length > 3 * MAX_LINE) return null;
  // Typed words join until the caret moves. If `Oak` is open with the caret moved to its end,
  // typing `3` and then `sofa 12` keeps `Oak` as what undo restores. Korean words make it unknown
  // until the next move.
  const before = HANGUL.test(text) ? null : hasMovedCaret ? field : undone;
  const next = { ...open, field: insertText(field, text), undone: before, hasMovedCaret: false };
  return { ...sheet, future: [], open: next };
}

function press(sheet: Sheet, key: string): Sheet | null {
  if (sheet.open) return pressInText(sheet, sheet.open, key);
  const { objects, selected, past, future } = sheet;
  const [only, ...others] = objects.filter(({ id }) => selected.includes(id));
  if (key === 'Control+z' || key === 'Control+Shift+z') {
    const isUndo = key === 'Control+z';
    const next = isUndo ? past.at(-1)?.objects : future.at(-1);
    if (!next) return null;
    const steps = isUndo
      ? { past: past.slice(0, -1), future: [...future, objects] }
      : { past: [...past, { objects, merge: null }], future: future.slice(0, -1) };
    // The restored objects may lack some of the selected ones.
    const left = selected.filter((id) => next.some((object) => object.id === id));
    return { ...sheet, ...steps, objects: next, selected: left, waiting: null };
  }
  if (key === 'Control+a')
    return select(
      sheet,
      objects.map(({ id }) => id),
    );
  if (!only) return null;
  if (key === 'Escape') return select(sheet, []);
  if (key === 'ArrowRight') {
    if (others.length > 0) return null;
    // Places don't show such a small move, so the objects stay equal and only the undo step
    // counts. Three presses in a row on one object add a single step.
    return commit(sheet, [...objects], only.id);
  }
  if (key === 'Delete' || key === 'Backspace')
    return select(
      commit(
        sheet,
        objects.filter(({ id }) => !selected.includes(id)),
      ),
      [],
    );
  return OPENING_KEYS.includes(key) && others.length === 0 ? openText(sheet, only) : null;
}

function pressInText(sheet: Sheet, open: OpenText, key: string): Sheet | null {
  const { field, undone, object } = open;
  // Unless told otherwise, undo is unknown after a key, and stays so until the caret has moved and
  // a word is typed.
  const write = (next: TextField, hasMovedCaret = false) => ({
    ...sheet,
    open: { ...open, field: next, undone: null, hasMovedCaret },
  });
  // An empty text is gone now though its id stays selected, so the selection must be looked up in
  // `objects` before use.
  if (key === 'Escape') return select(closed(sheet), [object.id]);
  if (key === 'Control+z') return undone ? write(undone) : null;
  if (key === 'Enter' || key === 'Shift+Enter') return write(insertText(field, '\n'));
  const isLongLine = field.text.split('\n').some((line) => line.length > MAX_LINE);
  if (!isTextKey(key) || (isLongLine && ['Home', 'End'].includes(key))) return null;
  const next = pressTextKey(field, key);
  // Only a key that leaves the text alone can count as a move. An arrow at the edge of the text
  // moves nothing and keeps the earlier value.
  return write(next, next.text === field.text && (next.caret !== field.caret || open.hasMovedCaret));
}

function copyFrom({ open, objects, selected }: Sheet): State['copied'] {
  // A selection of only spaces or line breaks isn't copied. Others keep their outer spaces.
  if (open) return selectedText(open.field).trim() ? { text: selectedText(open.field) } : null;
  const [object, ...others] = objects.filter(({ id }) => selected.includes(id));
  return object && others.length === 0 ? { object, text: object.text } : null;
}

function paste(sheet: Sheet, copied: State['copied'], at: number): Sheet | null {
  if (!copied) return null;
  const { object = null, text } = copied;
  if (sheet.open) {
    const open = { ...sheet.open, field: insertText(sheet.open.field, text), undone: null, hasMovedCaret: false };
    // Only copied characters can go into an open text, not a copied object.
    return object ? null : { ...sheet, open };
  }
  if (objectsAt(sheet, at).length > 0) return null;
  const added: TextObject = { ...(object ?? { kind: 'text', text }), id: Symbol('paste'), place: at };
  return select(commit(sheet, [...sheet.objects, added]), [added.id]);
}

/** The copy appears beside the original, and is dragged from there to a free place. */
function duplicate(sheet: Sheet, to: number): Sheet | null {
  const [object, ...others] = sheet.objects.filter(({ id }) => sheet.selected.includes(id));
  if (sheet.open || !object || others.length > 0) return null;
  if (objectsAt(sheet, to).length > 0 || objectsAt(sheet, object.place).length > 1) return null;
  const copy = { ...object, id: Symbol('copy') };
  const added = commit(sheet, [...sheet.objects, copy]);
  // This starts from the objects before copying, so the moved copy replaces the one beside the
  // original. The two commits make two undo steps: the first undo brings the copy back to the
  // original place.
  return select(commit(added, [...sheet.objects, { ...copy, place: to }]), [copy.id]);
}

const objectsAt = ({ objects }: Sheet, at: number) => objects.filter(({ place }) => place === at);

function select(sheet: Sheet, selected: readonly symbol[]): Sheet {
  // A waiting shape stops waiting as soon as something else is selected, or more than it alone.
  const isStillWaiting = selected.length === 1 && selected[0] === sheet.waiting;
  return { ...sheet, selected, waiting: isStillWaiting ? sheet.waiting : null };
}

function commit(sheet: Sheet, objects: readonly TextObject[], merge: symbol | null = null): Sheet {
  const { past, future } = sheet;
  // After an undo, `future` isn't empty, so even a step with the same `merge` starts a new entry.
  const isMerged = merge !== null && future.length === 0 && past.at(-1)?.merge === merge;
  return { ...sheet, objects, past: isMerged ? past : [...past, { objects: sheet.objects, merge }], future: [] };
}

function openText(sheet: Sheet, object: TextObject): Sheet {
  return {
    ...sheet,
    selected: [object.id],
    waiting: null,
    open: { object, field: fieldWith(object.text), undone: null, hasMovedCaret: true },
  };
}

/** Ends editing. Texts without words disappear. */
export function closed(sheet: Sheet): Sheet {
  const { open, objects } = sheet;
  if (!open) return sheet;
  const { id, kind } = open.object;
  // A text of only spaces becomes empty, but other texts keep their outer spaces.
  const text = open.field.text.trim() && open.field.text;
  const others = objects.filter((object) => object.id !== id);
  // The edited object moves to the end of the list. Notes and shapes stay even without text.
  const next = text || kind !== 'text' ? [...others, { ...open.object, text }] : others;
  const before = objects.find((object) => object.id === id)?.text ?? '';
  const left = { ...sheet, open: null, waiting: null };
  // Without a change there is no undo step. A new text left empty has neither another text nor
  // another count, while a new one with words raises the count.
  return text !== before || next.length !== objects.length ? commit(left, next) : left;
}
