import { expect, it, vi } from 'vitest';
import { createEmptyVrProject } from '../../../../shared/vr/project.ts';
import { tourSession } from '../tour/tourSession.ts';
import { restoreTour } from './exporting.ts';

const bridge = vi.hoisted(() => ({ invokeMain: vi.fn(), onMainEvent: () => () => {}, sendToMain: vi.fn() }));
vi.mock('../../../bridge/index.ts', () => bridge);
vi.mock('../../../ui/index.ts', () => ({ addToast: vi.fn() }));

it('does not replace a tour that the user has opened during a restore', async () => {
  const restored = { success: true, projectId: 'vr_project_restored' };
  bridge.invokeMain.mockResolvedValue(restored);
  expect(await restoreTour('org_1')).toEqual({ projectId: restored.projectId });

  tourSession.open({ project: createEmptyVrProject('Another tour') });
  expect(await restoreTour('org_1')).toBeNull();
  const release = { action: 'release', projectId: restored.projectId };
  expect(bridge.invokeMain).toHaveBeenLastCalledWith('vr-builder:team-source', release);
});
