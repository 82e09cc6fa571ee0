// @vitest-environment jsdom
import { beforeEach, expect, test, vi } from 'vitest';
import type { RepeatedInput } from '../../../shared/channels/window.ts';
import { addToast } from '../../ui/index.ts';
import { followWorkArea } from '../../ui/workArea.ts';
import {
  followOpenedDocuments,
  keepFocusOfTextFields,
  keepInputOf,
  keepInputWhile,
  keepShortcut,
  repeatEarlyInput,
  repeatEarlyLine,
} from './earlyInput.ts';

// Vitest moves `vi.mock` calls above the imports, so `earlyInput.ts` gets this mock, and the tests
// can count the toasts.
vi.mock('../../ui/index.ts', () => ({ addToast: vi.fn() }));

/** What the browser was asked to repeat, and where the focus was. */
const repeated: string[] = [];
/**
 * Lets a test act as the user in the middle of a repetition: it runs after the input has been
 * recorded, but before the repeated key arrives.
 */
const hearRepeated = vi.fn<(input: RepeatedInput) => void>();
// Plays the browser that repeats the input. A key comes back as a `keydown` event on the focused
// element, with Ctrl if `modifiers` is 2. A click is recorded but sends no mouse events, so a test
// that needs its effect, such as a moved focus, has to cause it in `hearRepeated`.
vi.mock('../../bridge/index.ts', () => ({
  invokeMain: async (_channel: string, input: RepeatedInput) => {
    repeated.push(`${document.activeElement?.tagName} ${input.type === 'key' ? input.key : input.x}`);
    hearRepeated(input);
    if (input.type === 'key') sendKey(input.key, input.code, input.modifiers === 2);
  },
}));

// Text that is inserted directly is marked with "at once", to tell it from keys that are repeated
// one by one. No field changes its value.
document.execCommand = (_command, _hasDialog, text) => {
  repeated.push(`${document.activeElement?.tagName} ${text} at once`);
  return true;
};

class FileDrop extends MouseEvent {
  readonly dataTransfer: { types: string[]; files: File[] };
  constructor(type: string, { dataTransfer, ...init }: MouseEventInit & { dataTransfer: FileDrop['dataTransfer'] }) {
    super(type, init);
    this.dataTransfer = dataTransfer;
  }
}
/**
 * Has no `getData` or `setData`. That is enough here, because "Files" is the one type in these
 * drops and `copyTransfer` skips it.
 */
class Transfer {
  types = ['Files'];
  files: File[] = [];
  items = { add: (file: File) => this.files.push(file) };
}
// `keepDrops` and `copyTransfer` look up these globals when a drop happens, so it is early enough
// to set them after the import.
vi.stubGlobal('DragEvent', FileDrop);
vi.stubGlobal('DataTransfer', Transfer);

const photo = new File(['x'], 'oak.png');
const drop = (target: Element) =>
  target.dispatchEvent(
    new FileDrop('drop', { bubbles: true, cancelable: true, dataTransfer: { types: ['Files'], files: [photo] } }),
  );
/**
 * The `hashchange` event comes in a later task than the new hash. The timeout lets its listener
 * run first, so that the input is already being kept, or has been dropped, when this resolves.
 * With an unchanged hash, it just waits.
 */
const open = async (hash: string) => {
  location.hash = hash;
  await vi.waitFor(() => expect(location.hash).toBe(hash));
  await new Promise((resolve) => setTimeout(resolve));
};
/**
 * Like real keys, these go to whatever has the focus at that moment. The listeners on the window
 * still see them first.
 */
function sendKey(key: string, code: string, ctrlKey = false): void {
  const options = { key, code, ctrlKey, bubbles: true, cancelable: true };
  document.activeElement?.dispatchEvent(new KeyboardEvent('keydown', options));
}
function press(...keys: string[]): void {
  // Small letters get the code of their key, for example "KeyT" for "t". Other keys use their name
  // as the code, so "1" has the code "1".
  for (const key of keys) sendKey(key, /^[a-z]$/.test(key) ? `Key${key.toUpperCase()}` : key);
}
/** `detail` is 2 for the second click of a double click. */
function click(target: Element, clientX: number, detail = 1): void {
  const send = (type: string) =>
    target.dispatchEvent(new MouseEvent(type, { bubbles: true, cancelable: true, clientX, detail }));
  // Like the browser, which leaves these events out if the page has canceled the first one.
  if (send('pointerdown')) for (const type of ['mousedown', 'mouseup']) send(type);
  send('click');
}
/** Types with an input method, which replaces the keys with "Process". */
function compose(text: string, code: string): void {
  // The field is read before the key is sent. If that key moves the focus to the hidden field, the
  // text would still go into the old one. Tests in which an editor or title has the focus
  // therefore press "Process" first.
  const field = document.activeElement as HTMLTextAreaElement;
  field.dispatchEvent(new KeyboardEvent('keydown', { key: 'Process', code, bubbles: true }));
  field.dispatchEvent(new Event('compositionstart'));
  field.value = text;
  field.dispatchEvent(new Event('compositionend'));
}

/**
 * Functions instead of constants, because the body is filled again before each test, and one test
 * replaces the section.
 */
const main = () => document.querySelector('main') as HTMLElement;
const section = () => document.querySelector('section') as HTMLElement;

// Registered once for all tests, since the listener for `hashchange` stays on the window.
followOpenedDocuments();
// Going home comes first: it drops what the previous test has left, which can show a toast that
// must not count here. It also makes the next `open` a real change, even to the document of the
// previous test.
beforeEach(async () => {
  await open('#/home');
  vi.mocked(addToast).mockClear();
  hearRepeated.mockReset();
  repeated.length = 0;
  // The section plays the editor. It needs the `tabindex` to be able to take the focus.
  document.body.innerHTML = '<main></main><section tabindex="-1"></section>';
});

/** Returns the names of the files that the editor receives when it is ready. */
async function received(): Promise<string[]> {
  const names: string[] = [];
  section().addEventListener('drop', (event) =>
    names.push(...[...(event.dataTransfer?.files ?? [])].map((f) => f.name)),
  );
  await repeatEarlyInput(section());
  return names;
}

test('repeats keys, clicks and drops in the order in which they happened', async () => {
  await open('#/board?id=a');
  press('t');
  click(main(), 40);
  press('h', 'i', 'Enter');
  drop(main());
  section().addEventListener('drop', () => repeated.push('drop'));
  // The user goes on typing while the editor receives the first keys.
  hearRepeated.mockImplementationOnce(() => press('x'));
  await repeatEarlyInput(section());
  // "x" is pressed during "t", but it joins the end of the queue and so comes after the drop.
  expect(repeated).toEqual(['SECTION t', 'SECTION 40', 'SECTION h', 'SECTION i', 'SECTION Enter', 'drop', 'SECTION x']);
  expect(document.querySelector('textarea')).toBeNull();
});

test('keeps the order of Ctrl+Down and Down if the user presses the second one while the first is repeated', async () => {
  await open('#/sheets?id=a&sheet=b');
  const received: string[] = [];
  section().addEventListener('keydown', ({ key, ctrlKey }) => received.push(`${ctrlKey ? 'Ctrl+' : ''}${key}`));
  sendKey('ArrowDown', 'ArrowDown', true);
  // Both presses have the same key and code, and differ only in their modifiers, 2 and 0. If the
  // plain one were taken for the repeated one, it would reach the section first.
  hearRepeated.mockImplementationOnce(() => press('ArrowDown'));
  await repeatEarlyInput(section());
  expect(received).toEqual(['Ctrl+ArrowDown', 'ArrowDown']);
});

test.each([
  ['earlier', ['search', 'document']],
  ['later, because the window has started with the document', ['document', 'search']],
])('writes into the document before the shortcut of the search, which was shown %s', async (_case, order) => {
  const search = document.body.appendChild(document.createElement('input'));
  const ending = new AbortController();
  // `keepShortcut` returns true for the user's own press, so the focus stays. For the repeated
  // press it returns false, and the focus moves to the search after "h" and "i" have arrived.
  const focusSearch = (event: KeyboardEvent) => event.ctrlKey && !keepShortcut(event) && search.focus();
  // The order decides whose capturing listener on the window runs first. In both cases, the
  // shortcut must be kept exactly once.
  for (const shown of order) {
    if (shown === 'document') await open('#/board?id=a');
    else addEventListener('keydown', focusSearch, { capture: true, signal: ending.signal });
  }
  press('h', 'i');
  sendKey('k', 'KeyK', true);
  press('o');
  await repeatEarlyInput(section());
  expect(repeated).toEqual(['SECTION h', 'SECTION i', 'SECTION k', 'INPUT o']);
  ending.abort();
});

test('keeps the digits before a Korean unit that the user types while the cells become ready', async () => {
  await open('#/sheets?id=a&sheet=b');
  const cell = section().appendChild(document.createElement('textarea'));
  press('1', '2');
  // After 50 ms, the editor still waits for a pause of 400 ms since the last digit, because a text
  // field has the focus. The new syllable thus joins the queue behind "1" and "2".
  setTimeout(() => {
    // Moves the focus from the cell to the hidden field, in which the syllable is then composed.
    press('Process');
    compose('개', 'KeyR');
  }, 50);
  await repeatEarlyInput(section(), { focus: () => cell.focus() });
  expect(repeated).toEqual(['TEXTAREA 1', 'TEXTAREA 2', 'TEXTAREA 개 at once']);
});

test('keeps a click on the title and the new title until the editor has received the cells', async () => {
  await open('#/sheets?id=a&sheet=b');
  document.body.insertAdjacentHTML('beforeend', '<input>');
  const title = document.querySelector('input') as HTMLInputElement;
  // Tab is kept here because "a" is already waiting. As the first key, it would be left to the
  // page.
  press('a', 'Tab', 'b');
  hearRepeated.mockImplementationOnce(() => {
    click(title, 40);
    press('c');
  });
  // The implementation above is used for the first call, and this one for the later ones. It opens
  // the title when the click on it is repeated, so "c" finds the focus there.
  hearRepeated.mockImplementation((input) => input.type === 'click' && title.focus());
  await repeatEarlyInput(section());
  expect(repeated).toEqual(['SECTION a', 'SECTION Tab', 'SECTION b', 'SECTION 40', 'INPUT c']);
});

test('keeps a click on "Done" until the editor has received the cells, but not while it is still loading', async () => {
  await open('#/sheets?id=a&sheet=b');
  const done = document.body.appendChild(document.createElement('button'));
  const onClick = vi.fn();
  done.addEventListener('click', onClick);
  press('a', 'Tab', 'b');
  hearRepeated.mockImplementationOnce(() => {
    click(main(), 20);
    click(done, 40);
  });
  // `whenReady` runs before each input, and the editor counts as loading until it resolves. The
  // click at 10 therefore reaches the button. The one at 40 comes while "a" is repeated, so it has
  // to wait. It does not add to `onClick`, because the mock sends no mouse events.
  await repeatEarlyInput(section(), { whenReady: async () => repeated.length === 0 && click(done, 10) });
  expect(onClick).toHaveBeenCalledOnce();
  expect(repeated).toEqual(['SECTION a', 'SECTION Tab', 'SECTION b', 'SECTION 20', 'SECTION 40']);
});

test('opens the project that the user clicked last, although an earlier click on "Back to board" had to wait', async () => {
  await open('#/slides?id=a&document=b');
  const back = document.body.appendChild(document.createElement('button'));
  const tab = document.body.appendChild(document.createElement('button'));
  tab.addEventListener('click', () => {
    location.hash = '#/board?id=villa';
  });
  press('v');
  // The click on `back` is kept during "v". The click on `tab` follows while the one on `back` is
  // being repeated, so it is still waiting when the page changes.
  hearRepeated.mockImplementation((input) => {
    if (input.type === 'key') click(back, 20);
    else {
      click(tab, 40);
      // Stands for the effect of the repeated click on `back`. The `hashchange` listener then
      // drops the old input and clicks `tab` itself, which is why 40 is missing in `repeated`.
      location.hash = '#/board?id=a';
    }
  });
  await repeatEarlyInput(section());
  expect(location.hash).toBe('#/board?id=villa');
  expect(repeated).toEqual(['SECTION v', 'SECTION 20']);
});

test('does not click where the user releases a press that was dragged off a button to cancel it', async () => {
  await open('#/sheets?id=a&sheet=b');
  const done = document.body.appendChild(document.createElement('button'));
  press('a', 'Tab', 'b');
  hearRepeated.mockImplementationOnce(() => {
    for (const type of ['pointerdown', 'mousedown']) done.dispatchEvent(new MouseEvent(type, { bubbles: true }));
    // The click ends on the body, which is not inside the pressed button, so it is not kept. These
    // events don't bubble, but the capturing listeners on the window hear them anyway.
    for (const type of ['mouseup', 'click']) document.body.dispatchEvent(new MouseEvent(type, { clientX: 40 }));
  });
  await repeatEarlyInput(section());
  expect(repeated).toEqual(['SECTION a', 'SECTION Tab', 'SECTION b']);
});

test('writes the rest of a Korean title into the title if the user goes on while its start is repeated', async () => {
  await open('#/sheets?id=a&sheet=b');
  const title = document.body.appendChild(document.createElement('input'));
  // A read-only field doesn't count as an owner of clicks, so the click on it is kept for the
  // editor.
  title.readOnly = true;
  click(title, 40);
  compose('한', 'KeyG');
  compose('빛', 'KeyQ');
  title.readOnly = false;
  hearRepeated.mockImplementation((input) => {
    if (input.type !== 'click') return;
    title.focus();
    // After a repeated click, 50 ms pass, and then at least 30 ms more because a composed text is
    // waiting. At 55 ms, the title has the focus but "한" is not yet inserted. The title must get
    // the focus back after the last syllable, not the section.
    setTimeout(() => {
      press('Process');
      compose('집', 'KeyW');
    }, 55);
  });
  await repeatEarlyInput(section());
  expect(repeated).toEqual(['SECTION 40', 'INPUT 한 at once', 'INPUT 빛 at once', 'INPUT 집 at once']);
});

test.each(['before', 'after'])('repeats a click if the editor is ready %s the button is released', async (order) => {
  await open('#/board?id=a');
  const send = (type: string) =>
    main().dispatchEvent(new MouseEvent(type, { bubbles: true, cancelable: true, clientX: 40 }));
  const release = () => ['mouseup', 'click'].map(send);
  send('mousedown');
  if (order === 'after') release();
  // Not awaited, because the button may have to be released while this runs. A press can still
  // become a click for 500 ms, so 50 ms later the run is waiting for it, although the queue is
  // empty.
  const ended = repeatEarlyInput(section());
  await new Promise((resolve) => setTimeout(resolve, 50));
  if (order === 'before') release();
  await ended;
  expect(repeated).toEqual(['SECTION 40']);
});

test('leaves clicks on buttons to the page', async () => {
  await open('#/board?id=a');
  const button = main().appendChild(document.createElement('button'));
  const onClick = vi.fn();
  button.addEventListener('click', onClick);
  click(button, 10);
  await repeatEarlyInput(section());
  expect(onClick).toHaveBeenCalledOnce();
  expect(repeated).toEqual([]);
});

test('ignores the second click of a double click on the link that opens the document', async () => {
  await open('#/board?id=a');
  // No press came before this one, so a count of 2 marks it as the rest of a double click on a
  // link. The click at 40 with a count of 2 follows a kept press and is kept, too.
  click(main(), 10, 2);
  click(main(), 40, 1);
  click(main(), 40, 2);
  await repeatEarlyInput(section());
  expect(hearRepeated.mock.calls).toMatchObject([[{ x: 40, clickCount: 1 }], [{ x: 40, clickCount: 2 }]]);
});

test('keeps clicks and keys away from a visible editor until it is ready', async () => {
  await open('#/sheets?id=a&sheet=b');
  keepInputOf(section());
  const onInput = vi.fn();
  for (const type of ['mousedown', 'keydown']) section().addEventListener(type, onInput);
  // Plays an editor that takes the focus too early. The `focusin` listener returns it to the
  // hidden field.
  section().focus();
  press('a');
  click(section(), 70);
  press('b');
  expect(onInput).not.toHaveBeenCalled();
  const ready = Promise.withResolvers<void>();
  const ended = repeatEarlyInput(section(), { whenReady: () => ready.promise });
  expect(repeated).toEqual([]);
  ready.resolve();
  await ended;
  expect(repeated).toEqual(['SECTION a', 'SECTION 70', 'SECTION b']);
});

test('repeats a shape that the user has drawn on a canvas before it was ready', async () => {
  await open('#/slides?id=a&document=b');
  keepInputOf(section(), section());
  const send = (type: string, clientX: number) =>
    section().dispatchEvent(new MouseEvent(type, { bubbles: true, cancelable: true, clientX, buttons: 1 }));
  send('mousedown', 10);
  send('pointermove', 50);
  // Starts in the middle of the drag. A press on the canvas has no time limit, so the run waits
  // until the button is released.
  const ended = repeatEarlyInput(section());
  for (const type of ['mouseup', 'click']) send(type, 90);
  await ended;
  // The click ends 80 px from the press, far more than the 4 px of a click. It is kept as a drag
  // that starts at 10, with the move to 50 and the release at 90 as its path.
  expect(hearRepeated.mock.calls).toMatchObject([[{ x: 10, path: [{ x: 50 }, { x: 90 }] }]]);
});

test.each([
  { typed: 'a word', act: () => press('o', 'a', 'k', 'x', 'Backspace'), words: ['oak'], keys: [] },
  { typed: 'a shortcut', act: () => press('t'), words: [], keys: ['SECTION t'] },
  { typed: 'a shortcut of an input method', act: () => compose('ㅅ', 'KeyT'), words: [], keys: ['SECTION t'] },
])('tells words from shortcuts in an editor that has both: $typed', async ({ act, words, keys }) => {
  await open('#/board?id=a');
  act();
  const typed: string[] = [];
  await repeatEarlyInput(section(), { typeWords: (text) => typed.push(text) });
  // "oakx" has four letters on different keys, which makes it a word, and Backspace removes the
  // "x". A single "t" is no word. The composed "ㅅ" is none either, so its key "KeyT" is repeated
  // as "t".
  expect([typed, repeated]).toEqual([words, keys]);
});

test.each([
  { key: 'a', focused: 'INPUT' },
  { key: 'Tab', focused: 'SECTION' },
])('leaves the focus in $focused if an editor takes it after the key $key in a title', async ({ key, focused }) => {
  const title = document.body.appendChild(document.createElement('input'));
  const stop = keepFocusOfTextFields(section());
  title.focus();
  // This key marks the title as the field in use. Tab clears the mark instead, because the user is
  // leaving the field, so the section may keep the focus.
  title.dispatchEvent(new KeyboardEvent('keydown', { key, bubbles: true }));
  section().focus();
  // The focus returns in a microtask, after the editor has handled its own `focusin` event.
  await Promise.resolve();
  expect(document.activeElement?.tagName).toBe(focused);
  stop();
});

test('writes the first line into the title, although the text is ready before it is complete', async () => {
  await open('#/pages?id=a&page=b');
  const title = document.body.appendChild(document.createElement('input'));
  compose('현장', 'KeyG');
  press(' ', '2');
  const isTitleOpen = repeatEarlyLine(title);
  // Makes the section count as a text field. Otherwise, "o" would be repeated as a key instead of
  // being inserted.
  section().setAttribute('contenteditable', 'true');
  // Starts while the title is still being filled, and has to wait for that line to end.
  const ended = repeatEarlyInput(section(), { isPlainText: true });
  press('Enter', 'o');
  expect(await isTitleOpen).toBe(false);
  await ended;
  // Enter appears nowhere: it ends the line and is taken out of the queue. What follows it belongs
  // to the section.
  expect(repeated).toEqual(['INPUT 현장 at once', 'INPUT   at once', 'INPUT 2 at once', 'SECTION o at once']);
});
test('keeps a drop during the creation for the created document only', async () => {
  await keepInputWhile(async () => {
    drop(document.querySelector('main') as Element);
    location.hash = '#/board?id=new';
  });
  // The hash is already set, so this just waits for its `hashchange` event. The creation has ended
  // by then, but it is still counted until a later task, which tells the listener that the input
  // is for this document.
  await open('#/board?id=new');
  expect(await received()).toEqual(['oak.png']);

  await open('#/board?id=b');
  drop(document.querySelector('main') as Element);
  await open('#/board?id=c');
  // The one toast is for the drop on "b". No creation was running when the user went on to "c", so
  // the file was not meant for that document.
  expect(addToast).toHaveBeenCalledTimes(1);
  expect(await received()).toEqual([]);
});

test.each(['page', 'card of another project'])(
  'keeps a click on the %s during the creation if it follows the shortcut of a tool',
  async (place) => {
    const card = main().appendChild(document.createElement('a'));
    card.href = '#/board?id=other';
    await keepInputWhile(async () => {
      // Nothing has been typed yet, so this click belongs to the visible page and is not kept.
      // After "t", a click belongs to the chosen tool.
      click(main(), 20);
      press('t');
      click(place === 'page' ? main() : card, 40);
      press('o');
      // The click on the card was canceled, so its link has not been followed.
      expect(location.hash).toBe('#/home');
      location.hash = '#/board?id=new';
    });
    await open('#/board?id=new');
    await repeatEarlyInput(section());
    expect(repeated).toEqual(['SECTION t', 'SECTION 40', 'SECTION o']);
  },
);

test('keeps a text for a copy that is being created out of the open document', async () => {
  const canvas = main().appendChild(document.createElement('canvas'));
  const leaveWorkArea = followWorkArea(main());
  const reached = vi.fn();
  canvas.addEventListener('pointerdown', reached);
  await keepInputWhile(async () => {
    press('t');
    // Because "t" is waiting, this click in the work area is stopped at the window and never
    // reaches the open canvas.
    click(canvas, 40);
    press('o');
    location.hash = '#/slides?document=copy';
  });
  leaveWorkArea();
  await open('#/slides?document=copy');
  expect(reached).not.toHaveBeenCalled();
  await repeatEarlyInput(section());
  expect(repeated).toEqual(['SECTION t', 'SECTION 40', 'SECTION o']);
});

test('does not add a drop for a new document to another one that the user opens before', async () => {
  const created = Promise.withResolvers<void>();
  const creation = keepInputWhile(() => created.promise);
  drop(document.querySelector('main') as Element);
  // The creation is still unfinished, so this change of the address must come from the user. The
  // file is dropped with a toast.
  await open('#/board?id=b');
  expect(addToast).toHaveBeenCalledTimes(1);
  created.resolve();
  await creation;
  expect(await received()).toEqual([]);
});

test('keeps keys for the created document out of the open one, unless the user clicks into it again', async () => {
  // Hides the helper of the same name: in this test, `open` is the element of the open document.
  const open = document.querySelector('section') as HTMLElement;
  const leaveWorkArea = followWorkArea(open);
  const focused: (string | undefined)[] = [];
  const creation = keepInputWhile(async () => {
    // A closed menu returns the focus.
    open.focus();
    focused.push(document.activeElement?.tagName);
    // Nothing has been typed for the new document, so this press shows that the user goes on
    // working in the old one. From then on, it may have the focus.
    open.dispatchEvent(new MouseEvent('pointerdown', { bubbles: true }));
    open.focus();
    focused.push(document.activeElement?.tagName);
    throw new Error('offline');
  });
  await expect(creation).rejects.toThrow('offline');
  leaveWorkArea();
  expect(focused).toEqual(['TEXTAREA', 'SECTION']);
});

test('repeats the input in a new editor if the first one was removed before it was ready', async () => {
  await open('#/sheets?id=a&sheet=b');
  keepInputOf(section());
  // This run never ends, because its editor never becomes ready.
  void repeatEarlyInput(section(), { whenReady: () => new Promise(() => {}) });
  // Lets the first run register its section as the receiver. The second run may take over only
  // because that section is no longer connected.
  await Promise.resolve();
  section().replaceWith(section().cloneNode());
  keepInputOf(section());
  press('7');
  await repeatEarlyInput(section());
  expect(repeated).toEqual(['SECTION 7']);
});

test('keeps a drop for the next document while the previous editor still waits for a pause in typing', async () => {
  await open('#/board?id=a');
  document.querySelector('textarea')?.dispatchEvent(new Event('compositionstart'));
  const previous = received();
  await open('#/board?id=b');
  drop(document.querySelector('main') as Element);
  // Must be checked before the next call of `received`. Both listen on the same section, so the
  // later drop would be added to this list, too.
  expect(await previous).toEqual([]);
  expect(await received()).toEqual(['oak.png']);
});

test('tells the user if a typed text is lost because the document was left before it was ready', async () => {
  // On a board, a single "v" is a shortcut, while "oak" is a word. In a sheet, any visible
  // character counts: "5" and Backspace leave nothing, but "12", Tab and "30" leave text, although
  // Tab itself is not a letter.
  for (const [address, keys, toasts] of [
    ['#/board?id=a', ['v'], 0],
    ['#/board?id=a', ['o', 'a', 'k'], 1],
    ['#/sheets?sheet=a', ['5', 'Enter'], 1],
    ['#/sheets?sheet=a', ['5', 'Backspace'], 0],
    ['#/sheets?sheet=a', ['1', '2', 'Tab', '3', '0'], 1],
  ] as const) {
    vi.mocked(addToast).mockClear();
    await open(address);
    // Puts a click at the start of the queue, which must not hide the text behind it.
    click(document.querySelector('main') as Element, 5);
    press(...keys);
    // The address has already changed when the input is dropped, so the old one decides whether
    // the rule for sheets or for boards applies.
    await open('#/home');
    expect(addToast).toHaveBeenCalledTimes(toasts);
  }
});

test('lets Tab reach the buttons of a document that could not be opened', async () => {
  await open('#/board?id=a');
  // It has to be cancelable, or `defaultPrevented` would be false in any case.
  const tab = new KeyboardEvent('keydown', { key: 'Tab', bubbles: true, cancelable: true });
  document.querySelector('textarea')?.dispatchEvent(tab);
  expect(tab.defaultPrevented).toBe(false);
});

test('keeps nothing that the visible page has handled, and tells the user if the creation fails', async () => {
  const main = document.querySelector('main') as Element;
  // The listener that keeps drops is on the window and runs after this one, so it sees that the
  // page has handled the event.
  main.addEventListener('drop', (event) => event.preventDefault(), { once: true });
  const creation = keepInputWhile(async () => {
    drop(main);
    throw new Error('offline');
  });
  await expect(creation).rejects.toThrow('offline');
  // The input of a failed creation is dropped in a timeout, which was set before this one and so
  // runs first.
  await new Promise((resolve) => setTimeout(resolve));
  expect(addToast).not.toHaveBeenCalled();
  for (const page of ['#/home', '#/project?id=a']) {
    vi.mocked(addToast).mockClear();
    const failing = keepInputWhile(async () => {
      // Neither address names a document, so the change between them leaves the waiting input
      // alone. It is dropped when the creation fails, because no document has opened since it
      // began.
      await open(page);
      drop(main);
      throw new Error('offline');
    });
    await expect(failing).rejects.toThrow('offline');
    await new Promise((resolve) => setTimeout(resolve));
    expect(addToast).toHaveBeenCalledTimes(1);
  }
});
