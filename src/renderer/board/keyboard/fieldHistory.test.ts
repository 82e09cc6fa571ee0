// @vitest-environment jsdom
import { expect, test } from 'vitest';
import { followFields } from './fieldHistory.ts';

test('Ctrl+Z undoes only the typing in the focused field, until the program changes its text', async () => {
  document.body.innerHTML = '<input><textarea></textarea><div tabindex="0"></div>';
  const [search, prompt, board] = document.querySelectorAll<HTMLInputElement>('input, textarea, div');
  if (!search || !prompt || !board) throw new Error('no fields');
  const leave = followFields();
  const write = async (field: HTMLInputElement, text: string) => {
    field.focus();
    field.dispatchEvent(new InputEvent('beforeinput', { inputType: 'insertText', bubbles: true }));
    field.value += text;
    field.dispatchEvent(new InputEvent('input', { bubbles: true }));
    await Promise.resolve();
  };
  const press = (field: HTMLElement, key: string) => {
    field.focus();
    field.dispatchEvent(new KeyboardEvent('keydown', { key, ctrlKey: true, bubbles: true, cancelable: true }));
    return [search.value, prompt.value];
  };

  await write(prompt, 'so');
  await write(prompt, 'fa');
  await write(search, 'oak');
  expect(press(board, 'z')).toEqual(['oak', 'sofa']);
  expect(press(prompt, 'z')).toEqual(['oak', '']);
  expect(press(prompt, 'y')).toEqual(['oak', 'sofa']);
  expect(press(search, 'z')).toEqual(['', 'sofa']);

  // Otherwise, the size of one item would be given to the next one that is selected.
  prompt.value = 'lamp';
  expect(press(prompt, 'z')).toEqual(['', 'lamp']);

  // A list is a read-only field. The page undoes the choice.
  search.readOnly = true;
  const key = new KeyboardEvent('keydown', { key: 'z', ctrlKey: true, bubbles: true, cancelable: true });
  expect(search.dispatchEvent(key), 'the page receives the key').toBe(true);
  leave();
});
