// @vitest-environment jsdom
import { act } from 'react';
import { createRoot } from 'react-dom/client';
import { afterEach, expect, test, vi } from 'vitest';
import { createStore } from 'zustand/vanilla';
import type { NodeViewProps } from '../../board/nodes/nodeView.ts';
import { PreviewContext, previewViews } from './documentPreviews.tsx';

Object.assign(globalThis, { IS_REACT_ACT_ENVIRONMENT: true });

const changes = createStore(() => ({ changedDocuments: [] as readonly string[] }));
const Page = previewViews.noteNode?.View as React.ComponentType<Pick<NodeViewProps, 'node'>>;

/**
 * Renders into the body itself, so its text is exactly that of the card. Each test must call the
 * returned function before another card is opened.
 */
function openCard(): () => void {
  const node = { id: 'card', type: 'noteNode', data: { pageId: 'page_1', title: 'Floor' } } as unknown;
  const root = createRoot(document.body);
  act(() =>
    root.render(
      <PreviewContext value={{ ticket: 'ticket', changes }}>
        <Page node={node as NodeViewProps['node']} />
      </PreviewContext>,
    ),
  );
  return () => act(() => root.unmount());
}

const pageWith = (words: string) => Response.json({ kind: 'page', icon: null, lines: [{ kind: 'text', words }] });

afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

test('waits for a document that arrives after its card, and explains one that stays missing', async () => {
  vi.useFakeTimers();
  // The first three requests see 3, 2 and 1 and get a 404, and the fourth gets the page.
  let arrivesAfter = 3;
  vi.stubGlobal('fetch', async () =>
    arrivesAfter-- > 0 ? new Response(null, { status: 404 }) : pageWith('Oak floor'),
  );
  const showCard = async (ms: number) => {
    const close = openCard();
    // The set keeps each different text once, in the order of appearance, so an error shown
    // between the title and the page would fail the test.
    const shown = new Set<string>();
    for (let time = 0; time < ms; time += 500) {
      await act(() => vi.advanceTimersByTimeAsync(500));
      shown.add(document.body.textContent ?? '');
    }
    close();
    return [...shown];
  };

  expect(await showCard(8_000)).toEqual(['Floor', 'FloorOak floor']);
  // Infinity stays the same when it is decremented, so the document never arrives.
  arrivesAfter = Number.POSITIVE_INFINITY;
  expect(await showCard(40_000)).toEqual(['Floor', 'Floorguest:noPreview']);
});

test('removes what the studio has hidden as soon as the server reports the change', async () => {
  const answers: ((answer: Response) => void)[] = [];
  vi.stubGlobal('fetch', () => new Promise<Response>((resolve) => answers.push(resolve)));
  const answer = (request: number, words: string) => act(async () => answers[request]?.(pageWith(words)));
  const close = openCard();
  await answer(0, 'Cost 5,000');
  // The card shows page_1, so the change of page_2 must cause no request. The first request and
  // the two for page_1 make three.
  for (const id of ['page_2', 'page_1', 'page_1']) act(() => changes.setState({ changedDocuments: [id] }));
  expect(answers).toHaveLength(3);
  // The newest request is answered first. The older answer then comes last and must not replace
  // it.
  await answer(2, 'Oak');
  // The server has read this one before the change.
  await answer(1, 'Cost 5,000');
  expect(document.body.textContent).toBe('FloorOak');
  close();
});
