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

it('keeps what the user goes on typing into the open text field after the removal', async () => {
  bridge.invokeMain.mockImplementation(async (channel: string) =>
    channel === 'vr-builder:save-config'
      ? { success: false, error: REMOVED.error }
      : { success: true, status: REMOVED },
  );
  const project = { ...createEmptyVrProject('Lo'), teamSource: { organizationId: 'studio' } as never };
  tourSession.open({ project });
  const field = document.body.appendChild(document.createElement('input'));
  field.focus();
  await tourSession.refreshSource();
  expect(tourSession.store.getState().source).toEqual(expect.objectContaining({ ...REMOVED, readOnly: false }));
  tourSession.edit((current) => ({ ...current, title: 'Loft' }));
  await tourSession.flush();
  field.remove();
  await tourSession.refreshSource();
  const { source, hasUnsaved, project: kept } = tourSession.store.getState();
  expect({ ...source, hasUnsaved, title: kept?.title }).toMatchObject({ ...REMOVED, hasUnsaved: true, title: 'Loft' });
  tourSession.close();
});
