// @vitest-environment jsdom

import { DesktopDialogService, Dialog, IDialogService } from '@univerjs/preset-sheets-core';
import { Injector } from '@univerjs/presets';
import { createElement } from 'react';
import { createRoot } from 'react-dom/client';
import { expect, test, vi } from 'vitest';
import { keepDialogsInWindow } from './dialogPositions.ts';

function prepareDialogs() {
  let resize = () => {};
  class Observer {
    constructor(onResize: () => void) {
      resize = onResize;
    }
    observe() {}
  }
  vi.stubGlobal('ResizeObserver', Observer);
  const parts = { registerComponent: () => ({ dispose() {} }) };
  const dialogs = new DesktopDialogService(new Injector(), parts as never, { closeAll() {} } as never);
  keepDialogsInWindow(new Injector([[IDialogService, { useValue: dialogs }]]), document.body);
  return { dialogs, resize: () => resize() };
}

test('removes a closed dialog, so that it opens inside a window that was made smaller', () => {
  const { dialogs } = prepareDialogs();
  const shown: string[][] = [];
  dialogs.getDialogs$().subscribe((options) => shown.push(options.map(({ id }) => id)));
  for (const id of ['search', 'format']) dialogs.open({ id });
  dialogs.close('search');
  expect(shown.at(-1)).toEqual(['format']);
});

test('moves an open dialog into a window that becomes smaller', async () => {
  const { resize } = prepareDialogs();
  const defaultPosition = { x: 900, y: 50 };
  const props = { open: true, draggable: true, mask: false, title: 'Search', defaultPosition, children: null };
  createRoot(document.body.appendChild(document.createElement('div'))).render(createElement(Dialog, props));
  const position = () => document.querySelector<HTMLElement>('[role="dialog"]')?.style.transform;
  await vi.waitFor(() => expect(position()).toBe('translate(900px, 50px)'));
  vi.spyOn(document.documentElement, 'clientWidth', 'get').mockReturnValue(700);
  vi.spyOn(document.documentElement, 'clientHeight', 'get').mockReturnValue(500);
  resize();
  await vi.waitFor(() => expect(position()).toBe('translate(700px, 50px)'));
});
