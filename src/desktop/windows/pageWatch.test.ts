// @vitest-environment jsdom
import { expect, test } from 'vitest';
import { watchScript } from './pageWatch.ts';

// The script is evaluated once and its listeners stay on the window, so the cases below share one
// installation.
test('blocks the shortcuts of the browser, also with Korean input and in fields that keep their keys', () => {
  // biome-ignore lint/security/noGlobalEval: the script runs in pages, and has no other entry
  globalThis.eval(watchScript());
  document.body.innerHTML = '<p><input></p><a></a>';
  const [place, field, handled] = ['p', 'input', 'a'].map((name) => document.querySelector(name) as HTMLElement);
  // Stops the event below the window. Blocking must then happen at the last place the event
  // reaches.
  place?.addEventListener('keydown', (event) => event.stopPropagation());
  const seen: boolean[] = [];
  // Records whether the event was already prevented when the page's own listener ran.
  handled?.addEventListener('keydown', (event) => seen.push(event.defaultPrevented));
  // `dispatchEvent` returns false for a prevented event, hence the negation.
  const isBlocked = (init: KeyboardEventInit, target = handled) =>
    !target?.dispatchEvent(new KeyboardEvent('keydown', { ctrlKey: true, bubbles: true, cancelable: true, ...init }));
  expect(isBlocked({ key: 'r', code: 'KeyR' })).toBe(true);
  expect(isBlocked({ key: 's', code: 'KeyS' }, field), 'the field stops the event').toBe(true);
  expect(isBlocked({ key: 'ㄱ', code: 'KeyR' })).toBe(true);
  // Resolves to "c" through `code`, which is listed only together with Shift.
  expect(isBlocked({ key: 'ㅊ', code: 'KeyC' }), 'copying').toBe(false);
  // Ctrl selects the `command` group, but "€" isn't listed. Going by `code` would give "e", which
  // is.
  expect(isBlocked({ key: '€', code: 'KeyE', altKey: true }), 'a sign that is typed with AltGr').toBe(false);
  expect(seen, 'the page handles the keys first').not.toContain(true);
});
