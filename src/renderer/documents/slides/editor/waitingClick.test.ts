// @vitest-environment jsdom
import { expect, test, vi } from 'vitest';
import { pause } from '../../../../shared/async/pause.ts';
import { followWorkArea } from '../../../ui/workArea.ts';
import { createSlideCanvas } from '../canvas/slideCanvas.ts';
import { createEditor } from './createEditor.ts';
import { followWaitingClick } from './waitingClick.ts';

vi.mock('../../../ui/index.ts', () => ({ addToast: vi.fn() }));

test('starts a text where the user clicked while the page was loading, with all letters typed since', async () => {
  document.body.innerHTML = '<div tabindex="-1"><canvas></canvas></div>';
  const stage = document.querySelector('div') as HTMLElement;
  const surface = createSlideCanvas(document.querySelector('canvas') as HTMLCanvasElement, {
    mediaAddress: async () => null,
    words: () => ({}) as never,
    onChange() {},
    onSelection() {},
    onView() {},
  });
  await surface.show({
    width: 800,
    height: 600,
    own: [],
    master: [],
    viewKey: 'a',
    background: { preset: 'none', color: '#FFFFFF', patternScale: 1 },
    measure: { mmPerPx: null, unit: 'mm', calibratedAt: null },
    isReadOnly: false,
    key: 1,
  });
  const editor = createEditor(surface, {} as never);
  editor.chooseTool('text');
  document.execCommand = (_command, _ui, text = '') => {
    const field = document.activeElement as HTMLTextAreaElement;
    const { value, selectionStart: start, selectionEnd: end } = field;
    field.value = value.slice(0, start) + text + value.slice(end);
    field.selectionStart = start + text.length;
    return field.dispatchEvent(new Event('input'));
  };
  followWorkArea(stage);
  let load = () => {};
  const whenLoaded = (action: () => void) => {
    load = action;
  };
  let pageTurns = 0;
  const session = { pageTurns: () => pageTurns, holdPage: vi.fn() };
  const clicks = followWaitingClick(stage, { whenLoaded, session, editor, surface });

  function clickAndType(text: string): void {
    stage.focus();
    for (const type of ['mousedown', 'click'])
      stage.dispatchEvent(new MouseEvent(type, { bubbles: true, clientX: 30, clientY: 40 }));
    const early = document.activeElement as HTMLTextAreaElement;
    expect(early.tagName).toBe('TEXTAREA');
    early.value = text;
  }

  const texts = () => surface.storedObjects().map(({ text }) => text);
  clickAndType('for a page that the user leaves before it is loaded');
  pageTurns += 1;
  load();
  await expect.poll(() => clicks.isWaiting()).toBe(false);
  await pause(0);
  clickAndType('Hall');
  expect(surface.ownObjects()).toEqual([]);
  load();
  // Until then, the user can't open another page.
  await session.holdPage.mock.lastCall?.[0];
  expect(texts()).toEqual(['Hall']);
  expect(clicks.isWaiting()).toBe(false);

  // The next text is begun before the page is loaded. Its tool is chosen with a key.
  addEventListener('keydown', ({ key, defaultPrevented }) => {
    if (defaultPrevented) return;
    if (key === 't') editor.chooseTool('text');
  });
  const press = (key: string) =>
    document.activeElement?.dispatchEvent(new KeyboardEvent('keydown', { key, bubbles: true, cancelable: true }));
  await pause(0);
  editor.cancel();
  editor.chooseTool('text');
  clickAndType('Oak');
  for (const key of ['Escape', 't']) press(key);
  clickAndType('OakSofa');
  load();
  await session.holdPage.mock.lastCall?.[0];
  expect(texts()).toEqual(['Hall', 'Oak', 'Sofa']);

  // The user turns the page before the last text, which belongs to the next page.
  let textsAtTurn: unknown[] = [];
  addEventListener('keydown', async ({ key, defaultPrevented }) => {
    if (defaultPrevented || key !== 'PageDown') return;
    await session.holdPage.mock.lastCall?.[0];
    pageTurns += 1;
    textsAtTurn = texts();
  });
  await pause(0);
  editor.cancel();
  editor.chooseTool('text');
  clickAndType('Lamp');
  for (const key of ['PageDown', 't']) press(key);
  clickAndType('LampWool ru');
  load();
  await expect.poll(() => textsAtTurn).toEqual(['Hall', 'Oak', 'Sofa', 'Lamp']);
  await pause(0);
  // The last letter is typed while the text field is opening.
  surface.canvas.upperCanvasEl.addEventListener('mousedown', () => press('g'), { once: true });
  load();
  await expect.poll(texts).toEqual(['Hall', 'Oak', 'Sofa', 'Lamp', 'Wool rug']);

  // These clicks open a text. As shortcuts, the keys would delete all objects.
  editor.chooseTool('select');
  // At the first zoom, the handles would cover the text.
  surface.view.zoomTo(1);
  const runShortcut = vi.fn();
  addEventListener('keydown', ({ target }) => target === stage && runShortcut());
  for (const { details, isSelected = false, typed } of [
    { details: [1, 2], typed: 'Mat' },
    { details: [1, 1], typed: 'Tile' },
    { details: [1], isSelected: true, typed: 'Cork' },
  ]) {
    await pause(0);
    const text = surface.ownObjects().slice(-1);
    // An open text must be left before it can be selected.
    surface.endTextEditing();
    surface.select(isSelected ? text : []);
    const center = text[0]?.getCenterPoint().transform(surface.canvas.viewportTransform);
    const at = { bubbles: true, clientX: center?.x ?? 0, clientY: center?.y ?? 0 };
    stage.focus();
    for (const detail of details)
      for (const type of ['mousedown', 'click']) stage.dispatchEvent(new MouseEvent(type, { ...at, detail }));
    const early = document.activeElement as HTMLTextAreaElement;
    for (const keys of [{ key: 'a', code: 'KeyA', keyCode: 65, ctrlKey: true }, { key: 'Backspace' }])
      early.dispatchEvent(new KeyboardEvent('keydown', { ...keys, bubbles: true, cancelable: true }));
    early.value = typed;
    // A loaded page has no selection.
    surface.select([]);
    load();
    await expect.poll(texts).toEqual(['Hall', 'Oak', 'Sofa', 'Lamp', typed]);
    expect(runShortcut).not.toHaveBeenCalled();
  }
  clicks.stop();
});
