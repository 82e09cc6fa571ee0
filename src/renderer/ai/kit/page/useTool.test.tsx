// @vitest-environment jsdom
import { act } from 'react';
import { createRoot } from 'react-dom/client';
import { expect, test, vi } from 'vitest';
import type { ProjectId } from '../../../../shared/ids.ts';
import { projects } from '../../../project/index.ts';
import { type AiTool, registerAiTools } from '../../tools/registry.ts';
import { useTool } from './useTool.ts';

Object.assign(globalThis, { IS_REACT_ACT_ENVIRONMENT: true });

vi.mock('./useResultBoard.ts', () => ({
  useResultBoard: (boardId: ProjectId | null) => ({ status: boardId ? 'open' : 'none', session: null }),
}));

function Destination() {
  const { boardId, board } = useTool('create');
  return `${boardId} ${board.status}`;
}

const listProjects = (ids: readonly string[], currentBoardId: string | null) =>
  projects.store.setState({
    projects: [{ id: 'folder', name: 'Clients', boards: ids.map((id) => ({ id, name: id })) }] as never,
    currentBoardId,
    isComplete: true,
  });

test('adds no result to another project if the shown one is closed or deleted', async () => {
  registerAiTools([{ id: 'create' } as unknown as AiTool]);
  listProjects(['house', 'office'], 'office');
  const screen = document.createElement('div');
  const root = createRoot(screen);
  await act(async () => root.render(<Destination />));
  expect(screen.textContent).toBe('office open');
  await act(async () => listProjects(['house', 'office'], 'house'));
  expect(screen.textContent).toBe('office open');
  await act(async () => listProjects(['house'], 'house'));
  expect(screen.textContent).toBe('office failed');
  await act(async () => root.unmount());
});
