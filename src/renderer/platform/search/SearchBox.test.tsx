// @vitest-environment jsdom
import { expect, it, vi } from 'vitest';
import { openTestScreen } from '../../ui/testScreen.ts';
import { SearchBox } from './SearchBox.tsx';

vi.mock('./search.ts', () => ({ searchEverywhere: () => {} }));

it.each([
  ['a field that stops its keys', '<input>', true],
  ['a dialog', '<div role="dialog"><input></div>', false],
  ['selected text of a page, which becomes a link', '<p class="bn-editor" contenteditable="true">Offer</p>', false],
])('Ctrl+K in %s', async (_case, content, isSearch) => {
  // jsdom doesn't move the focus to selected text.
  const select = vi.spyOn(HTMLInputElement.prototype, 'select');
  const { close } = await openTestScreen(<SearchBox />);
  const place = document.body.appendChild(document.createElement('div'));
  place.innerHTML = content;
  place.addEventListener('keydown', (event) => event.stopPropagation());
  getSelection()?.selectAllChildren(place);
  const keys = { key: 'k', code: 'KeyK', ctrlKey: true, bubbles: true, cancelable: true };
  place.querySelector('input, p')?.dispatchEvent(new KeyboardEvent('keydown', keys));
  expect(select).toHaveBeenCalledTimes(isSearch ? 1 : 0);
  await close();
  document.body.replaceChildren();
  select.mockRestore();
});
