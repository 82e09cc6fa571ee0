// @vitest-environment jsdom
import { IText } from 'fabric';
import { expect, test } from 'vitest';
import './textKeys.ts';

test.each([
  ['Home leaves a selected word to the start of its line', { key: 'Home', keyCode: 36 }, [8, 12], 4],
  ['End leaves a selected word to the end of its line', { key: 'End', keyCode: 35 }, [4, 7], 12],
  ['Ctrl+End goes to the end of the text', { key: 'End', keyCode: 35, ctrlKey: true }, [4, 7], 16],
  ['Ctrl+Left goes to the start of the word', { key: 'ArrowLeft', keyCode: 37, ctrlKey: true }, [11, 11], 8],
  ['Left ends a selection', { key: 'ArrowLeft', keyCode: 37 }, [8, 12], 8],
])('%s', (_case, keys, [selectionStart, selectionEnd], caret) => {
  const text = new IText('one\ntwo four\nsix');
  Object.assign(text, { selectionStart, selectionEnd });
  const event = new KeyboardEvent('keydown', keys);
  if (['End', 'ArrowRight'].includes(keys.key)) text.moveCursorRight(event);
  else text.moveCursorLeft(event);
  expect([text.selectionStart, text.selectionEnd]).toEqual([caret, caret]);
});
