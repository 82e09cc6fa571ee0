// @vitest-environment jsdom
import { Check } from 'lucide-react';
import { act } from 'react';
import { expect, test } from 'vitest';
import { createStore } from 'zustand/vanilla';
import { openTestScreen } from '../../ui/testScreen.ts';
import { createMemoryAssets } from '../assets/memoryAssets.ts';
import { CanvasContext } from '../canvas/CanvasContext.ts';
import { createCanvas } from '../canvas/canvas.ts';
import { createMemoryBackEnd } from '../store/memoryBackEnd.ts';
import { createOpenBoard } from '../store/openBoard.ts';
import { ActionButtons } from './ActionButtons.tsx';

test('shows an action as soon as its feature offers it, without another change of the board', async () => {
  const store = createStore(() => ({ isOpen: false }));
  const finish = { id: 'finish', group: 'file', icon: Check, label: 'officeFiles:finish', run() {} } as const;
  const feature = {
    id: 'files',
    actions: [{ ...finish, visible: () => store.getState().isOpen }],
    followActions: store.subscribe,
  };
  const board = createOpenBoard({ boardId: 'b', backEnd: createMemoryBackEnd({ boardId: 'b', body: {} }) });
  const canvas = createCanvas({ board, assets: createMemoryAssets(), features: [feature] });
  const { screen, close } = await openTestScreen(
    <CanvasContext value={{ canvas } as never}>
      <ActionButtons groups={['file']} />
    </CanvasContext>,
  );
  expect(screen.querySelectorAll('button')).toHaveLength(0);
  await act(async () => store.setState({ isOpen: true }));
  expect(screen.querySelectorAll('button')).toHaveLength(1);
  close();
});
