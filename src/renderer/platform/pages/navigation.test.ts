// @vitest-environment jsdom
import { expect, test } from 'vitest';
import { openPageFromHere } from './navigation.ts';

test('a space typed while a new page is being created does not press the button again', () => {
  document.body.innerHTML = '<button>New page</button><input>';
  const [button, field] = [document.querySelector('button'), document.querySelector('input')];
  button?.focus();
  openPageFromHere();
  expect(document.activeElement).toBe(document.body);
  field?.focus();
  openPageFromHere();
  expect(document.activeElement, 'a text field keeps the focus').toBe(field);
});
