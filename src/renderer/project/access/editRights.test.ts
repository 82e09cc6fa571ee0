/*
 * Checks how the role and the read-only mark together decide whether an account may edit a
 * project's documents.
 */
import { expect, test } from 'vitest';
import { canEditProjectItems } from './editRights.ts';

// Read-only takes nothing from an editor of the team, but for an external editor it decides the
// result.
test.each([
  ['team-collaboration', 'editor', true, true],
  ['team-external-collaboration', 'external_editor', false, true],
  ['team-external-collaboration', 'external_editor', true, false],
])('a board in the mode %s, for an %s, with readOnly %s: may edit documents %s', (...given) => {
  const [accessMode, accessRole, readOnly, mayEdit] = given;
  const access = { scopeType: 'team', accessMode, authorityKind: accessMode, accessRole, readOnly };
  const board = { id: 'board', name: 'Lobby', ...access };
  const project = { id: 'project', name: 'Hotel', boards: [board], ...access };
  expect(canEditProjectItems({ board, project })).toBe(mayEdit);
});
