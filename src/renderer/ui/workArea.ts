/**
 * Keeps the keyboard where the user works: in the text that was written last, or else in the work area, for example a board or
 * an image. Controls beside it only borrow the keyboard. Otherwise, the next letters would be lost or choose tools, and Delete
 * would go to the last clicked button.
 *
 * The keyboard returns at once, and not with the next key: an input method composes Korean only in a field that has the focus.
 */

interface WorkArea {
  element: HTMLElement;
  /** Focuses the text that is open in the area, or else the area. */
  resume: () => void;
}

/** Text fields that users write in. Numbers and lists are only settings of what the user works on. */
const TEXT =
  'textarea, [contenteditable]:not([contenteditable="false"]), ' +
  'input:is(:not([type]), [type="text"], [type="search"], [type="url"]):not([readonly], [inputmode], [aria-haspopup])';
/** Contains a text field with its own controls, such as an AI prompt. They return the keyboard to that field. */
const COMPOSER = '[data-composer]';
/**
 * An entry of a list or a part of an image with keys of its own. If it was clicked last, Delete and the arrow keys are not for
 * what is selected in the work area.
 */
const ENTRY = '[data-entry]';
/** Renames something in between. Afterwards, users continue their text. */
const NAME = '[data-inline-name]';
/** These keep the keyboard until they are closed. */
const LAYER = '[aria-modal="true"], [role="menu"], [role="listbox"]';
const HOLDS_KEYBOARD = `${LAYER}, ${ENTRY}`;
/** The browser would not start to drag an element if a press of the mouse were prevented. */
const TAKES_FOCUS = `${HOLDS_KEYBOARD}, [draggable="true"]`;
const OPENS_LAYER = '[aria-expanded="true"]:is([aria-haspopup="menu"], [aria-haspopup="listbox"])';
const CONTROL = 'button, a, input, select, [role="slider"], [role="tab"], .mantine-Slider-root';
const FIELD = `${TEXT}, input:not([readonly], [type="radio"], [type="checkbox"], [type="range"], [type="color"])`;
/** A click on these focuses the field of a number, color or list, although the user doesn't type there. */
const FIELD_PART = '.mantine-NumberInput-control, .mantine-ColorInput-swatch, [role="option"]';

/** The open work areas, with the topmost last. */
const areas: WorkArea[] = [];
/** The text field or entry that was used last. Null if that was the work area itself. */
let place: HTMLElement | null = null;
/** What was selected in the texts that users have left. Only input elements remember it themselves. */
const selections = new WeakMap<EventTarget, Range>();
/** What was pressed with the pointer since the user has left `place`. */
let pressed: Element | null = null;
/** The composer in which the user has pressed something last. */
let composer: Element | null = null;
let isPressing = false;
/** Users who reach a control with the Tab key keep it. */
let isByKey = false;
/** The control in which Enter or Escape was pressed last. */
let finished: EventTarget | null = null;

/** The current work area, or null on pages without one. Focus it when the user has put something there, or selected it. */
export const workArea = {
  get current(): HTMLElement | null {
    return areas.at(-1)?.element ?? null;
  },
};

/**
 * Makes the element the work area until the returned function is called. Without `resume`, the element gets the focus and must
 * be focusable.
 */
export function followWorkArea(
  element: HTMLElement,
  resume = () => element.focus({ preventScroll: true }),
): () => void {
  const area = { element, resume };
  const placeBelow = place;
  areas.push(area);
  // A text field in the new area can already have the focus.
  if (!element.contains(place)) place = null;
  return () => {
    // After looking at the photo of a comment, users continue to write their reply.
    if (areas.at(-1) === area) place = placeBelow;
    areas.splice(areas.indexOf(area), 1);
  };
}

/**
 * Returns the keyboard to the text that was written last, and from there to the work area. Returns false on pages without a work
 * area.
 */
export function returnKeyboard(): boolean {
  if (document.activeElement === place) place = null;
  if (place?.isConnected && !place.matches(':disabled')) place.focus({ preventScroll: true });
  else areas.at(-1)?.resume();
  return hasPlace();
}

/**
 * Returns what is selected in the text while a control beside it has the keyboard. Adjust the range when the text is replaced
 * meanwhile, for example with the changes of others.
 */
export function selectedWhileAway(text: HTMLElement): Range | null {
  return (text !== document.activeElement && selections.get(text)) || null;
}

/** Returns the keyboard after each control, until the returned function is called. */
export function followKeyboard(): () => void {
  const ending = new AbortController();
  const { signal } = ending;
  const early = { capture: true, signal };
  document.addEventListener('pointerdown', press, early);
  document.addEventListener('pointerup', release, early);
  document.addEventListener('pointercancel', release, early);
  document.addEventListener('keydown', pressKey, early);
  document.addEventListener('focusin', arrive, early);
  document.addEventListener('focusout', leave, early);
  // Not early: some controls prevent this themselves.
  document.addEventListener('mousedown', keepFocus, { signal });
  // The controls have handled these events now. Don't wait for a timer: the next key can be faster.
  for (const type of ['click', 'keydown'] as const) {
    document.addEventListener(type, () => queueMicrotask(settle), { signal });
  }
  document.addEventListener('beforeinput', keepUndo, { signal });
  return () => ending.abort();
}

const hasPlace = () => areas.length > 0 || place?.isConnected === true;

function press({ target }: PointerEvent): void {
  if (isByKey && document.activeElement) workIn(document.activeElement as HTMLElement);
  pressed = target as Element;
  isPressing = true;
  isByKey = false;
  finished = null;
  composer = pressed.closest(COMPOSER);
  const entry = pressed.closest('li')?.querySelector<HTMLElement>(ENTRY);
  const area = workArea.current;
  // Without a work area, users may want to press Tab next, or to adjust a slider with the arrow keys.
  if (composer && !composer.contains(place)) place = areas.length > 0 ? composer.querySelector(TEXT) : null;
  // The menu and the other controls of a row are for its entry. Users who write a text continue there.
  else if (entry && !(place?.isConnected && place.matches(TEXT))) place = entry;
  // The controls on a board are for what is selected there, and not for an entry of a panel beside it. Without a work area, the
  // controls outside of the row are for the whole list. Delete must not remove the entry after its order was changed.
  else if (place?.matches(ENTRY)) {
    const isElsewhere = area ? area.contains(pressed) && !area.contains(place) : !pressed.closest(LAYER);
    if (isElsewhere) place = null;
  }
}

function release(): void {
  isPressing = false;
  // A drag may end without a click.
  setTimeout(settle);
}

function pressKey(event: KeyboardEvent): void {
  // The keys of fast typists come before the timers below. The letter of this key still goes to the text.
  settle();
  const { key, isComposing } = event;
  const target = event.target as Element;
  if (key === 'Tab' || key === 'F10') isByKey = true;
  else if (isByKey && key !== 'Shift') workIn(target as HTMLElement);
  finished = null;
  if (target === place) pressed = null;
  if ((key !== 'Enter' && key !== 'Escape') || isComposing || target === (place ?? workArea.current)) return;
  const isField = target.matches(FIELD);
  // It only closes the list. Shortcuts ignore a key that is handled, and would otherwise deselect what the list is for.
  if (key === 'Escape' && target.matches('[role="combobox"][aria-expanded="true"]')) event.preventDefault();
  // Enter presses a button, but finishes a number or a color code.
  if (key === 'Escape' || isField) finished = target;
  // Otherwise, the browser would add the line break to the text that gets the keyboard back.
  if (key === 'Enter' && isField && hasPlace() && !target.closest(`${LAYER}, form`)) event.preventDefault();
  // Some controls stop this event.
  setTimeout(settle);
}

function arrive({ target, relatedTarget: left }: FocusEvent): void {
  const element = target as HTMLElement;
  if (!isPlace(element)) {
    if (!isPressing) setTimeout(settle);
    return;
  }
  // A disabled button can't take the focus, so the browser gives it to the work area around it.
  if (isArea(element) && isPressing && pressed?.closest(':disabled')) {
    returnKeyboard();
    return;
  }
  const selected = selections.get(element);
  const isClicked = isPressing && element.contains(pressed);
  if (selected && !isClicked && element.contains(selected.commonAncestorContainer)) {
    const { startContainer, startOffset, endContainer, endOffset } = selected;
    getSelection()?.setBaseAndExtent(startContainer, startOffset, endContainer, endOffset);
  }
  // The browser has one undo history for all fields. Undo in a text would lead to a number that was typed beside it. What was
  // typed in an element is forgotten when it is moved.
  if (left instanceof HTMLInputElement) left.after(left);
  // On the way to a toolbar, the Tab key also leads through other texts, such as the title.
  if (!isByKey) workIn(element);
}

/** After each control, the keyboard returns to this text or work area. */
function workIn(element: HTMLElement): void {
  if (!isPlace(element)) return;
  place = isArea(element) ? null : element;
  pressed = null;
  isByKey = false;
}

const isArea = (element: HTMLElement) => areas.some((area) => area.element === element);

function isPlace(element: HTMLElement): boolean {
  if (isArea(element)) return true;
  if (element.closest(`${LAYER}, ${NAME}, [role="dialog"]`)) return false;
  return element.matches(ENTRY) || (element.matches(TEXT) && (areas.length > 0 || element.closest(COMPOSER) !== null));
}

function leave({ target, relatedTarget }: FocusEvent): void {
  const selection = (target as HTMLElement).isContentEditable ? getSelection() : null;
  if (target && selection?.rangeCount) selections.set(target, selection.getRangeAt(0).cloneRange());
  // No control was pressed, so the user has finished the text, for example with Escape.
  if (target === place && !relatedTarget && !pressed && document.activeElement !== place) place = null;
  if (!isPressing) setTimeout(settle);
}

/** Returns the keyboard if the control that has it is done. */
function settle(): void {
  // A button can replace or remove the field, for example by choosing another AI tool.
  if (place && !place.isConnected) place = composer?.querySelector(TEXT) ?? null;
  const focused = document.activeElement;
  if (isPressing || !focused || !hasPlace()) return;
  // The button to send a comment, for example, is disabled after it was pressed.
  const isLost = focused === document.body;
  const isDone = isLost || focused === finished || (!isByKey && !isTyping(focused));
  const isFree = isLost || (focused.matches(CONTROL) && !focused.matches(OPENS_LAYER));
  if (!isDone || !isFree || (!isLost && focused.closest(HOLDS_KEYBOARD))) return;
  if (focused === finished) isByKey = false;
  returnKeyboard();
}

function isTyping(control: Element): boolean {
  return control.matches(FIELD) && !pressed?.closest(FIELD_PART);
}

/** A click on a button does not move the focus. So texts that end when they lose the focus stay open. */
function keepFocus(event: MouseEvent): void {
  // Some menu entries are buttons with a field inside, such as "Insert [1] rows above". The field needs the focus.
  const control = event.target instanceof Element ? event.target.closest('button, input, textarea, select') : null;
  if (!control?.matches('button') || control.closest(TAKES_FOCUS) || event.defaultPrevented || !hasPlace()) return;
  event.preventDefault();
  if (document.activeElement !== (place ?? areas.at(-1)?.element)) returnKeyboard();
}

/**
 * If nothing is left to undo and no field has the focus, the browser undoes the typing in another field, such as the search,
 * and focuses it. The next redo would then go there, too.
 */
function keepUndo(event: InputEvent): void {
  const isInField = document.activeElement?.matches('input, textarea, [contenteditable="true"]');
  if (areas.length > 0 && !isInField && event.inputType.startsWith('history')) event.preventDefault();
}
