// @vitest-environment jsdom
import { expect, it, onTestFinished } from 'vitest';
import { followTypedFields, isStrayLetter } from './strayLetters.ts';

it.each([
  ['accepts shortcuts after the user has closed the field with a key', ['Enter'], false],
  ['accepts shortcuts after the user has closed a panel with the field', ['Escape'], false],
  ['ignores letters for a field that another user has removed', [], true],
])('%s', (_, keys, isIgnored) => {
  onTestFinished(followTypedFields());
  const closePanel = (event: KeyboardEvent) => event.key === 'Escape' && event.stopPropagation();
  addEventListener('keydown', closePanel, { capture: true });
  onTestFinished(() => removeEventListener('keydown', closePanel, { capture: true }));
  const field = document.body.appendChild(document.createElement('input'));
  const press = (target: Element, key: string) => {
    const event = new KeyboardEvent('keydown', { key, bubbles: true });
    target.dispatchEvent(event);
    return isStrayLetter(event);
  };
  for (const key of ['a', ...keys]) press(field, key);
  field.remove();
  expect(press(document.body, 'k')).toBe(isIgnored);
});
