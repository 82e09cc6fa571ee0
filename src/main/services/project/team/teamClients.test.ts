/*
 * Runs the three team clients against a fake server and a fake session, and compares the exact
 * requests that they send. `open` builds all three clients on one request function and one
 * session, and records each request as a line of text. The first table covers how inputs become
 * requests, the second covers inputs that must be refused before anything is sent. The last test
 * changes the account while a request is under way, which the clients must notice after the answer
 * arrives.
 */
import { expect, test } from 'vitest';
import type { LooseRecord } from '../../../../shared/records/looseValues.ts';
import type { RequestJson } from '../../ai/server/paidAiServerClient.ts';
import { createTeamExternalEditorClient } from './teamExternalEditorClient.ts';
import { createTeamOrganizationFolderClient } from './teamOrganizationFolderClient.ts';
import { createTeamOrganizationMembershipClient } from './teamOrganizationMembershipClient.ts';

const userId = '11111111-1111-4111-8111-111111111111';
const other = '22222222-2222-4222-8222-222222222222';
/**
 * The generation differs on purpose from the session's own, which starts at 1. Requests with this
 * scope still succeed, so the clients compare the user and not this number.
 */
const expectedAccountScope = { userId, generation: 7 };
const organizationId = 'org_1';

/**
 * Each call has its own session and its own list of requests, so tests don't affect each other.
 * The answer 'switch' makes the account change during the request; every other value is simply
 * returned.
 */
function open(answer: unknown = { success: true }) {
  const sent: string[] = [];
  let current = { userId, generation: 1 };
  const requestJson: RequestJson = async (path, { method = 'GET', body, timeoutMs = null }) => {
    // Writes method, path, body and time limit in one line, such as `POST /path {"a":1} 90000`.
    // Missing parts become empty strings, and `trim` removes the spaces that they leave at the
    // end.
    sent.push([method, path, body ? JSON.stringify(body) : '', timeoutMs ?? ''].join(' ').trim());
    // The change happens after the request is recorded and before its answer is returned, so only
    // a check after the answer can see it.
    if (answer === 'switch') current = { userId: other, generation: 2 };
    return answer;
  };
  const sessions = {
    captureAccountScope: () => current,
    // Compares the scopes as JSON text, so the keys must be in the same order in both: `userId`,
    // then `generation`.
    isAccountScopeCurrent: (scope: unknown) => JSON.stringify(scope) === JSON.stringify(current),
  };
  const options = { requestJson, sessions };
  return {
    sent,
    folders: createTeamOrganizationFolderClient(options),
    members: createTeamOrganizationMembershipClient(options),
    externals: createTeamExternalEditorClient(options),
  };
}

type Clients = ReturnType<typeof open>;

// The third value is the whole recorded line, so the order of the JSON keys counts too. A folder
// command puts its fixed fields first and the others in the order of its own list, whatever the
// order of the input: `name, folderId` becomes `action, folderId, name`. Fields that the command
// does not know, such as `extra`, are not sent.
test.each<[string, (clients: Clients) => Promise<unknown>, string]>([
  [
    'a folder command without the fields that it lacks',
    ({ folders }) => folders.rename({ expectedAccountScope, name: 'A', folderId: 'f', extra: 1 }),
    'PATCH /api/team/organizations/folders {"action":"rename","folderId":"f","name":"A"}',
  ],
  [
    'a copy with its own time limit and no empty suffix',
    ({ folders }) => folders.copyBoard({ expectedAccountScope, canvasId: 'c', copySuffix: '' }),
    'POST /api/team/organizations/folders {"action":"copy-board","canvasId":"c"} 90000',
  ],
  [
    'an address in the one form that the server compares',
    ({ members }) =>
      members.invite({ expectedAccountScope, organizationId, email: ' Mina@Example.com', role: 'editor' }),
    'POST /api/team/organizations/membership/invite {"organizationId":"org_1","email":"mina@example.com","role":"editor"}',
  ],
  [
    'a page of the usage',
    ({ members }) => members.read({ expectedAccountScope, usageBeforeId: other, usageOrganizationId: organizationId }),
    `GET /api/team/organizations/membership?usageOrganizationId=org_1&usageBeforeId=${other}`,
  ],
  [
    'everything except true as a refusal',
    ({ externals }) => externals.respond({ expectedAccountScope, accessId: other, requestId: other, accept: 'yes' }),
    `POST /api/team/external-editors/respond {"accessId":"${other}","requestId":"${other}","accept":false}`,
  ],
  [
    'a missing decision as a refusal',
    ({ externals }) => externals.respond({ expectedAccountScope, accessId: other, requestId: other }),
    `POST /api/team/external-editors/respond {"accessId":"${other}","requestId":"${other}","accept":false}`,
  ],
])('sends %s', async (_case, call, request) => {
  const clients = open();
  await expect(call(clients)).resolves.toEqual({ success: true });
  // The list must hold exactly this one request, so a repeated or additional request fails the
  // test as well.
  expect(clients.sent).toEqual([request]);
});

const membershipInvalid = 'team_organization_membership_input_invalid';
// Each row gives only what differs from a valid input. The expected code starts with the name of
// the client that refuses, followed by the reason: an invalid input or a changed account.
test.each<[string, (clients: Clients, input: LooseRecord) => Promise<unknown>, LooseRecord, string]>([
  [
    'an address and a user',
    ({ members }, input) => members.invite(input),
    { email: 'a@b', targetUserId: other },
    membershipInvalid,
  ],
  ['neither of them', ({ members }, input) => members.invite(input), {}, membershipInvalid],
  ['a space in an address', ({ members }, input) => members.invite(input), { email: 'a b@c' }, membershipInvalid],
  [
    'ownership as a role',
    ({ members }, input) => members.changeRole(input),
    { targetUserId: other, role: 'owner' },
    membershipInvalid,
  ],
  ['two letters to search', ({ members }, input) => members.search(input), { query: 'ab' }, membershipInvalid],
  [
    'a Hangul syllable and a letter',
    ({ members }, input) => members.search(input),
    { query: '김a' },
    membershipInvalid,
  ],
  [
    'half a usage question',
    ({ members }, input) => members.read(input),
    { usageOrganizationId: organizationId },
    membershipInvalid,
  ],
  [
    'a wrong board before a wrong account',
    ({ externals }, input) => externals.listBoardAccess(input),
    { boardId: ' b', expectedAccountScope: {} },
    'team_external_editor_input_invalid',
  ],
  [
    'another user',
    ({ folders }, input) => folders.create(input),
    { expectedAccountScope: { userId: other, generation: 1 } },
    'team_organization_folder_account_changed',
  ],
  [
    'a scope with more in it',
    ({ externals }, input) => externals.listInbox(input),
    { expectedAccountScope: { ...expectedAccountScope, more: 1 } },
    'team_external_editor_account_changed',
  ],
])('refuses %s before sending anything', async (_case, call, input, code) => {
  const clients = open();
  // The defaults come first, so a row can replace them, as the rows with another scope do. They
  // also supply a valid team and role, which leaves the row's own value as the reason for the
  // refusal.
  await expect(call(clients, { expectedAccountScope, organizationId, role: 'editor', ...input })).rejects.toMatchObject(
    { code, message: code },
  );
  expect(clients.sent).toEqual([]);
});

// Two Hangul syllables are enough for a search, although two Latin letters, or a syllable with a
// letter, are refused above.
test('finds users with two Hangul syllables', async () => {
  const { members } = open();
  await expect(members.search({ expectedAccountScope, organizationId, query: '김민' })).resolves.toEqual({
    success: true,
  });
});

test('discards the answer if the account has signed out meanwhile', async () => {
  const { members, sent } = open('switch');
  await expect(members.accept({ expectedAccountScope, organizationId })).rejects.toThrow(
    'team_organization_membership_account_changed',
  );
  // The request did go out once. An error about a changed account therefore does not prove that
  // the server received nothing.
  expect(sent).toHaveLength(1);
});
