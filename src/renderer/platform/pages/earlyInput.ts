/**
 * Keeps what the user types, pastes and drops while an editor is still opening, and repeats it when the editor is ready.
 * Without this, photos that are dropped right after "New project" and the first letters of a new page would be lost.
 */
import { i18n } from '../../locales/index.ts';
import { addToast } from '../../ui/index.ts';
import { workArea } from '../../ui/workArea.ts';
import { placeOf } from './navigation.ts';

interface EarlyInput {
  /** Receives the focus, because an input method composes Korean letters only in a text field. */
  field: HTMLTextAreaElement;
  isComposing: boolean;
  /** Set while the first line waits to be moved to its own field. */
  lineMove?: Promise<void>;
  /** Copies of the events, in their order. */
  events: Event[];
  ending: AbortController;
}

/** The parameters that name the document of an editor. Nobody can type or drop anything on other pages. */
const DOCUMENTS: Readonly<Record<string, readonly string[]>> = {
  board: ['id', 'canvas'],
  pages: ['page'],
  sheets: ['sheet'],
  slides: ['document'],
};
/** Elements that need their keys themselves. */
const KEY_OWNERS = 'input, textarea, select, [contenteditable="true"], [role="dialog"], [role="menu"]';
/** After this pause, a Korean syllable is complete. Moving the focus earlier would split it. */
const TYPING_PAUSE_MS = 400;
const TEXT_COMPLETE = 'textcomplete';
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
    if (creations === unfinished || !opened) dropEarlyInput();
    if (opened) keepEarlyInput();
  });
}

/** Keeps the input while a document is created that opens afterwards. */
export async function keepInputWhile<Result>(create: () => Promise<Result>): Promise<Result> {
  const { hash } = location;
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
      if (location.hash !== hash) return;
      dropEarlyInput();
      if (document.activeElement === document.body) left?.focus({ preventScroll: true });
    });
  }
}

/**
 * Moves the first line to a text field that is ready before the editor, and focuses it. Returns false if the user has
 * already left this line with Enter, so that the next letters belong to the editor.
 */
export async function moveEarlyLine(target: HTMLTextAreaElement): Promise<boolean> {
  const kept = early;
  if (kept) {
    kept.lineMove = untilComposed(kept);
    await kept.lineMove;
  }
  // The user may have opened another document in the meantime.
  const field = kept === early ? kept?.field : null;
  const [line = '', ...others] = field?.value.split('\n') ?? [];
  target.focus();
  if (line) document.execCommand('insertText', false, line);
  if (!field) return true;
  field.value = others.join('\n');
  if (others.length === 0) return true;
  field.focus({ preventScroll: true });
  return false;
}

interface RepeatOptions {
  /** Enters typed text. Without it, an editor that is no text field receives the keys, for its shortcuts. */
  type?: ((text: string) => void) | null;
  /**
   * For an editor that has single letters as shortcuts. A word is a text: as shortcuts, they would choose a random
   * tool.
   */
  typeWords?: (text: string) => void;
  /** Set to false if nothing in the editor is ready for text. Only files are then repeated. */
  hasText?: boolean;
  /** Waits for a pause in typing. Set it if the next letter would replace the text, as in the cells of a sheet. */
  isWhole?: boolean;
  /** The time until pasted and dropped content can be placed, because the editor still moves its visible area. */
  placeDelayMs?: number;
}

/** Repeats the input in an editor that is ready. */
export async function repeatEarlyInput(
  editor: HTMLElement | null,
  {
    type = editor?.isContentEditable ? typeText : null,
    typeWords,
    hasText = true,
    isWhole = false,
    placeDelayMs = 0,
  }: RepeatOptions = {},
): Promise<void> {
  const kept = early;
  if (!kept || !editor) return;
  // Otherwise, the title would be written into the text, and what follows into the title.
  if (kept.lineMove) await kept.lineMove;
  // The rest of a word would otherwise be taken for shortcuts.
  const isText = isWhole || (typeWords !== undefined && isWord(kept.events));
  if (isText && kept.field.value) {
    // Some editors take the focus when they are ready. The next letters would then be separated from the first ones.
    const keepFocus = () => kept.field.focus({ preventScroll: true });
    editor.addEventListener('focusin', keepFocus, { signal: kept.ending.signal });
    if (editor.contains(document.activeElement)) keepFocus();
    await untilPause(kept.field);
  } else await untilComposed(kept);
  const ended = kept === early ? endEarlyInput() : null;
  if (!ended) return;
  const { text, hadFocus, events } = ended;
  // During the pause, the editor may have taken the focus itself.
  if (hasText && (hadFocus || (isText && text))) {
    editor.focus({ preventScroll: true });
    type?.(text);
  }
  const hasWords = typeWords && isWord(events);
  // The field also contains pasted text, which is inserted by its event.
  if (hasWords && !events.some((event) => event instanceof ClipboardEvent)) typeWords(text);
  for (const event of events) {
    if (hasWords && event instanceof KeyboardEvent) continue;
    const isInText = event instanceof KeyboardEvent || (event instanceof ClipboardEvent && filesOf(event).length === 0);
    if (type && isInText) continue;
    if (placeDelayMs && !(event instanceof KeyboardEvent)) setTimeout(() => editor.dispatchEvent(event), placeDelayMs);
    else editor.dispatchEvent(event);
  }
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
  const kept: EarlyInput = { field, isComposing: false, events: [], ending: new AbortController() };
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
  addEventListener('keydown', takeFocus, { capture: true, signal });
  // A closed menu returns the focus to the work area.
  addEventListener('focusin', ({ target }) => isLeft(target) && takeFocus(), { signal });
  // The user goes on working there while the document is created.
  addEventListener(
    'pointerdown',
    ({ target }) => {
      if (isLeft(target)) isLeaving = false;
    },
    { capture: true, signal },
  );
  // After a text, Tab leads to the next cell of a sheet. Without one, it must still reach the buttons of the page.
  field.addEventListener('keydown', (event) => {
    if (event.key !== 'Tab' || !field.value) return;
    event.preventDefault();
    field.setRangeText('\t', field.selectionStart, field.selectionEnd, 'end');
  });
  field.addEventListener('compositionstart', () => {
    kept.isComposing = true;
  });
  field.addEventListener('compositionend', () => {
    kept.isComposing = false;
  });

  // The page that is still visible comes first: what it has handled is not kept.
  const keep = (event: Event, copy: () => Event) => {
    if (!event.defaultPrevented) kept.events.push(copy());
  };
  const bubbling = { bubbles: true, cancelable: true };
  addEventListener(
    'keydown',
    (event) => event.target === field && keep(event, () => new KeyboardEvent('keydown', event)),
    { signal },
  );
  addEventListener(
    'paste',
    (event) => {
      const clipboardData = copyTransfer(event.clipboardData);
      if (event.target === field) keep(event, () => new ClipboardEvent('paste', { ...bubbling, clipboardData }));
    },
    { signal },
  );
  // Without this, the browser sends no drop event. If the page changes below the files, it only sends `dragenter` before it.
  for (const type of ['dragenter', 'dragover']) addEventListener(type, (event) => event.preventDefault(), { signal });
  addEventListener(
    'drop',
    (event) => {
      const { clientX, clientY } = event;
      const dataTransfer = copyTransfer(event.dataTransfer);
      keep(event, () => new DragEvent('drop', { ...bubbling, clientX, clientY, dataTransfer }));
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

function endEarlyInput(): { text: string; hadFocus: boolean; events: readonly Event[] } | null {
  if (!early) return null;
  const { field, events, ending } = early;
  early = null;
  ending.abort();
  const hadFocus = document.activeElement === field;
  field.remove();
  return { text: field.value, hadFocus, events };
}

/** Returns the length of the text that was typed until now. After the text was repeated, nothing belongs to it. */
export function earlyLength(): number {
  return early?.field.value.length ?? Infinity;
}

/** Call it when the user leaves the text, so that `repeatEarlyInput` doesn't wait for a pause in typing. */
export function completeEarlyText(): void {
  early?.field.dispatchEvent(new Event(TEXT_COMPLETE));
}

/** Call it if the document can't be edited. Also used if it was not opened, or left before it was ready. */
export function dropEarlyInput(): void {
  const count = endEarlyInput()?.events.flatMap(filesOf).length ?? 0;
  if (count > 0) addToast({ type: 'warning', message: i18n.t('common:filesNotAdded', { count }), duration: 0 });
}

function documentIn(address: string): string | null {
  const { route, params } = placeOf(URL.parse(address)?.hash ?? '');
  const [id = '', ...others] = DOCUMENTS[route] ?? [];
  return params[id] ? [route, params[id], ...others.map((name) => params[name])].join(' ') : null;
}

async function untilComposed({ field, isComposing }: EarlyInput): Promise<void> {
  if (isComposing) await untilPause(field);
}

async function untilPause(field: HTMLTextAreaElement): Promise<void> {
  const { promise, resolve } = Promise.withResolvers<void>();
  let pause = setTimeout(resolve, TYPING_PAUSE_MS);
  field.addEventListener(TEXT_COMPLETE, () => resolve());
  field.addEventListener('input', () => {
    clearTimeout(pause);
    pause = setTimeout(resolve, TYPING_PAUSE_MS);
  });
  await promise;
}

/** Users may also press one shortcut again and again until it works, or two in a row. */
function isWord(events: readonly Event[]): boolean {
  const letters = events.flatMap((event) => (event instanceof KeyboardEvent && isLetter(event) ? event.code : []));
  return letters.length > 2 && new Set(letters).size > 1;
}

function typeText(text: string): void {
  for (const [index, line] of text.split('\n').entries()) {
    const enter = { key: 'Enter', code: 'Enter', keyCode: 13, bubbles: true, cancelable: true };
    if (index > 0) document.activeElement?.dispatchEvent(new KeyboardEvent('keydown', enter));
    if (line) document.execCommand('insertText', false, line);
  }
}

const isLetter = ({ key, ctrlKey, metaKey, altKey }: KeyboardEvent) =>
  (key === 'Process' || (key.length === 1 && key !== ' ')) && !ctrlKey && !metaKey && !altKey;

function filesOf(event: Event): readonly File[] {
  if (event instanceof DragEvent) return [...(event.dataTransfer?.files ?? [])];
  return event instanceof ClipboardEvent ? [...(event.clipboardData?.files ?? [])] : [];
}

/** The browser clears the data after the event. */
export function copyTransfer(transfer: DataTransfer | null): DataTransfer {
  const copy = new DataTransfer();
  for (const type of transfer?.types ?? []) if (type !== 'Files') copy.setData(type, transfer?.getData(type) ?? '');
  for (const file of transfer?.files ?? []) copy.items.add(file);
  return copy;
}
