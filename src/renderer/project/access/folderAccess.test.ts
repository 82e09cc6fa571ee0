/*
 * Checks which people gain or lose access when shared projects move between folders. The table
 * passes plain lists of people to planAccessChange, and the last test goes through
 * readAccessChange. The invite id decides the losing cases: a project member whose id also occurs
 * in the source folder got in through that folder, while "own-invite" marks access that survives
 * the move.
 */
import { expect, test } from 'vitest';
import { planAccessChange, readAccessChange } from './folderAccess.ts';

const person = (name: string, inviteId: string, standing: 'member' | 'invited' = 'member') => ({
  userId: name,
  name,
  inviteId,
  standing,
});
const viaSource = person('Jun', 'source-invite');
const viaProject = person('Jun', 'own-invite');

test.each([
  ['is gained', { source: [], target: [viaSource], project: [] }, { gain: ['Jun'], lose: [] }],
  ['is lost', { source: [viaSource], target: [], project: [viaSource] }, { gain: [], lose: ['Jun'] }],
  ['stays with an invitation', { source: [viaSource], target: [], project: [viaProject] }, { gain: [], lose: [] }],
  ['stays in both folders', { source: [viaSource], target: [viaSource], project: [viaSource] }, { gain: [], lose: [] }],
  ['starts later', { source: [], target: [person('Jun', 'i', 'invited')], project: [] }, { gain: ['Jun'], lose: [] }],
])('knows when the access of a person %s', (_name, people, change) => {
  expect(planAccessChange(people)).toEqual(change);
});

test('does not ask about a project in a shared document that only its owner can open', async () => {
  const boards = [{ id: 'b', name: 'House', collaborationSharingMode: 'solo' as const }];
  // The empty object can stand in for the sharing argument because a solo board is filtered out
  // before anybody's access is read.
  const change = await readAccessChange({ boards, from: 'own', to: 'shared-folder' }, {} as never);
  expect(change).toEqual({ gain: [], lose: [] });
});
