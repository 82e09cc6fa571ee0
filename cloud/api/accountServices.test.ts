/*
 * Exercises the routes for error logs, the help guide, support inquiries and account deletion
 * against one test cloud. The accounts, the database and the clock are shared, so each test leaves
 * its rows and the advanced time to the tests after it. The two deletion tests therefore sign up
 * accounts of their own and leave the shared ones intact. They reach the limits of the sign-in
 * age, the grace period and the lease by moving the clock instead of waiting.
 */
import { randomUUID } from 'node:crypto';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { ACCOUNT_SELF_DELETE_CONFIRMATION as confirmation } from '../../src/shared/constants/accountSelfDelete.ts';
import { family as accountDeletion, deleteAccounts } from './accountDeletion/index.ts';
import { family as errorLogs } from './errorLogs/index.ts';
import { family as helpGuide } from './helpGuide/index.ts';
import { family as support } from './support/index.ts';
import { startTestCloud, type TestUser } from './testCloud.ts';
import { family as writeLease } from './writeLease/index.ts';

let server: Awaited<ReturnType<typeof startTestCloud>>;
let user: TestUser;
let stranger: TestUser;

beforeAll(async () => {
  // The write lease routes are needed only to give the last test an open write that holds up the
  // deletion.
  server = await startTestCloud(errorLogs, helpGuide, support, accountDeletion, writeLease);
  user = await server.signUp('user@example.com');
  stranger = await server.signUp('stranger@example.com');
});
afterAll(() => server.stop());

test('counts repeats of an error that arrive before the first report', async () => {
  const id = randomUUID();
  // Every report carries the same id, so all of them must end up in one count.
  const log = async (body: object) => (await user.post('/api/telemetry/error-logs', { ...body, id })).body.count;
  const report = { occurredAt: '2030-01-01T00:00:00.000Z', source: 'main', level: 'error', message: 'Broken' };
  const insert = { operation: 'insert', ...report, stack: null, context: { cut: 'text' }, appVersion: '1.0.0' };
  expect(await log({ operation: 'increment' })).toBe(1);
  expect(await log(insert)).toBe(2);
  // A repeated insert isn't a new occurrence, so the count stays at 2. Only the next increment
  // raises it to 3.
  expect(await log(insert)).toBe(2);
  expect(await log({ operation: 'increment' })).toBe(3);
});

test('stores the help guide for each account as the program wrote it', async () => {
  expect((await user.get('/api/account/help-guide')).body.helpGuide).toBeNull();
  // Null comes last, so it must replace the stored [1] instead of being taken for a missing value.
  for (const value of [{ step: 3, seen: ['board'] }, 'text', [1], null]) {
    await user.post('/api/account/help-guide', { helpGuide: value });
    expect((await user.get('/api/account/help-guide')).body.helpGuide).toEqual(value);
  }
  expect((await stranger.get('/api/account/help-guide')).body.helpGuide).toBeNull();
});

test('creates an inquiry once, adds messages to it, and hides it from others', async () => {
  const request = { category: 'other', subject: 'Question', body: 'How?', requestKey: randomUUID() };
  const opened = await user.post('/api/support/v1/inquiries', request);
  const again = await user.post('/api/support/v1/inquiries', request);
  expect([opened.body.replayed, again.body.replayed]).toEqual([false, true]);
  expect(again.body.inquiry).toEqual(opened.body.inquiry);
  const { id } = opened.body.inquiry as { id: string };

  // Set directly in the table, so that the user's message has a status to change: it must return
  // the inquiry to review.
  await server.cloud.database.sql(`update api.support_inquiries set status = 'awaiting_user' where id = $1`, [id]);
  const message = { inquiryId: id, body: 'Like this.', requestKey: randomUUID() };
  // The refused attempt uses the same request key as the owner's message below, and must not use
  // it up.
  expect((await stranger.post('/api/support/v1/inquiry/message', message)).status).toBe(404);
  const sent = await user.post('/api/support/v1/inquiry/message', message);
  expect(sent.body.inquiry).toEqual({ id, status: 'in_review', version: 2 });
  expect((await user.post('/api/support/v1/inquiry/message', message)).body).toEqual({ ...sent.body, replayed: true });

  const detail = await user.get(`/api/support/v1/inquiry?id=${id}&includeVersion=1`);
  expect(detail.body.inquiry).toMatchObject({ subject: 'Question', status: 'in_review', version: 2 });
  // The text of the inquiry itself is the first message. The repeated post must not have added a
  // third.
  expect(detail.body.messages).toMatchObject([{ body: 'How?' }, { body: 'Like this.', authorKind: 'user' }]);
  expect((await user.get('/api/support/v1/inquiries')).body.inquiries).toHaveLength(1);
});

test('deletes an account only shortly after a sign-in, and signs out its other computers', async () => {
  const early = await server.signUp('early@example.com');
  const { sql } = server.cloud.database;
  // Stands for another computer. The route spares only the session that sends the request, so this
  // row must disappear.
  await sql("insert into auth.sessions (user_id, amr, turns) values ($1, '[]', array[now()])", [early.id]);
  const ask = (requestKey: string) =>
    early.post('/api/account/self-delete', { confirmation }, { 'idempotency-key': requestKey });
  // One millisecond over the limit of 300,000. The refusal is thrown inside the transaction, which
  // also undoes the inserted request.
  server.clock.time += 300_001;
  expect(await ask(randomUUID())).toMatchObject({
    status: 403,
    body: { error: 'account_self_delete_sign_in_too_old' },
  });
  // The age is now exactly 300,000, which is still accepted because the route refuses only greater
  // ages.
  server.clock.time -= 1;
  const requestKey = randomUUID();
  expect((await ask(requestKey)).body).toMatchObject({ success: true, replayed: false });
  expect(await sql('select from auth.sessions where user_id = $1', [early.id])).toEqual([]);
  // The sign-in is now 360,000 ms old. The repeat still succeeds because its insert conflicts with
  // the stored row, which skips the age check.
  server.clock.time += 60_000;
  expect((await ask(requestKey)).body, 'a repeat after a lost answer').toMatchObject({ success: true, replayed: true });
});

test('deletes an account after its open writes have ended', async () => {
  const leaving = await server.signUp('leaving@example.com');
  const lease = { operation: 'project_write', writeId: randomUUID() };
  await leaving.post('/api/account/write-lease/acquire', lease);
  await server.cloud.objects.write('tarvexboard-assets', `users/${leaving.id}/a`, Buffer.from('a'), 'text/plain');
  const key = { 'idempotency-key': randomUUID() };
  const ask = (by: TestUser, text: string) => by.post('/api/account/self-delete', { confirmation: text }, key);

  // The body is checked before anything is stored, so the key stays unused and the next request
  // isn't a replay.
  expect((await ask(leaving, 'delete')).status).toBe(400);
  // The lease is still open when the request arrives, hence this status instead of "accepted".
  const asked = { success: true, requestId: key['idempotency-key'], status: 'reconcile_required', replayed: false };
  expect((await ask(leaving, confirmation)).body).toEqual(asked);
  expect((await ask(leaving, confirmation)).body).toEqual({ ...asked, replayed: true });
  // The key already belongs to the other account: nothing is inserted, and no row matches both key
  // and user.
  expect((await ask(stranger, confirmation)).status).toBe(409);

  // Two minutes exceed the grace period of 60 seconds, so only the open lease keeps the account
  // alive here.
  server.clock.time += 2 * 60_000;
  await deleteAccounts(server.cloud);
  expect((await leaving.get('/api/account/help-guide')).status).toBe(200);
  // Twelve minutes after the request the lease has expired without being released, which must be
  // enough for the deletion.
  server.clock.time += 10 * 60_000;
  await deleteAccounts(server.cloud);
  expect((await leaving.get('/api/account/help-guide')).status).toBe(401);
  expect(await server.cloud.objects.head('tarvexboard-assets', `users/${leaving.id}/a`)).toBeNull();
  expect((await stranger.get('/api/account/help-guide')).status).toBe(200);
});
