// @vitest-environment jsdom
import { IText } from 'fabric';
import { expect, test } from 'vitest';
import { setTypingStyle, typingStyleOf } from './typingStyle.ts';

test('applies a chosen style only to the text that is typed at the caret', () => {
  const text = new IText('Warm ');
  const type = (letters: string) => {
    text.insertChars(letters, undefined, text.selectionStart);
    text.selectionStart += letters.length;
  };
  const boldPart = () =>
    [...text.text].filter((_letter, index) => Number(text.getStyleAtPosition(index).fontWeight) > 400);
  text.selectionStart = 5;
  setTypingStyle(text, { fontWeight: 700 });
  type('o');
  type('ak');
  expect(typingStyleOf(text)).toMatchObject({ fontWeight: 700 });
  setTypingStyle(text, { fontWeight: 400 });
  type(' floor');
  setTypingStyle(text, { fontWeight: 700 });
  type('\n');
  type('!');
  // Moving the caret cancels the choice.
  setTypingStyle(text, { fontWeight: 400 });
  text.selectionStart = 1;
  type('x');
  expect([text.text, boldPart().join('')]).toEqual(['Wxarm oak floor\n!', 'oak!']);
});
