// @vitest-environment jsdom
import { expect, it, vi } from 'vitest';
import { createEmptyVrProject } from '../../../../shared/vr/vrProjectSchema.ts';
import { followTeamRights } from './teamRights.ts';
import { isTourReadOnly, tourSession } from './tourSession.ts';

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

it.each([
  ['after the removal', REMOVED],
  ['after the connection was lost', { readOnly: true, dirty: false, error: 'vr_source_unreachable' }],
  ['while a colleague edits the tour', { readOnly: true, editor: { userId: 'ann' } }],
  ['after a colleague has changed the tour', { readOnly: true, dirty: false, error: 'vr_team_source_local_conflict' }],
])('keeps what the user goes on typing into the open text field %s', async (_, status) => {
  bridge.invokeMain.mockImplementation(async (channel: string) =>
    channel === 'vr-builder:save-config'
      ? { success: false, error: 'vr_team_source_read_only' }
      : { success: true, status },
  );
  const project = { ...createEmptyVrProject('Lo'), teamSource: { organizationId: 'studio' } as never };
  tourSession.open({ project });
  const field = document.body.appendChild(document.createElement('input'));
  field.focus();
  await tourSession.refreshSource();
  expect(isTourReadOnly(tourSession.store.getState())).toBe(false);
  tourSession.edit((current) => ({ ...current, title: 'Loft' }));
  await tourSession.flush();
  field.remove();
  await tourSession.refreshSource();
  expect(isTourReadOnly(tourSession.store.getState())).toBe(true);
  expect(tourSession.store.getState()).toMatchObject({ source: status, hasUnsaved: true, project: { title: 'Loft' } });
  tourSession.close();
});
