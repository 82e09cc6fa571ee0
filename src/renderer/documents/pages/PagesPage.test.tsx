// @vitest-environment jsdom
import { MantineProvider } from '@mantine/core';
import { act } from 'react';
import { createRoot } from 'react-dom/client';
import { expect, test, vi } from 'vitest';
import PagesPage from './PagesPage.tsx';

Object.assign(globalThis, { IS_REACT_ACT_ENVIRONMENT: true });

vi.mock('./detail/PageDetail.tsx', () => ({ PageDetail: () => null }));

test('lists a page that a colleague creates while the list is shown', async () => {
  const titles = ['Floor'];
  const invoke = async (channel: string) => {
    if (channel !== 'pages:list') throw new Error(channel);
    return { success: true, pages: titles.map((title) => ({ id: title, boardId: 'project', title, content: [] })) };
  };
  globalThis.tarvexbrdBridge = { invoke, flags: {} } as never;
  const place = document.body.appendChild(document.createElement('div'));
  const root = createRoot(place);
  const screen = (
    <MantineProvider>
      <PagesPage params={{ id: 'project' }} />
    </MantineProvider>
  );
  await act(async () => root.render(screen));
  expect(place.textContent).toContain('Floor');
  titles.push('Wall');
  vi.spyOn(Date, 'now').mockReturnValue(Date.now() + 20_000);
  await act(async () => dispatchEvent(new Event('focus')));
  expect(place.textContent).toContain('Wall');
  act(() => root.unmount());
});
