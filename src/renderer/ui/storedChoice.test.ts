// @vitest-environment jsdom
import { expect, test, vi } from 'vitest';
import { createStoredChoice } from './storedChoice.ts';

test('a setting follows the system until the user chooses a value, here or in another window', () => {
  let system: 'dark' | 'light' = 'light';
  let systemChanged = () => {};
  const theme = createStoredChoice({
    key: 'theme',
    values: ['dark', 'light'],
    system: () => system,
    watchSystem: (changed) => {
      systemChanged = changed;
    },
  });
  const listener = vi.fn();
  theme.subscribe(listener);

  system = 'dark';
  systemChanged();
  expect([theme.value(), theme.choice(), listener.mock.calls.length]).toEqual(['dark', 'system', 1]);

  localStorage.setItem('theme', 'light');
  dispatchEvent(new StorageEvent('storage', { key: 'theme' }));
  systemChanged();
  expect([theme.value(), theme.choice(), listener.mock.calls.length]).toEqual(['light', 'light', 2]);

  theme.choose('system');
  expect(theme.value()).toBe('dark');
  localStorage.setItem('theme', 'blue');
  expect(theme.choice()).toBe('system');
});
