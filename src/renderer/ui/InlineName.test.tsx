// @vitest-environment jsdom
import { act, type ReactNode } from 'react';
import { createRoot } from 'react-dom/client';
import { expect, test, vi } from 'vitest';
import { InlineName } from './InlineName.tsx';
import { useUnchangedWhileRenaming } from './renaming.ts';
import { followKeyboard, followWorkArea, returnKeyboard } from './workArea.ts';

Object.assign(globalThis, { IS_REACT_ACT_ENVIRONMENT: true });

test.each([
  ['accepts the typed name if a list removes the field while it is scrolled', null, ['Hannam', false]],
  ['does not accept a canceled name when the field is removed', 'Escape', [null, false]],
])('%s', (_case, key, expected) => {
  const onDone = vi.fn();
  const list = document.body.appendChild(document.createElement('ul'));
  const root = createRoot(list);
  act(() => root.render(<InlineName name="Oak" label="Name" onDone={onDone} />));
  const field = list.querySelector('input') as HTMLInputElement;
  field.value = 'Hannam';
  if (key) act(() => void field.dispatchEvent(new KeyboardEvent('keydown', { key, bubbles: true })));
  act(() => root.unmount());
  expect(onDone.mock.calls).toEqual([expected]);
});

test('leaves undo and redo to the browser only after the name was changed', () => {
  const root = createRoot(document.body.appendChild(document.createElement('ul')));
  act(() => root.render(<InlineName name="Oak" label="Name" onDone={() => {}} />));
  const field = document.body.querySelector('ul:last-of-type input') as HTMLInputElement;
  const isLeft = (code: string) =>
    field.dispatchEvent(new KeyboardEvent('keydown', { code, ctrlKey: true, bubbles: true, cancelable: true }));
  expect(['KeyZ', 'KeyY'].map(isLeft)).toEqual([false, false]);
  field.value = 'Hannam';
  field.dispatchEvent(new InputEvent('input', { bubbles: true }));
  expect(['KeyZ', 'KeyY'].map(isLeft)).toEqual([true, true]);
  act(() => root.unmount());
});

test.each(['a', 'button'] as const)('focuses the <%s> of the renamed item after Enter', async (Item) => {
  const list = document.body.appendChild(document.createElement('ul'));
  const root = createRoot(list);
  const show = (content: ReactNode) => root.render(<li>{content}</li>);
  act(() => show(<InlineName name="Oak" label="Name" onDone={() => show(<Item href="#" data-entry={0} />)} />));
  const enter = new KeyboardEvent('keydown', { key: 'Enter', bubbles: true });
  act(() => void list.querySelector('input')?.dispatchEvent(enter));
  await vi.waitFor(() => expect(document.activeElement?.localName).toBe(Item));
  act(() => root.unmount());
});

test('users continue their text after they have renamed something else', () => {
  const releases = [followKeyboard(), followWorkArea(document.body)];
  const screen = document.body.appendChild(document.createElement('main'));
  const root = createRoot(screen);
  act(() => root.render([<textarea key={0} />]));
  const text = screen.querySelector('textarea');
  text?.focus();
  act(() => root.render([<textarea key={0} />, <InlineName key={1} name="Oak" label="Name" onDone={() => {}} />]));
  returnKeyboard();
  expect(document.activeElement).toBe(text);
  for (const release of releases) release();
  act(() => root.unmount());
});

test('focuses the renamed item after it has moved in a sorted list', async () => {
  const list = document.body.appendChild(document.createElement('ul'));
  const root = createRoot(list);
  const linkTo = (name: string) => (
    <li key={name}>
      <a href="#item">{name}</a>
    </li>
  );
  const showSorted = () => root.render([linkTo('pine'), linkTo('oak')]);
  const field = <InlineName name="oak" label="Name" onDone={showSorted} />;
  act(() => root.render([<li key="oak">{field}</li>, linkTo('pine')]));
  const enter = new KeyboardEvent('keydown', { key: 'Enter', bubbles: true });
  act(() => void list.querySelector('input')?.dispatchEvent(enter));
  await vi.waitFor(() => expect(document.activeElement?.textContent).toBe('oak'));
  act(() => root.unmount());
});

test('does not focus another item if the renamed one has moved out of a long list', async () => {
  const list = document.body.appendChild(document.createElement('ul'));
  const root = createRoot(list);
  const other = (
    <li key="pine">
      <a href="#item" data-entry={0}>
        pine
      </a>
    </li>
  );
  const field = <InlineName name="oak" label="Name" onDone={() => root.render([other])} />;
  act(() => root.render([<li key="oak">{field}</li>]));
  const enter = new KeyboardEvent('keydown', { key: 'Enter', bubbles: true });
  act(() => void list.querySelector('input')?.dispatchEvent(enter));
  await new Promise((resolve) => setTimeout(resolve, 10));
  expect(list.textContent).toBe('pine');
  expect(document.activeElement).toBe(document.body);
  act(() => root.unmount());
});

function List({ names, renamed }: { names: readonly string[]; renamed: string | null }) {
  return useUnchangedWhileRenaming(names).map((name) => (
    <li key={name}>{name === renamed ? <InlineName name={name} label="Name" onDone={() => {}} /> : name}</li>
  ));
}

test('keeps a list as it is while one of its items is renamed', () => {
  const root = createRoot(document.body.appendChild(document.createElement('ul')));
  const show = (names: readonly string[], renamed: string | null) => {
    act(() => root.render(<List names={names} renamed={renamed} />));
    return document.body.querySelectorAll('ul:last-of-type li').length;
  };
  expect(show(['Oak'], null)).toBe(1);
  expect(show(['Oak'], 'Oak')).toBe(1);
  expect(show(['Pine', 'Oak'], 'Oak')).toBe(1);
  expect(show(['Pine', 'Oak'], null)).toBe(2);
  act(() => root.unmount());
});
