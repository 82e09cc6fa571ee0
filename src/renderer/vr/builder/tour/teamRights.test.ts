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

const REMOVED = { readOnly: true, error: 'vr_team_source_forbidden' };

it.each([
  ['makes the tour read-only as soon as the user is removed from the team', {}, REMOVED],
  ['makes the tour editable as soon as the user is in the team again', REMOVED, { readOnly: false, error: null }],
])('%s', async (_, before, status) => {
  const isChecked = () => bridge.invokeMain.mock.calls.some(([, { action }]) => action === 'heartbeat');
  bridge.invokeMain.mockImplementation(async () => ({ success: true, status: isChecked() ? status : before }));
  const project = { ...createEmptyVrProject('Loft'), teamSource: { organizationId: 'studio' } as never };
  tourSession.open({ project, ...before });
  const stop = followTeamRights();
  await vi.waitFor(() => expect(tourSession.store.getState().source).toMatchObject(status));
  stop();
  tourSession.close();
  bridge.invokeMain.mockClear();
});
