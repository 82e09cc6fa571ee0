// @vitest-environment jsdom
import { expect, test } from 'vitest';
import { textWithBullets } from './wordBullets.ts';

const mark = (font: string, letter: string) =>
  `<p><span style="font-family:${font}"><span style="mso-list:Ignore">${letter}<span>&nbsp;</span></span></span>Oak</p>`;

test.each([
  ['Wingdings', 'l', 'l\tOak\n  l  Ash\nlamp\nm 2', '•\tOak\n  •  Ash\nlamp\nm 2'],
  ['Arial', '1.', '1.\tOak\nl Ash', '1.\tOak\nl Ash'],
])('corrects the bullets of the text that Word copies: %s', (font, letter, text, corrected) => {
  expect(textWithBullets(text, mark(font, letter))).toBe(corrected);
});

test('does not block the window while a column with many empty cells is pasted', () => {
  const text = `Oak${'\r\n'.repeat(80_000)}Ash`;
  const start = process.threadCpuUsage();
  expect(textWithBullets(text, '')).toBe(text);
  expect(process.threadCpuUsage(start).user, 'microseconds').toBeLessThan(2_000_000);
});
