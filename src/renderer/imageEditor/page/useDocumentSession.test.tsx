// @vitest-environment jsdom
import { act, createElement } from 'react';
import { createRoot } from 'react-dom/client';
import { expect, test, vi } from 'vitest';
import { createStore } from 'zustand/vanilla';
import { addToast } from '../../ui/index.ts';
import { openSavedDocument } from '../document/session.ts';
import { noteSavedLater, useDocumentSession } from './useDocumentSession.ts';

vi.mock('../document/session.ts', () => ({ openSavedDocument: vi.fn() }));
vi.mock('../../ui/index.ts', async (original) => ({ ...(await original<object>()), addToast: vi.fn() }));
Object.assign(globalThis, { IS_REACT_ACT_ENVIRONMENT: true });

function Editor({ docId }: { docId: string }) {
  useDocumentSession({ boardId: null, canvasId: null, docId, picture: null }, null);
  return null;
}

test.each([
  ['tells the user about unsaved changes after a click on a tab', 'unsaved', () => {}, 1],
  ['tells the user that a conflict was left open', 'conflict', () => {}, 1],
  ['does not repeat what the dialog has said when the user saves later', 'unsaved', noteSavedLater, 0],
])('%s', async (_, status, leave, notices) => {
  const docId = 'doc';
  vi.mocked(addToast).mockClear();
  const close = vi.fn();
  vi.mocked(openSavedDocument).mockResolvedValue({
    docId,
    editor: { state: createStore(() => ({ revision: 1 })), reduced: { prepare: async () => {} } },
    state: createStore(() => ({ status, errorCode: null })),
    settle: async () => true,
    close,
  } as never);
  const root = createRoot(document.createElement('div'));
  await act(async () => root.render(createElement(Editor, { docId })));
  leave(docId);
  await act(async () => root.unmount());
  await vi.waitFor(() => expect(close).toHaveBeenCalledOnce());
  expect(addToast).toHaveBeenCalledTimes(notices);
});
