// @vitest-environment jsdom
import { afterEach, expect, test, vi } from 'vitest';
import { createStore } from 'zustand';
import type { RepeatedInput } from '../../../../shared/channels/window.ts';
import { keepInputOf } from '../../../platform/pages/earlyInput.ts';
import type { Workspace } from './createWorkspace.ts';
import { keepInputWhileLoading } from './keepInputWhileLoading.ts';

const repeated: string[] = [];
vi.mock('../../../ui/index.ts', () => ({ addToast: vi.fn() }));
vi.mock('../../../bridge/index.ts', () => ({
  invokeMain: async (_channel: string, input: RepeatedInput) => void repeated.push(input.type),
}));

afterEach(() => vi.useRealTimers());

test.each([
  { case: 'repeats a click and a key on a page that was loading', opens: 'plan', expected: ['click', 'key'] },
  { case: 'drops them if a colleague has started to edit', opens: 'plan', access: 'locked', expected: [] },
  { case: 'drops them if the user opens another page meanwhile', opens: 'hall', expected: [] },
  {
    case: 'repeats them if the new page opens late, because a photo is still being added to the last one',
    opens: 'hall',
    isWaiting: true,
    expected: ['click', 'key'],
  },
])('$case', async ({ opens, access = 'editing', isWaiting = false, expected }) => {
  vi.useFakeTimers();
  repeated.length = 0;
  document.body.innerHTML = '<main><button>Hall</button><section tabindex="-1"></section></main>';
  const [stage, thumbnail] = [document.querySelector('section'), document.querySelector('button')] as [
    HTMLElement,
    HTMLElement,
  ];
  const slides = { activePageId: 'plan' };
  const store = createStore(() => ({ isChanging: false, canvasVersion: 1, access: 'editing', document: slides }));
  let shown = 1;
  let load = () => {};
  const wall = { id: 'wall' };
  const surface = {
    page: () => ({ key: shown }),
    selected: () => (shown === 1 ? [wall] : []),
    ownObjects: () => [wall],
    select: vi.fn(),
    focusOpenText: () => false,
    isTextSuspended: () => false,
  };
  const whenLoaded = (action: () => void) => {
    load = action;
  };
  const stop = keepInputWhileLoading(stage, { session: { store }, surface, whenLoaded } as unknown as Workspace);
  store.setState({ canvasVersion: 2 });

  const click = (target: HTMLElement) => {
    for (const type of ['pointerdown', 'mousedown', 'mouseup', 'click'])
      target.dispatchEvent(new MouseEvent(type, { bubbles: true, cancelable: true }));
  };
  const openPage = vi.fn(() => store.setState({ document: { activePageId: opens } }));
  thumbnail.addEventListener('click', openPage);
  click(stage);
  document.activeElement?.dispatchEvent(new KeyboardEvent('keydown', { key: 'Delete', bubbles: true }));
  // After some seconds, the other pages can be opened again.
  await vi.advanceTimersByTimeAsync(6_000);
  if (isWaiting) openPage();
  else click(thumbnail);
  expect(openPage).toHaveBeenCalledOnce();
  store.setState({ access });
  shown = 2;
  load();
  await vi.advanceTimersByTimeAsync(1_000);
  expect(repeated).toEqual(expected);
  expect(surface.select).toHaveBeenCalledWith([wall]);
  expect(document.querySelector('textarea')).toBeNull();
  stop();
});

test('ends the waiting of earlier input if the slides open without the right to edit', () => {
  document.body.innerHTML = '<section tabindex="-1"></section>';
  const stage = document.querySelector('section') as HTMLElement;
  keepInputOf(stage);
  expect(document.querySelector('textarea')).not.toBeNull();
  const store = createStore(() => ({ isChanging: false, canvasVersion: 1, access: 'elsewhere', document: {} }));
  keepInputWhileLoading(stage, { session: { store }, surface: { page: () => null } } as unknown as Workspace)();
  expect(document.querySelector('textarea')).toBeNull();
});
