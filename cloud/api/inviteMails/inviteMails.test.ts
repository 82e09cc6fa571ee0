/*
 * Sends an invitation twice with the same request id, through the middleware and the real database
 * procedures of a test cloud, for projects and for folders. The mail server fails in each case, so
 * the checks cover the answer to the inviter as well as the number of emails. All cases share the
 * server, the two accounts and the board that are set up once.
 */
import { randomUUID } from 'node:crypto';
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { addProject, startTestCloud, type TestUser } from '../testCloud.ts';
import { family } from './index.ts';

let server: Awaited<ReturnType<typeof startTestCloud>>;
let owner: TestUser;
let invitee: TestUser;

const sql = (text: string, values: unknown[] = []) => server.cloud.database.sql(text, values);

beforeAll(async () => {
  server = await startTestCloud(family);
  [owner, invitee] = [await server.signUp('owner@example.com'), await server.signUp('invitee@example.com')];
  await sql('update auth.users set email_confirmed_at = now()');
  await sql(`insert into projects (id, user_id, name) values ('proj_1', $1, 'Hotels')`, [owner.id]);
  await addProject(server.cloud.database, { id: 'board_1', ownerId: owner.id, name: 'Lobby' });
  await sql(`select internal.write_sharing_mode('board_1', 'shared')`);
});
afterAll(() => server.stop());

test.each([
  ['create_board_invite', 'a project', /"Lobby"/, () => ['board_1', invitee.email, 'reviewer']],
  ['create_project_invite', 'a folder', /folder/, () => ['proj_1', invitee.id, 'editor']],
])('%s sends one email about %s', async (procedure, _what, subject, argumentsOf) => {
  // Both cases spy on the same server, so the reset drops the calls of the case before. The
  // rejection shows that an invitation still gets its answer when its email fails.
  const sendMail = vi
    .spyOn(server.cloud, 'sendMail')
    .mockReset()
    .mockRejectedValue(new Error('The mail server is down.'));
  vi.spyOn(console, 'error').mockImplementation(() => {});
  // Shared by both calls of `invite`: the second finds the invitation of the first.
  const requestId = randomUUID();
  const expiresAt = new Date(Date.now() + 86_400_000).toISOString();
  const invite = () =>
    family.aroundProcedures?.[procedure]?.(
      { user: owner, input: { p_request_id: requestId } },
      () =>
        server.cloud.database.asUser(owner.id, (database) =>
          database.sql(`select status from ${procedure}($1, $2, $3, $4, $5)`, [...argumentsOf(), expiresAt, requestId]),
        ),
      server.cloud,
    );
  expect(await invite()).toEqual([{ status: 'pending' }]);
  expect(await invite()).toEqual([{ status: 'pending' }]);
  // Two calls of `invite`, but one entry: the repeated request adds none.
  expect(sendMail.mock.calls).toEqual([
    [expect.objectContaining({ to: invitee.email, subject: expect.stringMatching(subject) })],
  ]);
});
