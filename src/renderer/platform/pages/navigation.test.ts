// @vitest-environment jsdom
import { expect, test, vi } from 'vitest';
import { beginOpening, openPage, openPageAutomatically, openPageFromHere } from './navigation.ts';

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

test('ignores keys after a change of page that the user has not asked for, until a pause or a click', () => {
  vi.useFakeTimers();
  document.body.innerHTML = '<input>';
  const field = document.querySelector('input');
  const press = () => {
    field?.focus();
    return document.activeElement?.dispatchEvent(new KeyboardEvent('keydown', { bubbles: true, cancelable: true }));
  };
  openPageAutomatically('home');
  for (const _ of 'long text') {
    vi.advanceTimersByTime(1_000);
    expect(press()).toBe(false);
    expect(document.activeElement, 'an input method can write into a focused field').toBe(document.body);
  }
  vi.advanceTimersByTime(5_000);
  expect(press()).toBe(true);
  openPageAutomatically('home');
  dispatchEvent(new Event('pointerdown'));
  expect(press()).toBe(true);
  vi.useRealTimers();
});
