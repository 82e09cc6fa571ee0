import { expect, it } from 'vitest';
import { sourceProblemOf } from './sourceState.ts';

const editor = { userId: 'bo', displayName: 'Bo', email: null };

it.each([
  ['nothing while the next save only waits', { dirty: true }, null, null],
  ['edits that the cloud refuses', { dirty: true, error: 'vr_team_source_asset_size_invalid' }, null, 'unsent'],
  ['nothing once they were sent', { dirty: false, error: 'http_400' }, null, null],
  ['a failed save on this computer first', { dirty: true, error: 'http_400' }, 'ENOSPC', 'refused'],
  ['a colleague who edits', { readOnly: true, editor }, 'vr_team_source_read_only', 'editor'],
  ['a newer cloud version', { readOnly: true, error: 'vr_team_source_revision_conflict' }, null, 'conflict'],
  ['a former member', { readOnly: true, dirty: true, error: 'vr_team_source_forbidden' }, null, 'removed'],
  ['a deleted tour', { readOnly: true, error: 'vr_team_source_not_found' }, null, 'deleted'],
  ['a lost connection first', { readOnly: true, dirty: true, error: 'vr_source_unreachable' }, null, 'offline'],
])('reports %s', (_case, source, saveError, problem) => {
  expect(sourceProblemOf(source, saveError)).toBe(problem);
});
