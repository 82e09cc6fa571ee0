/** Windows show the right reason only if every area passes on that the server could not be reached. */
import { expect, it } from 'vitest';
import { createAccountFences } from '../accountFences.ts';
import type { ProjectAccount } from '../projectAccount.ts';
import { getBoardReviewSnapshot } from '../reviews/boardReviewRepository.ts';
import { starTeamBoard } from '../team/teamBoardStars.ts';
import { clientAnswering, createTestSessions } from '../testClient.ts';
import { respondBoardInvite } from './boardInvitations.ts';
import { respondInvite } from './folderMemberships.ts';
import { createLinkInviteClient } from './linkInviteClient.ts';
import { createPublicBoardLinkClient } from './publicBoardLinkClient.ts';

/**
 * The sessions, the fences and the expected account scope all use this id, so no request fails
 * because the accounts differ.
 */
const USER = '3f2c8a52-8d5e-4b1a-9c3d-0123456789ab';
const inviteId = '11111111-1111-4111-8111-111111111111';
const TEAM_STAR = { boardId: 'teamboard_1', starred: true };
/**
 * Throws the kind of error that Node's fetch gives when no connection can be made. The return type
 * `never` lets it stand in for a function of any result type.
 */
const fail = (): never => {
  throw new TypeError('fetch failed');
};
const { client } = clientAnswering(fail);
/**
 * The star is the one request here that runs inside an account fence. The context stays current,
 * so a changed account cannot replace the network error as the reason.
 */
const { runBoardAccountOperation } = createAccountFences({
  getUserWriteContext: () => ({ client, userId: USER }),
  isContextCurrent: () => true,
} as unknown as ProjectAccount);
/**
 * The function is async so that the error arrives as a rejected promise, like that of a real
 * request, and not as a synchronous throw.
 */
const options = { requestJson: async () => fail(), sessions: createTestSessions(USER).sessions };
const expectedAccountScope = { userId: USER, generation: 1 };

it.each([
  ['an invitation to a project', () => respondBoardInvite(client, USER, { inviteId, accept: true })],
  ['an invitation to a folder', () => respondInvite(client, USER, { inviteId, accept: true })],
  ['the comments', () => getBoardReviewSnapshot(client, USER, { boardId: 'b' })],
  [
    'the star of a team project',
    () => runBoardAccountOperation({ expectedUserId: USER }, () => starTeamBoard(client, TEAM_STAR)),
  ],
  ['an invite link', () => createLinkInviteClient(options).revoke({ expectedAccountScope, inviteId })],
  ['guest links', () => createPublicBoardLinkClient(options).list({ expectedAccountScope })],
])('%s: reports that the server could not be reached', async (_what, request) => {
  // A request may resolve with a failure or reject with a coded error. The rejection is converted
  // to the shape of the resolved failure, so one expectation covers both.
  const answer = await request().catch((error: { code: string }) => ({ success: false, error: error.code }));
  expect(answer).toMatchObject({ success: false, error: 'network_unavailable' });
});
