// @vitest-environment jsdom
import { act } from 'react';
import { createRoot } from 'react-dom/client';
import { expect, test, vi } from 'vitest';
import { createVrScene } from '../../../../shared/vr/scenes.ts';
import { createEmptyVrProject } from '../../../../shared/vr/vrProjectSchema.ts';
import { tourSession } from '../tour/tourSession.ts';
import { WorkspaceContext, type WorkspaceValue } from '../workspaceContext.ts';
import { useImport } from './useImport.ts';

const bridge = vi.hoisted(() => ({ invokeMain: vi.fn() }));
vi.mock('../../../bridge/index.ts', () => ({ ...bridge, pathForFile: () => '/photos/hall.jpg' }));
vi.mock('../../../ui/index.ts', () => ({ addToast: vi.fn() }));
Object.assign(globalThis, { IS_REACT_ACT_ENVIRONMENT: true });

let add: ReturnType<typeof useImport>['add'] | undefined;
function Panel() {
  ({ add } = useImport());
  return null;
}

test.each([
  { event: null, isShown: true },
  { event: 'pointerdown', isShown: false },
  { event: 'keydown', isShown: false },
])('shows an imported scene unless the user has begun something else: $event', async ({ event, isShown }) => {
  const showScene = vi.fn();
  const root = createRoot(document.createElement('div'));
  const workspace = { showScene, typeId: '' } as unknown as WorkspaceValue;
  act(() =>
    root.render(
      <WorkspaceContext value={workspace}>
        <Panel />
      </WorkspaceContext>,
    ),
  );
  tourSession.open({ project: createEmptyVrProject('Loft') });
  bridge.invokeMain.mockImplementation(async () => {
    if (event) document.body.dispatchEvent(new Event(event, { bubbles: true }));
    return { success: true, scene: createVrScene({ id: 'hall' }) };
  });
  await act(async () => add?.([new File([], 'hall.jpg')]));
  expect(showScene.mock.calls).toEqual(isShown ? [['hall']] : []);
  tourSession.close();
  act(() => root.unmount());
});
