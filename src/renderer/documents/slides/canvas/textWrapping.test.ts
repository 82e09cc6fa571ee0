// @vitest-environment jsdom
import { Textbox } from 'fabric';
import { expect, test } from 'vitest';
import './textWrapping.ts';

/** Every character is as wide as the font size. */
class Monospaced extends Textbox {
  override _measureWord(word: string[]): number {
    return word.length * this.fontSize;
  }
}

const box = (text: string, width: number, more = {}) => new Monospaced(text, { width, fontSize: 10, ...more });

test.each([
  ['breaks between words', 'oak and pine', 80, ['oak and', 'pine']],
  ['breaks a word that is too long', 'see www.example.com now', 80, ['see', 'www.exam', 'ple.com', 'now']],
  ['keeps a word that is hardly too long', 'engineered', 97, ['engineered']],
  ['leaves room for the indent of a list', '•\u00a0one two six', 80, ['•\u00a0one', 'two', 'six']],
])('%s', (_case, text, width, lines) => {
  const wrapped = box(text, width);
  expect(wrapped.textLines).toEqual(lines);
  expect(wrapped.width).toBe(width);
});

test('aligns the lines of a list with its text, but not the next paragraph', () => {
  const list = box('•\u00a0one two\nend of it', 60);
  expect(list.textLines).toEqual(['•\u00a0one', 'two', 'end of', 'it']);
  expect(list.textLines.map((_, index) => list._getLineLeftOffset(index))).toEqual([0, 20, 0, 0]);
});

test('keeps the cursor at its character in a broken word', () => {
  const address = box('abcdefgh ij', 40);
  expect(address.textLines).toEqual(['abcd', 'efgh', 'ij']);
  expect([2, 5, 9].map((position) => address.get2DCursorLocation(position))).toEqual([
    { lineIndex: 0, charIndex: 2 },
    { lineIndex: 1, charIndex: 1 },
    { lineIndex: 2, charIndex: 0 },
  ]);
});
