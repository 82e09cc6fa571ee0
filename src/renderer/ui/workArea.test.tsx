// @vitest-environment jsdom
import { act } from 'react';
import { createRoot } from 'react-dom/client';
import { afterAll, afterEach, expect, test } from 'vitest';
import { followKeyboard, followWorkArea, returnKeyboard } from './workArea.ts';

// Plays the events of mouse and keyboard users on small pages and checks which element has the
// focus afterwards. Dispatched events don't trigger the browser's own focus changes, so the tests
// call `focus()` where a browser would move the focus. All pages are rendered into one root on the
// body, which is emptied after each test. `followWorkArea` returns a function that ends the work
// area, and a test that registers one calls it before the next page is rendered.
Object.assign(globalThis, { IS_REACT_ACT_ENVIRONMENT: true });

const root = createRoot(document.body);
// `followKeyboard` runs right here, before the first test. Only the function that it returns waits
// for the end, so the tests without a work area rely on it too.
afterAll(followKeyboard());
afterEach(() => act(() => root.render(null)));

// The dialog is on the page in all of these cases. A click on 'tool' still leads to the board, so
// what counts is where the clicked button is, and not whether a dialog exists.
test.each([
  ['the top bar', 'tab', 'tool', true],
  ['nothing', '', 'tool', true],
  ['nothing, in the field inside the button', '', 'count', false],
  ['nothing, on a layer in a panel', '', 'layer', false],
  ['the title of a dialog', 'title', 'confirm', false],
  ['nothing, while a dialog is open', '', 'confirm', false],
  ['the toolbar of a viewer', 'next', 'zoom', false],
])('a click on a button while the focus is on %s', (_case, focused, clicked, goesToWorkArea) => {
  act(() =>
    root.render(
      <>
        <header>
          <button type="button" id="tab" />
        </header>
        <div id="board" tabIndex={-1} />
        <button type="button" id="tool">
          <input id="count" />
        </button>
        <button type="button" id="layer" data-entry />
        <section role="dialog" aria-modal="true">
          <header>
            <h2 id="title" tabIndex={-1}>
              Share
            </h2>
          </header>
          <button type="button" id="confirm" />
        </section>
        <section id="viewer" tabIndex={-1}>
          <header>
            <button type="button" id="next" />
            <button type="button" id="zoom" />
          </header>
        </section>
      </>,
    ),
  );
  const element = (id: string) => document.getElementById(id) as HTMLElement;
  const releases = [followWorkArea(element('board'))];
  // Registered after the board, like a viewer that opens on top of it. Both work areas are then
  // active during the click on 'zoom'.
  if (focused === 'next') releases.push(followWorkArea(element('viewer')));
  if (focused) element(focused).focus();
  // The event moves no focus by itself. If the board has the focus afterwards, the code under test
  // has put it there.
  element(clicked).dispatchEvent(new MouseEvent('mousedown', { bubbles: true, cancelable: true }));
  // Otherwise, Delete would remove the selected nodes of the board behind the dialog.
  expect(document.activeElement === element('board')).toBe(goesToWorkArea);
  for (const release of releases) release();
});

// The columns after the two parts of the title are the element that has the focus first, the
// control that is used, and the element that must have the focus in the end.
test.each([
  ['the menu of a row', 'its entry, so that Delete is not for what is selected on the board', 'board', 'menu', 'layer'],
  ['the menu of a row', 'a text that the user is writing', 'title', 'menu', 'title'],
  ['the menu of a row', 'an address that the user is writing', 'address', 'menu', 'address'],
  ['a tool on the board', 'the part of an image that was clicked there', 'crop', 'tool', 'crop'],
  ['a control outside of the list, without a work area,', 'nothing else', 'layer', 'sort', 'sort'],
])('%s returns the keyboard to %s', async (name, _place, focused, used, next) => {
  act(() =>
    root.render(
      <>
        <div id="board" tabIndex={-1}>
          <button type="button" id="crop" data-entry />
          <button type="button" id="tool" />
        </div>
        <input id="title" />
        <input id="address" type="url" />
        <button type="button" id="sort" />
        <ul>
          <li draggable>
            <button type="button" id="layer" data-entry />
            <button type="button" id="menu" />
          </li>
        </ul>
      </>,
    ),
  );
  const element = (id: string) => document.getElementById(id) as HTMLElement;
  // The title of a case decides this: with the word "without" in it, no work area is registered.
  // Keep that in mind when renaming a case.
  const leave = name.includes('without') ? () => {} : followWorkArea(element('board'));
  element(focused).focus();
  const control = element(used);
  // The order of a real click: the pointer goes down, the control gets the focus, the pointer goes
  // up, and then the click follows.
  control.dispatchEvent(new Event('pointerdown', { bubbles: true }));
  control.focus();
  control.dispatchEvent(new Event('pointerup', { bubbles: true }));
  control.click();
  // Lets the microtasks that the click has queued run before the focus is checked.
  await Promise.resolve();
  expect(document.activeElement).toBe(element(next));
  leave();
});

test('Escape in an open list does not also deselect what the list is for', () => {
  act(() => root.render(<input role="combobox" aria-expanded="true" aria-controls="fonts" />));
  // Without `cancelable`, `defaultPrevented` would stay false whatever a listener does.
  const press = new KeyboardEvent('keydown', { key: 'Escape', bubbles: true, cancelable: true });
  document.querySelector('input')?.dispatchEvent(press);
  expect(press.defaultPrevented).toBe(true);
});

test('Enter keeps the focus in a text field that is added together with its work area', async () => {
  const leaveBoard = followWorkArea(document.body);
  act(() =>
    root.render(
      <div id="chart" tabIndex={-1}>
        <input id="name" />
      </div>,
    ),
  );
  const [chart, name] = [...document.querySelectorAll<HTMLElement>('#chart, #name')] as [HTMLElement, HTMLElement];
  // The field has the focus before its work area is registered, as with a field that takes the
  // focus while it is being added. The order of these two lines is the point of the test.
  name.focus();
  const leaveChart = followWorkArea(chart);
  name.dispatchEvent(new KeyboardEvent('keydown', { key: 'Enter', bubbles: true }));
  await Promise.resolve();
  expect(document.activeElement).toBe(name);
  leaveChart();
  leaveBoard();
});

test.each([
  ['a control of a prompt on a board leads to the prompt', true, 'board', 'model', 'prompt'],
  ['a control of a prompt returns the keyboard to it', false, 'prompt', 'model', 'prompt'],
  ['a control that is used before writing does not open the prompt', false, '', 'model', ''],
])('%s', (_case, hasBoard, focused, clicked, next) => {
  act(() =>
    root.render(
      <div id="board" tabIndex={-1}>
        <form data-composer>
          <textarea id="prompt" />
          <button type="button" id="model" />
        </form>
      </div>,
    ),
  );
  const element = (id: string) => document.getElementById(id);
  const leave = hasBoard ? followWorkArea(element('board') as HTMLElement) : () => undefined;
  element(focused)?.focus();
  element(clicked)?.dispatchEvent(new Event('pointerdown', { bubbles: true }));
  // `dispatchEvent` returns false if a listener has prevented the default action. For a mousedown,
  // that means that the browser would not move the focus to the button.
  const isFocusKept = !element(clicked)?.dispatchEvent(
    new MouseEvent('mousedown', { bubbles: true, cancelable: true }),
  );
  // If the event was not prevented, a browser would focus the clicked button, but jsdom doesn't.
  // The active element therefore only counts if the focus was kept.
  expect(isFocusKept ? document.activeElement?.id : '').toBe(next);
  // Ends the press, so that the next case doesn't start with the pointer still down.
  element(clicked)?.dispatchEvent(new Event('pointerup', { bubbles: true }));
  leave();
});

test('a click on a disabled button of a prompt does not lead to the board around it', () => {
  act(() =>
    root.render(
      <div id="board" tabIndex={-1}>
        <form data-composer>
          <textarea />
          <button type="submit" disabled />
        </form>
      </div>,
    ),
  );
  const [board, prompt, send] = [
    ...document.querySelectorAll<HTMLElement>('#board, textarea, button'),
  ] as HTMLElement[];
  const leave = followWorkArea(board as HTMLElement);
  prompt?.focus();
  send?.dispatchEvent(new Event('pointerdown', { bubbles: true }));
  // As browsers do: there is no mousedown event that could prevent it.
  board?.focus();
  // There is no `await` before this check: the prompt must have the focus again as soon as
  // `board.focus()` returns.
  expect(document.activeElement).toBe(prompt);
  send?.dispatchEvent(new Event('pointerup', { bubbles: true }));
  leave();
});

test('a button that removes its own field returns the keyboard to the next field of the prompt', async () => {
  // Renders the prompt without the removed field. The button beside a field calls it with the id
  // of that field, so the click on the one after 'floor' removes both the field that was used last
  // and the button itself, and only 'wall' is left to return to.
  const show = (removed?: string) =>
    root.render(
      <form data-composer>
        {['wall', 'floor']
          .filter((id) => id !== removed)
          .map((id) => (
            <fieldset key={id}>
              <textarea id={id} />
              <button type="button" onClick={() => act(() => show(id))} />
            </fieldset>
          ))}
      </form>,
    );
  act(() => show());
  const leave = followWorkArea(document.body);
  document.getElementById('floor')?.focus();
  const remove = document.querySelector<HTMLElement>('#floor + button');
  remove?.dispatchEvent(new Event('pointerdown', { bubbles: true }));
  remove?.dispatchEvent(new Event('pointerup', { bubbles: true }));
  remove?.click();
  await Promise.resolve();
  expect(document.activeElement?.id).toBe('wall');
  leave();
});

// No pointer event is sent here, and no work area is registered. The keydown for Tab comes from
// the text, before the focus moves, as in a browser.
test('a button that disappears returns the keyboard also to users who have reached it with Tab', async () => {
  act(() =>
    root.render(
      <form data-composer>
        <textarea />
        <button type="button" onClick={({ currentTarget }) => currentTarget.replaceWith()} />
      </form>,
    ),
  );
  const [text, button] = [...document.querySelectorAll<HTMLElement>('textarea, button')] as [HTMLElement, HTMLElement];
  text.focus();
  text.dispatchEvent(new KeyboardEvent('keydown', { key: 'Tab', bubbles: true }));
  button.focus();
  button.click();
  await Promise.resolve();
  expect(document.activeElement).toBe(text);
});

test('Escape in a toolbar leads back to the text, and not to the title that Tab has passed on the way', async () => {
  act(() =>
    root.render(
      <>
        <button type="button" />
        <input />
        <textarea />
      </>,
    ),
  );
  // `querySelectorAll` returns the elements in the order of the page, whatever the order in the
  // selector. The names must follow the page: button, input, textarea.
  const [bold, title, text] = [...document.querySelectorAll<HTMLElement>('button, input, textarea')] as [
    HTMLElement,
    HTMLElement,
    HTMLElement,
  ];
  const leave = followWorkArea(document.body);
  // Looks up the active element at each call, so every key comes from where the focus is at that
  // moment.
  const press = (key: string) =>
    document.activeElement?.dispatchEvent(new KeyboardEvent('keydown', { key, bubbles: true }));
  text.focus();
  // A typed letter is what sets the text apart from the title, which only receives a Tab.
  press('a');
  for (const next of [title, bold]) {
    press('Tab');
    next.focus();
  }
  press('Escape');
  await Promise.resolve();
  expect(document.activeElement).toBe(text);
  leave();
});

test('users continue their text after they have closed an image viewer', () => {
  act(() =>
    root.render(
      <>
        <textarea />
        <div id="viewer" tabIndex={-1} />
      </>,
    ),
  );
  const [text, viewer] = [...document.querySelectorAll<HTMLElement>('textarea, #viewer')] as [HTMLElement, HTMLElement];
  const leaveBoard = followWorkArea(document.body);
  text.focus();
  const leaveViewer = followWorkArea(viewer);
  viewer.focus();
  leaveViewer();
  // The viewer is still on the page and has the focus, although its work area has ended. The focus
  // must be back in the text when this call returns.
  returnKeyboard();
  expect(document.activeElement).toBe(text);
  leaveBoard();
});

test('Escape leaves a field also after a click on a button beside it', async () => {
  act(() =>
    root.render(
      <>
        <div id="board" tabIndex={-1} />
        <input onKeyDown={({ currentTarget }) => currentTarget.blur()} />
        <button type="button" />
      </>,
    ),
  );
  const [board, name, button] = [...document.querySelectorAll<HTMLElement>('#board, input, button')] as HTMLElement[];
  const leave = followWorkArea(board as HTMLElement);
  name?.focus();
  // The button gets no `focus()` here, so the field keeps the focus during the click. Its own key
  // handler then gives the focus up, and the click before must not bring it back.
  for (const type of ['pointerdown', 'pointerup']) button?.dispatchEvent(new Event(type, { bubbles: true }));
  name?.dispatchEvent(new KeyboardEvent('keydown', { key: 'Escape', bubbles: true }));
  await Promise.resolve();
  expect(document.activeElement).toBe(board);
  leave();
});

test('the browser undoes typing in a field only while that field has the focus', () => {
  act(() =>
    root.render(
      <>
        <input id="search" />
        <div id="board" tabIndex={-1} />
      </>,
    ),
  );
  const [search, board] = [...document.querySelectorAll<HTMLElement>('#search, #board')] as [HTMLElement, HTMLElement];
  const leave = followWorkArea(board);
  // Returns false if the undo was prevented. The event goes to the search field both times, so
  // only the focus makes the difference.
  const undo = () =>
    search.dispatchEvent(new InputEvent('beforeinput', { inputType: 'historyUndo', bubbles: true, cancelable: true }));
  board.focus();
  expect(undo()).toBe(false);
  search.focus();
  expect(undo()).toBe(true);
  leave();
});
