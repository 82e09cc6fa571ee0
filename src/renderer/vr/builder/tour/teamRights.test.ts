// @vitest-environment jsdom
import { expect, it, vi } from 'vitest';
import { createEmptyVrProject } from '../../../../shared/vr/vrProjectSchema.ts';
import { followTeamRights } from './teamRights.ts';
import { tourSession } from './tourSession.ts';

const bridge = vi.hoisted(() => ({ invokeMain: vi.fn() }));
vi.mock('../../../bridge/index.ts', () => bridge);
vi.mock('../../../project/access/inviteNotices.ts', () => ({
  followRights(check: () => void) {
    check();
    return () => {};
  },
}));

it('makes the tour read-only as soon as the user is removed from the team', async () => {
  const status = { readOnly: true, error: 'vr_team_source_forbidden' };
  const isChecked = () => bridge.invokeMain.mock.calls.some(([, { action }]) => action === 'heartbeat');
  bridge.invokeMain.mockImplementation(async () => ({ success: true, status: isChecked() ? status : {} }));
  const project = { ...createEmptyVrProject('Loft'), teamSource: { organizationId: 'studio' } as never };
  tourSession.open({ project, readOnly: false });
  const stop = followTeamRights();
  await vi.waitFor(() => expect(tourSession.store.getState().source).toMatchObject(status));
  stop();
  tourSession.close();
});
