// @vitest-environment jsdom
import { expect, test } from 'vitest';
import { bindZoomShortcuts } from './pageZoom.ts';

test('zooms with Ctrl and the mouse wheel, and ignores other keys and plain scrolling', () => {
  const page = document.createElement('div');
  let zoom = 1;
  const release = bindZoomShortcuts(page, {
    getZoom: () => zoom,
    setZoom: (next) => {
      zoom = next;
    },
  });
  const wheel = (deltaY: number, ctrlKey = true) => page.dispatchEvent(new WheelEvent('wheel', { deltaY, ctrlKey }));
  const zeroKey = (shiftKey: boolean) =>
    page.dispatchEvent(new KeyboardEvent('keydown', { key: '0', ctrlKey: true, shiftKey }));
  wheel(-100, false);
  expect(zoom).toBe(1);
  for (let turn = 0; turn < 9; turn += 1) wheel(-100);
  expect(zoom).toBe(2);
  zeroKey(true);
  expect(zoom).toBe(2);
  zeroKey(false);
  expect(zoom).toBe(1);
  release();
  wheel(100);
  expect(zoom).toBe(1);
});
