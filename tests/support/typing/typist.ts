/** Sends keys and clicks as people do: one after another with short pauses, without waiting for their effect. */
import { setTimeout as wait } from 'node:timers/promises';
import type { CDPSession, Page } from 'playwright-core';

export interface Point {
  x: number;
  y: number;
}

/** A key such as "Control+z", a typed text, a click, or a drag from one point to another. */
export type Stroke =
  string | { text: string } | { at: Point; to?: Point; keys?: ('Shift' | 'Control')[]; count?: number };

export interface Typist {
  send(strokes: readonly Stroke[]): Promise<void>;
}

const LONGEST_PAUSE_MS = 150;
const HANGUL = /[가-힣]/;
/** The first letters of syllables, as the input method writes them. Their Unicode parts would join with the next syllable. */
const FIRST_LETTERS = 'ㄱㄲㄴㄷㄸㄹㅁㅂㅃㅅㅆㅇㅈㅉㅊㅋㅌㅍㅎ';

export async function createTypist(page: Page, random: () => number): Promise<Typist> {
  const session = await page.context().newCDPSession(page);
  await page.evaluate(followComposition);
  const pause = () => wait(random() * LONGEST_PAUSE_MS);
  /** The last syllable stays in composition until the next key or click. */
  let composed = '';

  async function endComposition(): Promise<void> {
    // If the field lost the focus, the browser has ended the composition and the input method knows that.
    if (composed && (await page.evaluate(isComposing))) await session.send('Input.insertText', { text: composed });
    composed = '';
  }

  async function type(text: string): Promise<void> {
    for (const letter of text) {
      await endComposition();
      if (HANGUL.test(letter)) {
        await compose(session, letter, pause);
        composed = letter;
      } else await page.keyboard.press(letter === ' ' ? 'Space' : letter);
      await pause();
    }
  }

  async function point({ at, to, keys = [], count = 1 }: Exclude<Stroke, string | { text: string }>): Promise<void> {
    // As the browser does before it handles a press of the mouse.
    await endComposition();
    for (const key of keys) await page.keyboard.down(key);
    await page.mouse.move(at.x, at.y);
    if (to) {
      await page.mouse.down();
      await page.mouse.move(to.x, to.y, { steps: 5 });
      await page.mouse.up();
    } else await page.mouse.click(at.x, at.y, { clickCount: count });
    for (const key of keys) await page.keyboard.up(key);
  }

  return {
    async send(strokes) {
      for (const stroke of strokes) {
        if (typeof stroke === 'string') {
          await endComposition();
          await page.keyboard.press(stroke);
        } else if ('text' in stroke) await type(stroke.text);
        else await point(stroke);
        await pause();
      }
    },
  };
}

interface ComposingWindow {
  composingField?: Element | null;
}

function followComposition(): void {
  const followed = globalThis as ComposingWindow;
  const options = { capture: true };
  addEventListener('compositionstart', ({ target }) => (followed.composingField = target as Element), options);
  addEventListener('compositionend', () => (followed.composingField = null), options);
}

function isComposing(): boolean {
  const { composingField } = globalThis as ComposingWindow;
  return Boolean(composingField) && composingField === document.activeElement;
}

/** Sends the same events as the Korean input method: each key changes the syllable in composition. */
async function compose(session: CDPSession, syllable: string, pause: () => Promise<void>): Promise<void> {
  const letters = [...syllable.normalize('NFD')];
  for (const count of letters.keys()) {
    const text = letters
      .slice(0, count + 1)
      .join('')
      .normalize('NFC')
      .replace(/^[ᄀ-ᄒ]$/, (letter) => FIRST_LETTERS[letter.charCodeAt(0) - 0x1100] ?? letter);
    const key = { key: 'Process', code: 'KeyR', windowsVirtualKeyCode: 229 };
    await session.send('Input.dispatchKeyEvent', { type: 'rawKeyDown', ...key });
    await session.send('Input.imeSetComposition', { text, selectionStart: 1, selectionEnd: 1 });
    await session.send('Input.dispatchKeyEvent', { type: 'keyUp', ...key });
    if (count > 0) await pause();
  }
}
