// @vitest-environment jsdom
import { act } from 'react';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { openTestScreen, typeInto } from '../../ui/testScreen.ts';
import { DayField } from './DayField.tsx';

beforeEach(() => vi.useFakeTimers({ toFake: ['Date'], now: new Date(2027, 0, 20) }));
afterEach(() => vi.useRealTimers());

async function openField(value: string) {
  const committed: string[] = [];
  const { screen, close } = await openTestScreen(<DayField value={value} onCommit={(day) => committed.push(day)} />);
  const field = screen.querySelector('input') as HTMLInputElement;
  act(() => field.focus());
  /** Returns false if the field keeps the key from the dialog around it. */
  const press = (key: string) => {
    const event = new KeyboardEvent('keydown', { key, bubbles: true, cancelable: true });
    act(() => void field.dispatchEvent(event));
    return !event.defaultPrevented;
  };
  return { field, committed, press, close };
}

test.each([
  ['1/6', '2027-01-06'],
  ['01.06', '2027-01-06'],
  ['1월 6일', '2027-01-06'],
  ['1. 6.(수)', '2027-01-06'],
  ['0106', '2027-01-06'],
  ['12/28', '2026-12-28'],
  ['2027-01-06', '2027-01-06'],
  ['2027. 1. 6.', '2027-01-06'],
  ['270106', '2027-01-06'],
  ['0027-01-06', null],
  ['2/30', null],
  ['곧', null],
  ['', null],
])('reads the typed date "%s" as %s', async (typed, day) => {
  const { field, committed, close } = await openField('2027-01-14');
  await typeInto(field, typed);
  act(() => field.blur());
  expect(committed).toEqual(day ? [day] : []);
  expect(field.value).toBe('2027. 01. 14');
  close();
});

test.each([
  ['2026-12-28', '1/6', '2027-01-06'],
  ['2027-01-14', '9/1', '2027-09-01'],
  ['2027-01-25', '1/10', '2027-01-10'],
  ['2027-01-25', '2026-12-28', '2026-12-28'],
  // Each of these could be meant for another year.
  ['2027-06-15', '1/25', null],
  ['2027-01-14', '10/1', null],
  ['2027-03-03', '12/28', null],
  ['2026-03-05', '3/10', null],
  ['2028-01-20', '1/25', null],
])('reads a date without a year only if the year is clear: for %s, %s is %s', async (value, typed, day) => {
  const { field, committed, close } = await openField(value);
  await typeInto(field, typed);
  act(() => field.blur());
  expect(committed).toEqual(day ? [day] : []);
  close();
});

test.each([
  ['Enter', '1/6', true, ['2027-01-06']],
  // Otherwise, the dialog would save the old date and close.
  ['Enter', '1/', false, []],
  ['Escape', '1/6', true, []],
  ['the removal of the field', '1/6', true, ['2027-01-06']],
])('%s after "%s"', async (key, typed, isPassedOn, expected) => {
  const { field, committed, press, close } = await openField('2027-01-14');
  await typeInto(field, typed);
  expect(press(key)).toBe(isPassedOn);
  close();
  expect(committed).toEqual(expected);
});
