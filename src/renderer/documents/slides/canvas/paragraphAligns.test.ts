// @vitest-environment jsdom
import { Textbox } from 'fabric';
import { expect, test } from 'vitest';
import { alignText } from './paragraphAligns.ts';

/** Every character is as wide as the font size. */
class Monospaced extends Textbox {
  override _measureWord(word: string[]): number {
    return word.length * this.fontSize;
  }
  override getLineWidth(line: number): number {
    const letters = this._textLines[line] ?? [];
    const { fontSize: width } = this;
    this.__charBounds[line] ??= [...letters, ''].map((_, index) => ({
      left: index * width,
      width,
      kernedWidth: width,
      height: width,
      deltaY: 0,
    }));
    return letters.length * width;
  }
}

const place = { width: 100, fontSize: 10, textAlign: 'center' } as const;
const textOf = (text: string, sornTextAligns: string[]) => new Monospaced(text, { ...place, sornTextAligns });
const offsetsOf = (text: Textbox) => text.textLines.map((_, line) => text._getLineLeftOffset(line));

test('aligns each paragraph with all its lines', () => {
  const text = textOf('Floor\noak and pine\nash', ['center', 'right', 'left']);
  expect(text.textLines).toEqual(['Floor', 'oak and', 'pine', 'ash']);
  expect(offsetsOf(text)).toEqual([25, 30, 60, 0]);
  alignText(text, 'left');
  expect(offsetsOf(text)).toEqual([0, 0, 0, 0]);
});

test('moves the alignments along with their paragraphs while the user types', () => {
  const text = textOf('Floor\noak\nash', ['center', 'left', 'right']);
  text.insertChars('\nWall\n', Array(6).fill({}), 5);
  expect(text.sornTextAligns).toEqual(['center', 'center', 'center', 'left', 'right']);
  text.removeChars(5, text.text.indexOf('ash'));
  expect([text.text, text.sornTextAligns]).toEqual(['Floorash', ['center']]);
});

test('centers one paragraph of a justified text', () => {
  const text = new Monospaced('oak and pine\noak and pine', { ...place, width: 90, textAlign: 'justify-left' });
  text.set({ sornTextAligns: ['center', 'justify-left'] });
  text.initDimensions();
  expect(text.textLines).toEqual(['oak and', 'pine', 'oak and', 'pine']);
  expect(offsetsOf(text)).toEqual([10, 25, 0, 0]);
  const spaces = [0, 2].map((line) => text.__charBounds[line]?.[3]?.width ?? 0);
  expect(spaces[1]).toBeGreaterThan(spaces[0] ?? 0);
});

test('keeps the spaces above imported paragraphs, also when the user adds one', () => {
  const text = textOf('oak and pine\nash', ['left', 'left']);
  const before = text.height;
  text.set({ sornParagraphSpaces: [0, 0.5], lineHeight: 1 });
  text.initDimensions();
  const [first, wrapped, second] = text.textLines.map((_, line) => text.getHeightOfLine(line));
  expect(wrapped).toBe(first);
  expect(second).toBe((first ?? 0) + 5);
  expect(text.height).toBeLessThan(before + 5);
  text.insertChars('\nelm', Array(4).fill({}), 12);
  expect(text.sornParagraphSpaces).toEqual([0, 0.5, 0.5]);
});
