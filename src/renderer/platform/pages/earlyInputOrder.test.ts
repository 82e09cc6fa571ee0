// @vitest-environment jsdom
/**
 * Somebody types and clicks while an editor is loading and receives the earlier input. The browser delivers all events late,
 * but in their order. The text must be what was typed.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { pickFrom, seededRandom } from '../../../../tests/support/seededRandom.ts';
import { pause } from '../../../shared/async/pause.ts';
import type { RepeatedInput } from '../../../shared/channels/window.ts';
import { keepInputOf, repeatEarlyInput } from './earlyInput.ts';

const SEEDS = Number(process.env.TEST_SEEDS ?? 30);
const CLICK = '|';
const SPLIT = '/';
/** What the field shows after each key of a syllable. */
const SYLLABLES: [string[], ...string[][]] = [
  ['ㅈ', '지', '집'],
  ['ㅇ', '에'],
  ['ㅅ', '서'],
];

let random = Math.random;
let delivered: Promise<unknown> = Promise.resolve();
let composing: HTMLTextAreaElement | null = null;

vi.mock('../../ui/index.ts', () => ({ addToast: vi.fn() }));
vi.mock('../../bridge/index.ts', () => ({
  async invokeMain(_channel: string, input: RepeatedInput) {
    const arrival = deliver(() => {
      if (input.type === 'key') press(input.key);
      else click(input.x);
    });
    // The browser takes the answer to any other key for the answer to this one.
    await (input.type === 'key' && random() < 0.3 ? pause(1) : arrival);
  },
}));

beforeEach(() => void vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout', 'performance'] }));
afterEach(() => void vi.useRealTimers());

function deliver(event: () => void): Promise<void> {
  const arrival = delivered.then(() => pause(random() * 15)).then(event);
  delivered = arrival;
  return arrival;
}

const send = (event: Event) => (document.activeElement ?? document.body).dispatchEvent(event);

function press(key: string): void {
  const isHandled = !send(new KeyboardEvent('keydown', { key, code: key, bubbles: true, cancelable: true }));
  if (!isHandled) insert(key);
}

function insert(data: string): void {
  const options = { data, inputType: 'insertText', bubbles: true, cancelable: true };
  if (send(new InputEvent('beforeinput', options))) write(data);
}

function write(text: string): void {
  const field = document.activeElement;
  if (!(field instanceof HTMLTextAreaElement)) return;
  field.value += text;
  send(new InputEvent('input', { data: text, inputType: 'insertText', bubbles: true }));
}
document.execCommand = (_command, _hasDialog, text = '') => {
  write(text);
  return true;
};

/** Each key of a syllable replaces what the input method has written so far, unless another field has the focus now. */
function compose(text: string, last: string): void {
  send(new KeyboardEvent('keydown', { key: 'Process', code: 'KeyR', bubbles: true, cancelable: true }));
  const field = document.activeElement;
  if (!(field instanceof HTMLTextAreaElement)) return;
  if (last && composing !== field) field.value += SPLIT;
  else if (last) field.value = field.value.slice(0, -last.length);
  if (composing !== field) send(new Event('compositionstart', { bubbles: true }));
  composing = field;
  field.value += text;
  send(new InputEvent('input', { inputType: 'insertCompositionText', bubbles: true }));
}

function endComposition(): void {
  const field = composing;
  composing = null;
  field?.dispatchEvent(new Event('compositionend', { bubbles: true }));
}
// The browser ends the composition if its field loses the focus.
addEventListener('blur', endComposition, true);

function click(clientX: number): void {
  const dispatch = (type: string) =>
    document
      .querySelector('section')
      ?.dispatchEvent(new MouseEvent(type, { clientX, bubbles: true, cancelable: true }));
  if (dispatch('pointerdown') && dispatch('mousedown')) document.querySelector('textarea')?.focus();
  for (const type of ['mouseup', 'click']) dispatch(type);
}

/** Does something at random. Returns what it must add to the text. */
async function act(step: number): Promise<string> {
  const kind = pickFrom(['key', 'key', 'syllable', 'syllable', 'text', 'click'], random);
  if (kind === 'click') {
    void deliver(() => click(step));
    return CLICK;
  }
  if (kind !== 'syllable') {
    // No key twice in a row, because the page can't tell a repeated key from the same key of the user.
    const text = kind === 'key' ? String.fromCharCode(97 + (step % 26)) : pickFrom(['🪑', '모던'], random);
    void deliver(() => (kind === 'key' ? press(text) : insert(text)));
    return text;
  }
  const states = pickFrom(SYLLABLES, random);
  for (const [index, state] of states.entries()) {
    void deliver(() => compose(state, states[index - 1] ?? ''));
    await pause(20 + random() * 100);
  }
  void deliver(endComposition);
  return states.at(-1) ?? '';
}

async function run(isPlainText: boolean): Promise<{ typed: string; written: string }> {
  document.body.innerHTML = '<section tabindex="-1"><textarea></textarea></section>';
  const [editor, text] = [document.querySelector('section'), document.querySelector('textarea')] as [
    HTMLElement,
    HTMLTextAreaElement,
  ];
  editor.addEventListener('click', () => {
    text.value += CLICK;
  });
  keepInputOf(editor, null);
  const loading = pause(random() * 2_000).then(() => text.focus());
  const options = { whenReady: () => loading, focus: () => text.focus(), isPlainText };
  // Slides call it again if they load again.
  const ended = Promise.all([repeatEarlyInput(editor, options), repeatEarlyInput(editor, options)]);
  let typed = '';
  for (let step = 0; step < 40; step += 1) {
    typed += await act(step);
    await pause(random() < 0.1 ? 300 + random() * 400 : random() * 100);
  }
  await Promise.all([ended, pause(5_000)]);
  return { typed, written: text.value };
}

test.each(['text', 'cells'])('writes what was typed in its order into an editor of %s', async (kind) => {
  for (let seed = 0; seed < SEEDS; seed += 1) {
    random = seededRandom(`${kind} ${seed}`);
    const ending = run(kind === 'text');
    await vi.advanceTimersByTimeAsync(60_000);
    const { typed, written } = await ending;
    expect(written, `seed ${seed}`).toBe(typed);
  }
});
