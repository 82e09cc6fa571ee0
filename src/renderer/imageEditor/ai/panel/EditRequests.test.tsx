// @vitest-environment jsdom
import { MantineProvider } from '@mantine/core';
import { act } from 'react';
import { createRoot } from 'react-dom/client';
import { expect, test, vi } from 'vitest';
import { useStore } from 'zustand';

// React expects this flag wherever act is used and warns without it.
Object.assign(globalThis, { IS_REACT_ACT_ENVIRONMENT: true });
// jsdom has no matchMedia, which Mantine may call while it renders.
vi.stubGlobal('matchMedia', () => ({ matches: false, addEventListener() {}, removeEventListener() {} }));

/**
 * Vitest moves vi.mock above the imports, so an object that its factory uses has to be created in
 * vi.hoisted.
 */
const picker = vi.hoisted(() => ({ onPick: (_: DraftReference) => {} }));
// Renders nothing and keeps the latest onPick, so that a test can pick a reference without the
// real picker.
vi.mock('./FloatingReferencePicker.tsx', () => ({
  FloatingReferencePicker: ({ onPick }: typeof picker) => {
    picker.onPick = onPick;
    return null;
  },
}));
/**
 * One object serves as both the UI state and the document state. The mock reads it only when a
 * component renders, so it exists by then.
 */
const state = { getState: () => ({ isBusy: false, selection: null }) };
vi.mock('../../page/editorContext.ts', () => ({
  useEditorDocument: () => null,
  useImageEditor: () => ({ editor: { ui: state, document: { state } } }),
}));

import { aiPanel, type DraftReference, newRequest } from '../aiPanelState.ts';
import { EditRequests } from './EditRequests.tsx';

test('keeps what the user has typed while the reference was being stored', async () => {
  const request = newRequest();
  aiPanel.setState({ requests: [request] });
  const root = createRoot(document.body.appendChild(document.createElement('div')));
  await act(async () =>
    root.render(
      <MantineProvider env="test">
        <EditRequests requests={[request]} boardId={null} />
      </MantineProvider>,
    ),
  );
  // The component keeps its fixed requests prop and never sees this text. The reference can only
  // end up beside it if the change is merged into the stored request.
  aiPanel.setState({ requests: [{ ...request, prompt: 'a green sofa' }] });
  const reference = { assetId: 'sofa', label: 'Sofa', boardId: null };
  await act(async () => picker.onPick(reference));
  expect(aiPanel.getState().requests).toEqual([{ ...request, prompt: 'a green sofa', reference }]);
});

/**
 * Passes on the stored requests, so that an added one is rendered.
 */
function Panel() {
  return <EditRequests requests={useStore(aiPanel).requests} boardId={null} />;
}

test('continues in the request that the user has added', async () => {
  aiPanel.setState({ requests: [newRequest()] });
  const root = createRoot(document.body.appendChild(document.createElement('div')));
  await act(async () =>
    root.render(
      <MantineProvider env="test">
        <Panel />
      </MantineProvider>,
    ),
  );
  // The root of the first test is still in the body. The last button is the one that adds a
  // request, in the root appended last.
  await act(async () => [...document.querySelectorAll('button')].at(-1)?.click());
  expect(document.activeElement).toBe([...document.querySelectorAll('textarea')].at(-1));
});
