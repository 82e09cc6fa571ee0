// @vitest-environment jsdom
import { act } from 'react';
import { createRoot } from 'react-dom/client';
import { expect, test, vi } from 'vitest';
import type { NodeViewProps } from '../../board/nodes/nodeView.ts';
import { GuestTicket, previewViews } from './documentPreviews.tsx';

Object.assign(globalThis, { IS_REACT_ACT_ENVIRONMENT: true });

test('waits for a document that arrives after its card, and explains one that stays missing', async () => {
  vi.useFakeTimers();
  const lines = [{ kind: 'text', words: 'Oak floor' }];
  let arrivesAfter = 3;
  vi.stubGlobal('fetch', async () =>
    arrivesAfter-- > 0 ? new Response(null, { status: 404 }) : Response.json({ kind: 'page', icon: null, lines }),
  );
  const Page = previewViews.noteNode?.View as React.ComponentType<Pick<NodeViewProps, 'node'>>;
  const node = { id: 'card', type: 'noteNode', data: { pageId: 'page_1', title: 'Floor' } } as unknown;
  const showCard = async (ms: number) => {
    const root = createRoot(document.body);
    act(() =>
      root.render(
        <GuestTicket value="ticket">
          <Page node={node as NodeViewProps['node']} />
        </GuestTicket>,
      ),
    );
    const shown = new Set<string>();
    for (let time = 0; time < ms; time += 500) {
      await act(() => vi.advanceTimersByTimeAsync(500));
      shown.add(document.body.textContent ?? '');
    }
    act(() => root.unmount());
    return [...shown];
  };

  expect(await showCard(8_000)).toEqual(['Floor', 'FloorOak floor']);
  arrivesAfter = Number.POSITIVE_INFINITY;
  expect(await showCard(40_000)).toEqual(['Floor', 'Floorguest:noPreview']);
});
