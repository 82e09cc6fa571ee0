/**
 * Keeps what the user types, clicks, pastes and drops while an editor is still opening. When the editor is ready, the
 * browser repeats everything in the same order as real input, so that the editor needs no code for it. Without this, the
 * first letters of a new page and photos that are dropped right after "New project" would be lost.
 */
import { pause } from '../../../shared/async/pause.ts';
import type { RepeatedInput } from '../../../shared/channels/window.ts';
import { invokeMain } from '../../bridge/index.ts';
import { i18n } from '../../locales/index.ts';
import { addToast } from '../../ui/index.ts';
import { workArea } from '../../ui/workArea.ts';
import { placeOf } from './navigation.ts';

type RepeatedKey = Extract<RepeatedInput, { type: 'key' }>;
/** `keys` are the keys with which an input method composed the text. They are needed for shortcuts. */
type ComposedText = { type: 'text'; text: string; keys: RepeatedKey[] };
type KeptInput = RepeatedInput | ComposedText | { type: 'drop'; event: DragEvent };

interface EarlyInput {
  /** Receives the focus, because an input method composes Korean letters only in a text field. */
  field: HTMLTextAreaElement;
  isComposing: boolean;
  composedKeys: RepeatedKey[];
  inputs: KeptInput[];
  /** The buttons of kept clicks. */
  buttons: WeakMap<KeptInput, HTMLElement>;
  lastInputAt: number;
  /** An editor that is visible but not ready, or that is receiving the kept input. New input has to wait, too. */
  editor: HTMLElement | null;
  /** The part of the editor in which the user draws, so that drags are kept, too. */
  canvas: HTMLElement | null;
  /** Set when the editor receives the input. The focus may then be in a text field outside of it. */
  isRepeating: boolean;
  /** False while the editor is still loading, or again. The user must be able to leave it then. */
  isReady: boolean;
  /** A text field outside of the editor, such as the title, that the user is typing into with an input method. */
  title: HTMLElement | null;
  /** What the browser is repeating, and the events of it that the page has received. All others come from the user. */
  repeated: RepeatedInput | null;
  received: Map<string, Event>;
  /** When the mouse button was pressed for a click that has not ended yet. Infinity for a drag. */
  pressedAt: number;
  /** Set while the first line is repeated in its own field. */
  line: Promise<boolean> | null;
  /** The editor for which `repeatEarlyInput` already takes care of the input. */
  receiver: HTMLElement | null;
  ending: AbortController;
}

/** The parameters that name the document of an editor. Nobody can type or drop anything on other pages. */
const DOCUMENTS: Readonly<Record<string, readonly string[]>> = {
  board: ['id', 'canvas'],
  pages: ['page'],
  sheets: ['sheet'],
  slides: ['document'],
};
/** In the other documents, single letters choose tools. */
const TEXT_DOCUMENTS = ['pages', 'sheets'];
const LAYERS = '[role="dialog"], [role="menu"], [role="listbox"]';
/** Elements that need their keys themselves. */
const KEY_OWNERS = `input:not([readonly]), textarea:not([readonly]), select, [contenteditable="true"], ${LAYERS}`;
/** Elements that need clicks themselves. */
const CLICK_OWNERS = `button, a, label, summary, ${KEY_OWNERS}`;
const BUTTONS = 'a, button';
const TEXT_FIELDS = ':is(input:not([type]), [type="text"], [type="search"], textarea):not([readonly])';
/** These parts of an editor can be used while it is loading. */
const USABLE_PARTS = 'header, [role="alert"], [role="status"]';
const POINTER_EVENTS = ['pointerdown', 'mousedown', 'pointerup', 'mouseup', 'click', 'dblclick'] as const;
const MODIFIERS = ['Shift', 'Control', 'Alt', 'Meta', 'CapsLock', 'HangulMode', 'HanjaMode'];
/** After this pause, a Korean syllable is complete. Moving the focus earlier would split it. */
const TYPING_PAUSE_MS = 400;
const ARRIVAL_MS = 30;
const SHORT_PAUSE_MS = 10;
/** After so many short pauses, a repeated key doesn't arrive any more, because the browser has dropped it. */
const MOST_PAUSES = 20;
/** Some text fields open a moment after a click. */
const FIELD_OPENING_MS = 50;
const LONGEST_CLICK_PX = 4;
/** If the button stays pressed longer, the user is not clicking. */
const LONGEST_PRESS_MS = 500;
const SHIFT = 8;
/** With these keys, the user leaves a text field. */
const LEAVING_KEYS = ['Tab', 'Enter', 'Escape'];

let early: EarlyInput | null = null;
let creations = 0;
/** The creations that have not opened their document yet. */
let unfinished = 0;

/** From now on, the input is kept whenever the window opens a document. The window may already start with one. */
export function followOpenedDocuments(): void {
  if (documentIn(location.href)) keepEarlyInput();
  addEventListener('hashchange', ({ oldURL, newURL }) => {
    const opened = documentIn(newURL);
    if (opened === documentIn(oldURL)) return;
    // If no creation has ended, the user has gone to another document, and the input was not meant for that one.
    const isLeft = creations === unfinished || !opened;
    const next = isLeft ? waitingButton() : null;
    if (isLeft) dropEarlyInput(oldURL);
    if (opened) keepEarlyInput();
    next?.click();
  });
}

/** Keeps the input while a document is created that opens afterwards. */
export async function keepInputWhile<Result>(create: () => Promise<Result>): Promise<Result> {
  const before = documentIn(location.href);
  const left = workArea.current;
  keepEarlyInput(left);
  creations += 1;
  unfinished += 1;
  try {
    return await create();
  } finally {
    unfinished -= 1;
    // The `hashchange` event of the new document comes later and must still find the input.
    setTimeout(() => {
      creations -= 1;
      // The input is for the document that has opened, or for one that is still being created.
      if (creations > 0 || documentIn(location.href) !== before) return;
      dropEarlyInput();
      if (document.activeElement === document.body) left?.focus({ preventScroll: true });
    });
  }
}

/**
 * Call it if an editor is visible before it is ready. Until `repeatEarlyInput` has ended, keys and clicks on it are kept,
 * and it doesn't receive them itself. Drags are only kept on a `canvas`.
 */
export function keepInputOf(editor: HTMLElement, canvas: HTMLElement | null = null): void {
  keepEarlyInput();
  if (early) Object.assign(early, { editor, canvas });
}

/**
 * Resolves at the next pause if the user is typing with an input method. Call it before an editor that is slow to create.
 * Delaying only its focus isn't enough: on a busy computer, Korean letters that are typed meanwhile would be mixed up.
 */
export async function untilTextComposed(): Promise<void> {
  if (early && isTypingText(early)) await untilPause(early);
}

/**
 * Call it before a shortcut of the window that moves the focus out of the document. Returns true if the document must receive
 * earlier input first, which would otherwise follow the focus. The shortcut is then repeated after it.
 */
export function keepShortcut(event: KeyboardEvent): boolean {
  if (!early || isRepeated(early, event)) return false;
  const { inputs, repeated, isComposing, field } = early;
  if (inputs.length === 0 && !repeated && !isComposing) return false;
  // A Korean syllable ends before the shortcut.
  if (isComposing) field.blur();
  event.preventDefault();
  event.stopImmediatePropagation();
  keep(early, keyOf(event));
  return true;
}

/**
 * Repeats the first line in a text field that is ready before the editor. Returns false if the user has already left
 * this line with Enter, so that the next letters belong to the editor.
 */
export async function repeatEarlyLine(target: HTMLElement): Promise<boolean> {
  const kept = early;
  if (!kept) {
    target.focus();
    return true;
  }
  kept.editor = target;
  kept.line = repeatInputs(kept, target, { isLine: true });
  const isOpen = await kept.line;
  kept.line = null;
  kept.editor = null;
  kept.isRepeating = false;
  kept.isReady = false;
  return isOpen;
}

interface RepeatOptions {
  /** Focuses the editor. Set it to null if nothing in the editor is ready for text. */
  focus?: (() => void) | null;
  /** Called before each input. An editor can load again, for example after a key that turns the page. */
  whenReady?: () => Promise<unknown>;
  /**
   * For an editor that has single letters as shortcuts. A word is a text: as shortcuts, they would choose a random
   * tool.
   */
  typeWords?: (text: string) => void;
  /** For an editor that reads its letters from the document. Others need the events of the keys. */
  isPlainText?: boolean;
}

/** Repeats the input in an editor that is ready. */
export async function repeatEarlyInput(editor: HTMLElement | null, options: RepeatOptions = {}): Promise<void> {
  const kept = early;
  if (!kept || !editor) return;
  // Otherwise, the title would be written into the text, and what follows into the title.
  await kept.line;
  // An editor that loads again calls this again. Two runs at once would mix up the letters.
  // If the first editor was removed before it was ready, its run can wait forever.
  if (kept !== early || kept.receiver?.isConnected) return;
  kept.receiver = editor;
  const { focus = () => editor.focus({ preventScroll: true }) } = options;
  if (kept.editor || kept.inputs.length > 0 || kept.isComposing || isPressed(kept)) {
    kept.editor ??= editor;
    await repeatInputs(kept, editor, { ...options, focus });
  }
  if (kept !== early || kept.receiver !== editor) return;
  const hasFocus = document.activeElement === kept.field;
  endEarlyInput();
  if (hasFocus) focus?.();
}

async function repeatInputs(
  kept: EarlyInput,
  editor: HTMLElement,
  {
    focus = () => editor.focus({ preventScroll: true }),
    whenReady,
    typeWords,
    isLine = false,
    isPlainText = isLine,
  }: RepeatOptions & { isLine?: boolean },
): Promise<boolean> {
  const { field, inputs } = kept;
  const keepFocus = () => field.focus({ preventScroll: true });
  // The editor may have taken the focus already.
  if (editor.contains(document.activeElement)) keepFocus();
  do {
    kept.isReady = false;
    await whenReady?.();
    kept.isReady = true;
    // The editor would otherwise only get the second half of the click, and ignore it.
    while (isPressed(kept)) await pause(ARRIVAL_MS);
    await untilTextComposed();
    if (kept !== early) return true;
    kept.isRepeating = true;
    if (document.activeElement === field) {
      field.blur();
      if (kept.title) kept.title.focus({ preventScroll: true });
      else focus?.();
      kept.title = null;
    }
    const [input] = inputs;
    if (!input) return true;
    if (isLine && input.type === 'key' && input.key === 'Enter' && document.activeElement === editor) {
      inputs.shift();
      keepFocus();
      return false;
    }
    const isTyping = document.activeElement?.closest(KEY_OWNERS) != null;
    if (typeWords && !isTyping && isWord(lettersOf(inputs))) {
      keepFocus();
      await untilPause(kept);
      if (kept !== early) return true;
      focus?.();
      const letters = lettersOf(inputs);
      inputs.splice(0, letters.length);
      typeWords(textOf(letters));
      continue;
    }
    // While the browser repeats the digits of "12개", the user would compose the syllable in front of them.
    const isStillTyping = performance.now() - kept.lastInputAt < TYPING_PAUSE_MS;
    if (isTyping && !isPlainText && isStillTyping && lettersOf(inputs).length > 0) {
      await untilPause(kept);
      continue;
    }
    // The browser repeats input asynchronously. A Korean syllable that the user composes meanwhile would come before it.
    const letters = isPlainText ? plainLettersOf(inputs) : inputs.slice(0, 1).filter(isText);
    if (isTyping && letters.length > 0) {
      inputs.splice(0, letters.length);
      for (const letter of letters) {
        document.execCommand('insertText', false, textOf([letter]));
        // The editor reads each letter before the next one, because "- " starts a list. No input of the user can come between.
        await Promise.resolve();
      }
      // A cell opens a moment after its first letter.
      if (!isPlainText) await pause(SHORT_PAUSE_MS);
      continue;
    }
    inputs.shift();
    if (input.type === 'drop') editor.dispatchEvent(input.event);
    // Without an open text, the keys are shortcuts.
    else if (isText(input)) inputs.unshift(...input.keys);
    else await repeat(kept, input);
  } while (hasTyped(kept) || isPressed(kept));
  return true;
}

async function repeat(kept: EarlyInput, input: RepeatedInput): Promise<void> {
  kept.repeated = input;
  kept.received.clear();
  await invokeMain('window:repeat-input', input).catch((error) => console.warn('[early input]', error));
  // While the user is typing, the browser can take the answer to another key for the answer to this one.
  for (let pauses = 0; pauses < MOST_PAUSES && input.type === 'key' && !kept.received.has('keydown'); pauses += 1) {
    await pause(SHORT_PAUSE_MS);
  }
  if (input.type === 'click') await pause(FIELD_OPENING_MS);
  kept.repeated = null;
}

/**
 * `left` is the work area of a document that stays visible until the next one is created. It must not receive what is
 * typed or pasted for the new document.
 */
function keepEarlyInput(left: HTMLElement | null = null): void {
  if (early) return;
  const field = document.createElement('textarea');
  field.ariaLabel = i18n.t('common:list.loading');
  // Hidden elements can't have the focus, so it is only transparent.
  field.style.cssText = 'position:fixed;top:0;left:0;width:1px;height:1px;padding:0;border:0;opacity:0';
  document.body.append(field);
  const kept: EarlyInput = {
    field,
    isComposing: false,
    composedKeys: [],
    inputs: [],
    buttons: new WeakMap(),
    lastInputAt: 0,
    editor: null,
    canvas: null,
    isRepeating: false,
    isReady: false,
    title: null,
    repeated: null,
    received: new Map(),
    pressedAt: -Infinity,
    line: null,
    receiver: null,
    ending: new AbortController(),
  };
  early = kept;
  const { signal } = kept.ending;

  const takeFocus = (event?: KeyboardEvent) => {
    const focused = document.activeElement;
    // A focused button needs its own keys, such as Enter, but no letters.
    const isFree = focused === document.body || (event && isLetter(event) && !focused?.closest(KEY_OWNERS));
    const isInWorkArea = workArea.current?.contains(focused);
    if (!signal.aborted && (isLeft(focused) || (isFree && !isInWorkArea))) field.focus({ preventScroll: true });
  };
  let isLeaving = left !== null;
  const isLeft = (element: unknown) => isLeaving && element instanceof Node && left?.contains(element);
  takeFocus();
  // The clicked element may still have the focus, and lose it when its page disappears.
  setTimeout(() => takeFocus());
  addEventListener(
    'focusin',
    ({ target, relatedTarget }) => {
      // Some editors take the focus before they are ready.
      const isTaken = relatedTarget === field && target instanceof Node && kept.editor?.contains(target);
      if (isTaken && !kept.isRepeating) field.focus({ preventScroll: true });
      // A closed menu returns the focus to the work area.
      else if (isLeft(target)) takeFocus();
    },
    { signal },
  );
  // The user goes on working there while the document is created.
  addEventListener(
    'pointerdown',
    ({ target }) => {
      if (isLeft(target) && !hasTyped(kept)) isLeaving = false;
    },
    { capture: true, signal },
  );
  keepKeys(kept, takeFocus);
  keepComposedText(kept);
  keepFocusWhileComposing(kept);
  keepClicks(kept);
  keepDrops(kept);
}

/**
 * Returns whether the browser repeats this event. All later ones of the same type come from the user. Several listeners can
 * ask about the same event. The modifiers are compared, too: a user who presses Ctrl+Down and Down to get below a table may
 * press the second one while the browser repeats the first.
 */
function isRepeated({ repeated, received }: EarlyInput, event: KeyboardEvent | MouseEvent): boolean {
  if (!repeated) return false;
  const isSame =
    event instanceof KeyboardEvent
      ? repeated.type === 'key' && repeated.code === event.code && repeated.key === event.key
      : repeated.type === 'click' &&
        [repeated, ...(repeated.path ?? [])].some(({ x, y }) => x === event.clientX && y === event.clientY);
  const isFirst = isSame && repeated.modifiers === modifiersOf(event) && !received.has(event.type);
  if (isFirst) received.set(event.type, event);
  return received.get(event.type) === event;
}

/** Returns whether typed text would reach the editor, which must receive earlier input first. */
function isForEditor({ field, editor, isRepeating }: EarlyInput): boolean {
  const focused = document.activeElement;
  return focused !== field && (editor?.contains(focused) || (isRepeating && !focused?.closest(LAYERS))) === true;
}

function keep(kept: EarlyInput, input: KeptInput): void {
  kept.inputs.push(input);
  kept.lastInputAt = performance.now();
}

function keepKeys(kept: EarlyInput, takeFocus: (event: KeyboardEvent) => void): void {
  const { field } = kept;
  const { signal } = kept.ending;
  function keepKey(event: KeyboardEvent): void {
    if (isComposed(event)) {
      kept.composedKeys.push(composedKeyOf(event));
      return;
    }
    // Without earlier input, Tab must still reach the buttons of the page.
    if (MODIFIERS.includes(event.key) || (event.key === 'Tab' && kept.inputs.length === 0)) return;
    event.preventDefault();
    keep(kept, keyOf(event));
  }
  addEventListener(
    'keydown',
    (event) => {
      const { repeated, editor, inputs } = kept;
      const focused = document.activeElement;
      if (isRepeated(kept, event)) {
        if (focused !== field || repeated?.type !== 'key') return;
        // The user has begun to compose a syllable before this key arrived, so it has to be repeated again.
        inputs.unshift(repeated);
        event.preventDefault();
        event.stopImmediatePropagation();
        return;
      }
      if (!isForEditor(kept)) return takeFocus(event);
      if (isComposed(event)) {
        const isTitle = focused instanceof HTMLElement && focused.matches(TEXT_FIELDS) && !editor?.contains(focused);
        kept.title = isTitle ? focused : null;
        field.focus({ preventScroll: true });
        return;
      }
      event.stopImmediatePropagation();
      keepKey(event);
    },
    { capture: true, signal },
  );
  addEventListener(
    'keydown',
    (event) => {
      // The page that is still visible comes first: what it has handled is not kept.
      if (document.activeElement === field && !event.defaultPrevented) keepKey(event);
    },
    { signal },
  );
}

/** Text of an input method, or without keys, for example from the list of emojis. Other letters don't reach the field. */
function keepComposedText(kept: EarlyInput): void {
  const { field } = kept;
  const { signal } = kept.ending;
  addEventListener(
    'beforeinput',
    (event) => {
      const { data, inputType } = event;
      const isOfRepeatedKey = kept.repeated?.type === 'key' && kept.repeated.key === data;
      if (inputType !== 'insertText' || !data || isOfRepeatedKey || !isForEditor(kept)) return;
      event.preventDefault();
      event.stopImmediatePropagation();
      keep(kept, { type: 'text', text: data, keys: [] });
    },
    { capture: true, signal },
  );
  const takeText = () => {
    if (field.value) keep(kept, { type: 'text', text: field.value, keys: kept.composedKeys.splice(0) });
    field.value = '';
  };
  field.addEventListener('compositionstart', () => {
    kept.isComposing = true;
  });
  field.addEventListener('compositionend', () => {
    kept.isComposing = false;
    takeText();
  });
  field.addEventListener('input', () => {
    kept.lastInputAt = performance.now();
    if (!kept.isComposing) takeText();
  });
}

/** Returns whether the user is typing with an input method. */
const isTypingText = (kept: EarlyInput) => kept.isComposing || isText(kept.inputs.at(-1));

/**
 * Some editors take the focus while they open. Returning it afterwards is too late, because the syllable has already been
 * split, so they only receive it at the next pause.
 */
function keepFocusWhileComposing(kept: EarlyInput): void {
  const { focus } = HTMLElement.prototype;
  HTMLElement.prototype.focus = function (options) {
    const isBusy = kept.isRepeating ? kept.isComposing : isTypingText(kept);
    if (!isBusy || !kept.editor?.contains(this)) return focus.call(this, options);
    void untilPause(kept).then(() => {
      if (kept === early && !kept.isRepeating) focus.call(this, options);
    });
  };
  kept.ending.signal.addEventListener('abort', () => {
    HTMLElement.prototype.focus = focus;
  });
}

function keepClicks(kept: EarlyInput): void {
  let pressed: MouseEvent | null = null;
  let path: { x: number; y: number }[] = [];
  let isNext = false;
  let isTooLate = false;
  const handle = (event: MouseEvent) => {
    const { type, target, clientX: x, clientY: y, detail } = event;
    const { editor, field, inputs, repeated } = kept;
    if (!(target instanceof Element)) return;
    if (isRepeated(kept, event)) {
      // The same as for repeated keys: the click would end the syllable that the user has begun to compose.
      if (type === 'pointerdown') isTooLate = document.activeElement === field;
      if (!isTooLate || repeated?.type !== 'click') return;
      if (type === 'click') inputs.unshift(repeated);
      event.preventDefault();
      event.stopImmediatePropagation();
      return;
    }
    // If a tool was chosen for the new document, the click belongs to that tool, whose letter would otherwise become a part
    // of the text. The open document must not receive it, or the text would be written there.
    const isForTool = unfinished > 0 && hasTyped(kept);
    const isInArea = editor?.contains(target) || (isForTool && workArea.current?.contains(target));
    const isInEditor = isInArea === true && !target.closest(USABLE_PARTS);
    // The editor can receive the last letter before the user releases the mouse button.
    if (type === 'pointerdown') isNext = event.button === 0 && isNextButton(kept, target);
    // Until the new document opens, the user can go on using the page that is still visible.
    const isForPage = unfinished > 0 && !isForTool;
    const isElsewhere = isForPage || workArea.current?.contains(target) || target.closest(CLICK_OWNERS) !== null;
    if (type === 'mousedown') {
      const isForEditor = event.button === 0 && (isInEditor || !isElsewhere || isNext || isNextField(kept, target));
      // Many users double-click the link that opens a document. Repeated on a board, the second click would add a text.
      const isForLink = detail > 1 && !pressed;
      if (isForEditor && isForLink) event.preventDefault();
      pressed = isForEditor && !isForLink ? event : null;
      path = [];
      // A drag can take any time.
      if (pressed) kept.pressedAt = isDrag(kept, pressed) ? Infinity : performance.now();
    }
    if (type === 'click') kept.pressedAt = -Infinity;
    if (isInEditor || isNext) event.stopImmediatePropagation();
    if (!pressed) return;
    // The focus stays where it is, but a Korean syllable ends before the click.
    if (type === 'mousedown') {
      event.preventDefault();
      if (kept.isComposing) field.blur();
    }
    // A press that the user drags off a button to cancel it also ends with a click, on an element around both places.
    const button = isNext && pressed.target instanceof Element ? pressed.target.closest<HTMLElement>(BUTTONS) : null;
    const isOnPlace = button
      ? button.contains(target)
      : Math.hypot(pressed.clientX - x, pressed.clientY - y) <= LONGEST_CLICK_PX;
    if (type !== 'click') return;
    const click = { type: 'click', x, y, clickCount: detail, modifiers: modifiersOf(event) } as const;
    if (isOnPlace) {
      keep(kept, click);
      if (button) kept.buttons.set(click, button);
    } else if (isDrag(kept, pressed)) {
      keep(kept, { ...click, x: pressed.clientX, y: pressed.clientY, path: [...path, { x, y }] });
    }
    if (isNext) event.preventDefault();
    // The next click can come from the keyboard, or from the button itself when it receives this one.
    isNext = false;
  };
  for (const type of POINTER_EVENTS) addEventListener(type, handle, { capture: true, signal: kept.ending.signal });
  addEventListener(
    'pointermove',
    ({ buttons, clientX: x, clientY: y }) => {
      if (buttons === 1 && pressed && isDrag(kept, pressed)) path.push({ x, y });
      // The button was released outside of the window.
      if (buttons === 0) kept.pressedAt = -Infinity;
    },
    { capture: true, signal: kept.ending.signal },
  );
}

const isDrag = ({ canvas }: EarlyInput, { target }: MouseEvent) =>
  target instanceof Node && canvas?.contains(target) === true;

/**
 * A user who has filled in cells may click the title while the editor still receives them. The click has to wait, or the
 * other cells would be written into the title.
 */
function isNextField({ inputs, isRepeating }: EarlyInput, target: Element): boolean {
  const hasEarlierInput = isRepeating || inputs.length > 0;
  return hasEarlierInput && unfinished === 0 && target.matches(TEXT_FIELDS) && !target.closest(LAYERS);
}

const hasTyped = ({ inputs, isComposing }: EarlyInput) => inputs.length > 0 || isComposing;

/**
 * With buttons such as "Done" and "Back to board", the user may leave an editor that still receives the text. The click has
 * to wait, or the text would be lost. During a creation, the same is true for links to other documents.
 */
function isNextButton(kept: EarlyInput, target: Element): boolean {
  if (unfinished > 0) return hasTyped(kept) && target.closest('a') !== null;
  const { inputs, repeated, isReady } = kept;
  const hasEarlierInput = inputs.length > 0 || repeated !== null;
  return isReady && hasEarlierInput && target.closest(BUTTONS) !== null && !target.closest(LAYERS);
}

/**
 * Returns the button that the user clicked last if this click still waits for an earlier one. When the earlier one leads to
 * another page, the last one must still decide where the user goes.
 */
function waitingButton(): HTMLElement | null {
  if (early?.repeated?.type !== 'click') return null;
  const { inputs, repeated, buttons } = early;
  const button = inputs.map((input) => buttons.get(input)).findLast((clicked) => clicked !== undefined);
  // The second click of a double click.
  return !button || button === buttons.get(repeated) ? null : button;
}

function keepDrops(kept: EarlyInput): void {
  const { signal } = kept.ending;
  const copies = new WeakSet<Event>();
  // Without this, the browser sends no drop event. If the page changes below the files, it only sends `dragenter` before it.
  for (const type of ['dragenter', 'dragover']) addEventListener(type, (event) => event.preventDefault(), { signal });
  addEventListener(
    'drop',
    (event) => {
      if (event.defaultPrevented || copies.has(event)) return;
      const { clientX, clientY } = event;
      const dataTransfer = copyTransfer(event.dataTransfer);
      const copy = new DragEvent('drop', { bubbles: true, cancelable: true, clientX, clientY, dataTransfer });
      copies.add(copy);
      keep(kept, { type: 'drop', event: copy });
      event.preventDefault();
    },
    { signal },
  );
}

/**
 * Some editors take the focus when they show a document, seconds after the user has begun to type a title. This returns
 * the focus to the text field that the user clicked or typed into last. Otherwise, the rest of the title would replace
 * the value of a cell. Works until the returned function is called.
 */
export function keepFocusOfTextFields(editor: HTMLElement): () => void {
  const ending = new AbortController();
  const { signal } = ending;
  let used: EventTarget | null = document.activeElement;
  const noteUse = (event: Event) => {
    const isLeaving = event instanceof KeyboardEvent && LEAVING_KEYS.includes(event.key);
    used = isLeaving ? null : event.target;
  };
  addEventListener('pointerdown', noteUse, { capture: true, signal });
  addEventListener('keydown', noteUse, { capture: true, signal });
  editor.addEventListener(
    'focusin',
    ({ relatedTarget: field }) => {
      const isTextField = field instanceof HTMLInputElement || field instanceof HTMLTextAreaElement;
      if (!isTextField || field !== used || field === early?.field || editor.contains(field)) return;
      // The editor must first handle this event. Otherwise, it would not notice that it has lost the focus again.
      queueMicrotask(() => field.focus({ preventScroll: true }));
    },
    { signal },
  );
  return () => ending.abort();
}

function endEarlyInput(): readonly KeptInput[] {
  if (!early) return [];
  const { field, inputs, ending } = early;
  early = null;
  ending.abort();
  field.remove();
  return inputs;
}

/** Call it if the document can't be edited. Also used if it was not opened, or left before it was ready. */
export function dropEarlyInput(address = location.href): void {
  const inputs = endEarlyInput();
  const count = inputs.flatMap(filesOf).length;
  if (count > 0) addToast({ type: 'warning', message: i18n.t('common:filesNotAdded', { count }), duration: 0 });
  // Not `lettersOf`, which ends at the first click or Tab: the user may have filled in several cells.
  const typed = inputs.filter(isTyped);
  const hasText = TEXT_DOCUMENTS.includes(placeIn(address).route) ? /\S/.test(textOf(typed)) : isWord(typed);
  const message = i18n.t('common:textNotAdded');
  if (hasText) addToast({ type: 'warning', message, duration: 0, replaceKey: 'text-not-added' });
}

const placeIn = (address: string) => placeOf(URL.parse(address)?.hash ?? '');

function documentIn(address: string): string | null {
  const { route, params } = placeIn(address);
  const [id = '', ...others] = DOCUMENTS[route] ?? [];
  return params[id] ? [route, params[id], ...others.map((name) => params[name])].join(' ') : null;
}

async function untilPause(kept: EarlyInput): Promise<void> {
  const restMs = () => kept.lastInputAt + TYPING_PAUSE_MS - performance.now();
  // While the page was busy, no input arrived. The short pause lets it arrive before we conclude that there was none.
  do await pause(Math.max(restMs(), ARRIVAL_MS));
  while (restMs() > 0);
}

const isPressed = ({ pressedAt }: EarlyInput) => performance.now() - pressedAt < LONGEST_PRESS_MS;

const isText = (input: KeptInput | undefined): input is ComposedText => input?.type === 'text';

/** Returns true for keys and texts that are typed into a text, and false for shortcuts and clicks. */
const isTyped = (input: KeptInput): input is RepeatedKey | ComposedText =>
  isText(input) ||
  (input.type === 'key' &&
    (input.modifiers & ~SHIFT) === 0 &&
    (input.key.length === 1 || ['Enter', 'Backspace'].includes(input.key)));

/** Returns the keys and texts at the start, up to the first shortcut or click. */
function lettersOf(inputs: readonly KeptInput[]): readonly (RepeatedKey | ComposedText)[] {
  const end = inputs.findIndex((input) => !isTyped(input));
  return inputs.slice(0, end === -1 ? undefined : end).filter(isTyped);
}

/** Returns the letters at the start, up to the first key with another effect. */
function plainLettersOf(inputs: readonly KeptInput[]): readonly (RepeatedKey | ComposedText)[] {
  const letters = lettersOf(inputs);
  const end = letters.findIndex((input) => !isText(input) && input.key.length > 1);
  return letters.slice(0, end === -1 ? undefined : end);
}

/** Users may also press one shortcut again and again until it works, or two in a row. */
function isWord(letters: readonly (RepeatedKey | ComposedText)[]): boolean {
  if (letters.some((input) => isText(input) && input.keys.length === 0)) return true;
  const keys = letters.flatMap((input) => (isText(input) ? input.keys : input)).filter(({ key }) => /^\S$/.test(key));
  return keys.length > 2 && new Set(keys.map(({ code }) => code)).size > 1;
}

function textOf(letters: readonly (RepeatedKey | ComposedText)[]): string {
  return letters.reduce((text, input) => {
    if (isText(input)) return text + input.text;
    if (input.key === 'Backspace') return text.slice(0, -1);
    return text + (input.key === 'Enter' ? '\n' : input.key);
  }, '');
}

const modifiersOf = ({ altKey, ctrlKey, metaKey, shiftKey }: KeyboardEvent | MouseEvent) =>
  Number(altKey) + 2 * Number(ctrlKey) + 4 * Number(metaKey) + SHIFT * Number(shiftKey);

function keyOf(event: KeyboardEvent): RepeatedKey {
  const { key, code, keyCode } = event;
  return { type: 'key', key, code, keyCode, modifiers: modifiersOf(event) };
}

/** The input method hides the letter, so the shortcut is identified by its position on the keyboard. */
function composedKeyOf(event: KeyboardEvent): RepeatedKey {
  const letter = /^(?:Key|Digit)(.)$/.exec(event.code)?.[1] ?? '';
  return { ...keyOf(event), key: letter.toLowerCase(), keyCode: letter.charCodeAt(0) || 0 };
}

const isComposed = ({ isComposing, key }: KeyboardEvent) => isComposing || key === 'Process';

const isLetter = ({ key, ctrlKey, metaKey, altKey }: KeyboardEvent) =>
  (key === 'Process' || (key.length === 1 && key !== ' ')) && !ctrlKey && !metaKey && !altKey;

const filesOf = (input: KeptInput): readonly File[] =>
  input.type === 'drop' ? [...(input.event.dataTransfer?.files ?? [])] : [];

/** The browser clears the data after the event. */
function copyTransfer(transfer: DataTransfer | null): DataTransfer {
  const copy = new DataTransfer();
  for (const type of transfer?.types ?? []) if (type !== 'Files') copy.setData(type, transfer?.getData(type) ?? '');
  for (const file of transfer?.files ?? []) copy.items.add(file);
  return copy;
}
