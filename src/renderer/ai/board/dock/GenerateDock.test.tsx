// @vitest-environment jsdom
import { MantineProvider } from '@mantine/core';
import { act } from 'react';
import { expect, test, vi } from 'vitest';
import { openTestScreen } from '../../../ui/testScreen.ts';
import { type AiTool, type DockPanelProps, registerAiTools } from '../../tools/registry.ts';
import { generateDock } from '../generateDock.ts';

vi.mock('../../../board/canvas/CanvasContext.ts', () => ({
  useCanvas: () => ({ board: { boardId: 'b' } }),
  useBoardView: () => true,
}));
vi.mock('../../run/teamScope.ts', () => ({ canGenerateOn: () => true }));
vi.mock('./usePromptDraft.ts', () => ({ usePromptDraft: () => {} }));

import { GenerateDock } from './GenerateDock.tsx';

test('Escape closes an open menu of the dock first, and then the dock', async () => {
  registerAiTools([
    {
      id: 'create',
      label: 'tools:ai.create',
      icon: () => null,
      dock: { order: 1, Panel: ({ menu }: DockPanelProps) => menu },
    },
  ] as unknown as AiTool[]);
  generateDock.setState({ isOpen: true });
  // Unlike the provider of the test screen, this one renders menus outside of the dock, as the program does.
  const { screen, close } = await openTestScreen(
    <MantineProvider>
      <GenerateDock />
    </MantineProvider>,
  );
  const button = screen.querySelector('button') as HTMLElement;
  const pressEscape = (target: Element | null) =>
    act(async () => target?.dispatchEvent(new KeyboardEvent('keydown', { key: 'Escape', bubbles: true })));

  await act(async () => {
    button.click();
    await vi.waitUntil(() => document.querySelector('[role="menuitemradio"]'));
  });
  await pressEscape(document.querySelector('[role="menuitemradio"]'));
  expect(generateDock.getState().isOpen).toBe(true);
  expect(button.getAttribute('aria-expanded')).toBe('false');
  await pressEscape(button);
  expect(generateDock.getState().isOpen).toBe(false);
  close();
});
