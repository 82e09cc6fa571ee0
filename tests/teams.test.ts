/** A team of two accounts: made by its channels, and worked in as people do it, by mouse and keyboard. */
import { randomUUID } from 'node:crypto';
import type { Page } from 'playwright-core';
import { beforeAll, expect, test } from 'vitest';
import type { ProjectRecord } from '../src/shared/board/records.ts';
import type { Calls } from '../src/shared/channels/index.ts';
import { type LocalCloud, type Program, signUp } from './support/program.ts';
import { openCloud, openProgram, textOnBoard, writeOnBoard } from './support/screens.ts';

interface Person {
  program: Program;
  page: Page;
  userId: string;
  email: string;
}

/** How long an access may outlive its end. */
const AT_ONCE = { timeout: 10_000 };

let cloud: LocalCloud;
let mina: Person;
let jun: Person;

beforeAll(async () => {
  cloud = await openCloud();
  [mina, jun] = await Promise.all([openFor('mina'), openFor('jun')]);
});

async function openFor(name: string): Promise<Person> {
  const [program, page] = await openProgram({ cloud });
  const email = `${name}@example.com`;
  const { userId } = await signUp(program, { email, password: 'correct horse 1' });
  return { program, page, userId, email };
}

type Done<Name extends keyof Calls> = Extract<Calls[Name]['answer'], { success: true }>;

async function as<Name extends keyof Calls>({ program, userId }: Person, channel: Name, input: object = {}) {
  const account = { expectedUserId: userId, expectedAccountScope: { userId, generation: 1 } };
  const answer = await program.invoke(channel, { requestId: randomUUID(), ...account, ...input });
  expect(answer, channel).toMatchObject({ success: true });
  return answer as Done<Name>;
}

async function teamProjects({ program, userId }: Person): Promise<readonly ProjectRecord[]> {
  const listed = await program.invoke('project:get-all', {
    expectedUserId: userId,
    allowTeam: true,
    forceRemote: true,
  });
  return Array.isArray(listed) ? listed.filter(({ scopeType }) => scopeType === 'team') : [];
}

function readBoard({ program, userId }: Person, boardId: string) {
  return program.invoke('project:get-board-detail', {
    expectedUserId: userId,
    boardId,
    allowTeam: true,
    forceRemote: true,
  });
}

/** Who else has the board open. */
async function peopleBeside(person: Person, boardId: string): Promise<readonly string[]> {
  const { boards } = await as(person, 'board-share:presence-summary', { boardIds: [boardId] });
  return boards.flatMap(({ userIds }) => userIds);
}

async function openBoard({ page }: Person, name: string): Promise<void> {
  await page.getByRole('link', { name }).first().click();
  await page.getByRole('link', { name }).last().click();
  await page.getByRole('button', { name: '텍스트', exact: true }).waitFor();
}

test('a member works on the team’s projects, and keeps nothing of them once removed', async () => {
  const { organizationId, membership } = await as(mina, 'team-organization:create-organization', { name: '스튜디오' });
  const projectId = membership.organizations[0]?.projectId;
  const [general] = await teamProjects(mina);
  const { receipt } = await as(mina, 'team-organization:create-board', {
    organizationId,
    projectId,
    folderId: general?.id,
    name: '로비',
  });
  await as(mina, 'team-organization:invite-member', { organizationId, email: jun.email, role: 'editor' });
  await as(jun, 'team-organization:accept-invite', { organizationId });

  // Nobody reads a list again by hand: the windows are told.
  await Promise.all([openBoard(mina, '로비'), openBoard(jun, '로비')]);
  await writeOnBoard(mina.page, 'floor', 500, 300);
  await textOnBoard(jun.page, 'floor').waitFor();
  await writeOnBoard(jun.page, 'wall', 900, 500);
  await textOnBoard(mina.page, 'wall').waitFor();

  expect(await peopleBeside(mina, receipt.boardId)).toEqual([jun.userId]);

  const transfer = { organizationId, requestId: randomUUID() };
  await as(mina, 'team-organization:request-owner-transfer', { ...transfer, targetUserId: jun.userId });
  await as(jun, 'team-organization:accept-owner-transfer', transfer);
  const back = { organizationId, requestId: randomUUID() };
  await as(jun, 'team-organization:request-owner-transfer', { ...back, targetUserId: mina.userId });
  await as(mina, 'team-organization:accept-owner-transfer', back);

  await as(mina, 'team-organization:revoke-member', { organizationId, targetUserId: jun.userId });
  await expect.poll(() => peopleBeside(mina, receipt.boardId), AT_ONCE).toEqual([]);
  expect(await teamProjects(jun)).toEqual([]);
  expect(await readBoard(jun, receipt.boardId)).toBeNull();
  await jun.page.getByText('보드가 삭제됐거나 접근 권한이 없어져 닫았어요.').waitFor();
  await jun.page.getByRole('tab', { name: '로비' }).waitFor({ state: 'detached' });
  await textOnBoard(jun.page, 'floor').waitFor({ state: 'detached' });
  await writeOnBoard(mina.page, 'lamp', 700, 700);
  await expect
    .poll(() => readBoard(mina, receipt.boardId))
    .toMatchObject({ nodes: [{}, {}, {}], collaborationSource: 'team-collaboration-document' });
});

test('an external editor gets one project of the team, and loses it when revoked', async () => {
  const [general] = await teamProjects(mina);
  if (!general) throw new Error('The team of the first test is missing.');
  const { organizationId, realProjectId: projectId, id: folderId } = general;
  const { receipt } = await as(mina, 'team-organization:create-board', {
    organizationId,
    projectId,
    folderId,
    name: '별관',
  });
  const { boardId } = receipt;
  await as(mina, 'board-share:team-external-invite', { boardId, email: jun.email });
  const { invitations } = await as(jun, 'board-share:team-external-list-inbox');
  expect(invitations).toMatchObject([{ boardId, boardName: '별관', organizationName: '스튜디오' }]);
  const { accessId } = invitations[0] ?? {};
  await as(jun, 'board-share:team-external-respond', { accessId, accept: true });
  expect(await teamProjects(jun)).toMatchObject([{ id: '__team_external_boards__', boards: [{ id: boardId }] }]);

  const connectionId = randomUUID();
  const connection = { boardId, canvasId: `cv1_${boardId}`, connectionId, sessionKey: connectionId };
  expect(await as(jun, 'board-collaboration:connect', connection)).toMatchObject({ scope: 'read-write' });
  expect(await peopleBeside(mina, boardId)).toEqual([jun.userId]);
  // As a member he would have the board with other rights than the open connection has.
  await as(mina, 'team-organization:invite-member', { organizationId, email: jun.email, role: 'editor' });
  const account = { expectedUserId: jun.userId, expectedAccountScope: { userId: jun.userId, generation: 1 } };
  expect(await jun.program.invoke('team-organization:accept-invite', { ...account, organizationId })).toMatchObject({
    error: 'team_invite_board_close_required',
  });

  await as(mina, 'board-share:team-external-revoke', { accessId });
  await expect.poll(() => peopleBeside(mina, boardId), AT_ONCE).toEqual([]);
  expect(await teamProjects(jun)).toEqual([]);
  expect(await readBoard(jun, boardId)).toBeNull();
  await as(jun, 'team-organization:accept-invite', { organizationId });
  expect(await teamProjects(jun)).toMatchObject([{ organizationId, boards: [{}, {}] }]);
});
