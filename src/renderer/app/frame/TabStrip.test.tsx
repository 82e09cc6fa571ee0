// @vitest-environment jsdom
import { act } from 'react';
import { expect, test, vi } from 'vitest';
import { showTopBarTabs } from '../../platform/topBarTabs.ts';
import { openTestScreen } from '../../ui/testScreen.ts';
import { TabStrip } from './TabStrip.tsx';

test('scrolls to the tab of the opened project, also to the first one after the home screen', async () => {
  class Observer {
    observe: () => void;
    disconnect() {}
    constructor(onResize: () => void) {
      this.observe = onResize;
    }
  }
  vi.stubGlobal('ResizeObserver', Observer);
  const shown: (string | null)[] = [];
  Element.prototype.scrollIntoView = function () {
    shown.push(this.textContent);
  };
  const openTab = (opened: string | null) =>
    showTopBarTabs(['Cafe', 'Loft'].map((title) => ({ id: title, title, current: title === opened, open() {} })));
  openTab('Loft');
  const { close } = await openTestScreen(<TabStrip />);
  for (const opened of [null, 'Cafe']) await act(async () => openTab(opened));
  expect(shown).toEqual(['Loft', 'Cafe']);
  close();
});
