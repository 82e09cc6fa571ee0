// @vitest-environment jsdom
import { act } from 'react';
import { expect, test, vi } from 'vitest';
import { createStore } from 'zustand';
import { openTestScreen } from '../../../ui/testScreen.ts';
import type { Workspace } from '../editor/createWorkspace.ts';
import { WorkspaceContext } from '../workspaceContext.ts';
import { PropertyPanel } from './PropertyPanel.tsx';

vi.mock('react-i18next', () => ({ useTranslation: () => ({ t: String }) }));

test('leaves the name of a dimension with Escape, so that the next letter is a shortcut again', async () => {
  const selection = { kind: 'measure', count: 1, id: 'wall', opacity: 1, measureName: '' };
  const workspace = {
    editor: { store: createStore(() => ({ tool: 'select', selection })) },
    session: { store: createStore(() => ({ access: 'editing' })) },
    commands: {},
    surface: { selected: () => [], focusOpenText: () => false },
  } as unknown as Workspace;
  const { screen, close } = await openTestScreen(
    <WorkspaceContext value={workspace}>
      <PropertyPanel />
    </WorkspaceContext>,
  );
  const field = screen.querySelector('input');
  await act(async () => field?.focus());
  expect(document.activeElement).toBe(field);
  await act(async () => void field?.dispatchEvent(new KeyboardEvent('keydown', { key: 'Escape', bubbles: true })));
  expect(document.activeElement).toBe(document.body);
  close();
});
