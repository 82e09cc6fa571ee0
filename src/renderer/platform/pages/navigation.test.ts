// @vitest-environment jsdom
import { expect, test } from 'vitest';
import { beginOpening, openPage, openPageFromHere } from './navigation.ts';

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

test('opens only the last chosen item, and only if the user has not gone elsewhere', () => {
  const isFirstWanted = beginOpening();
  const isSecondWanted = beginOpening();
  expect([isFirstWanted(), isSecondWanted()]).toEqual([false, true]);
  openPage('home');
  expect(isSecondWanted()).toBe(false);
});
