/*
 * Tests the realtime server from outside, with real Supabase clients against a local back end. The
 * tests share one back end, its tables and two signed-up accounts, and cover private topics,
 * presence, row changes and the ways in which a channel is closed. Tests that would damage the
 * shared accounts or need other settings create their own. Messages arrive asynchronously, so the
 * tests wait for what should arrive before they check that something else didn't.
 */
import { randomUUID } from 'node:crypto';
import type { RealtimeChannel, SupabaseClient } from '@supabase/supabase-js';
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { startForTest, type TestBackEnd } from '../testing.ts';

/**
 * Whatever `signUp` resolves to: here the client, the user ID, the access token and the email are
 * used.
 */
type Person = Awaited<ReturnType<TestBackEnd['signUp']>>;

let cloud: TestBackEnd;
let mina: Person;
let other: Person;

/**
 * Sets up a table whose rows only their owner may read, and the policies for private topics. A
 * select policy on realtime.messages grants listening, an insert policy grants sending. Inbox
 * topics get just the first, "table:" topics get both.
 */
const NOTES = [
  'create table notes (id int primary key, owner uuid, board_id text, text text)',
  'alter table notes enable row level security',
  'create policy own on notes using (owner = auth.uid())',
  'alter publication supabase_realtime add table notes',
  'select realtime.watch_published_tables()',
  `create policy listen_own on realtime.messages for select to authenticated using (realtime.topic() = 'inbox:' || auth.uid())`,
  `create policy tables_listen on realtime.messages for select to authenticated using (realtime.topic() like 'table:%')`,
  `create policy tables_send on realtime.messages for insert to authenticated with check (realtime.topic() like 'table:%')`,
];

beforeAll(async () => {
  cloud = await startForTest();
  // One after the other, because the later statements need the table.
  for (const statement of NOTES) await cloud.backEnd.database.sql(statement);
  mina = await cloud.signUp('mina@example.com');
  other = await cloud.signUp('other@example.com');
});
afterAll(async () => {
  // Channels are closed while the server still runs, so that the clients don't try to reconnect to
  // a stopped one.
  await Promise.all([mina, other].map(({ client }) => client.removeAllChannels()));
  await cloud.stop();
});

/**
 * Passes the session's token to the realtime client first, because a private topic is judged by
 * the account in the token. Resolves to the status, or to the error message if joining fails, so
 * that tests can compare either. Later status changes have no effect, as a promise settles once.
 */
async function join(client: SupabaseClient, channel: RealtimeChannel) {
  await client.realtime.setAuth((await client.auth.getSession()).data.session?.access_token ?? null);
  return new Promise<string>((resolve) =>
    channel.subscribe((status, error) => resolve(error ? error.message : status)),
  );
}

/**
 * With "ack", `send` waits for the server's receipt and can report a refusal. Without "self", the
 * sender doesn't hear its own broadcasts.
 */
const privately = { config: { private: true, broadcast: { ack: true, self: false } } };

test('sends private broadcasts only to the account that may read the topic', async () => {
  const heard = vi.fn();
  const topic = `inbox:${mina.userId}`;
  const inbox = mina.client.channel(topic, privately).on('broadcast', { event: 'changed' }, heard);
  expect(await join(mina.client, inbox)).toBe('SUBSCRIBED');
  expect(await join(other.client, other.client.channel(topic, { config: { private: true } }))).toContain(
    'Unauthorized',
  );
  // Clears away the refused channel before the same client joins the same topic publicly.
  await other.client.removeAllChannels();
  const eavesdropper = vi.fn();
  // Anyone may join a public topic, even under the name of a private one. That must not let the
  // account hear the private broadcasts.
  const publicly = other.client.channel(topic).on('broadcast', { event: 'changed' }, eavesdropper);
  expect(await join(other.client, publicly)).toBe('SUBSCRIBED');

  // Covers both ways to broadcast from the server: directly, and through the SQL function.
  cloud.backEnd.broadcast(topic, 'changed', { kind: 'board_invite_inbox_changed' });
  await cloud.backEnd.database.sql(`select realtime.send('{"kind":"second"}', 'changed', $1)`, [topic]);
  await vi.waitFor(() => expect(heard).toHaveBeenCalledTimes(2));
  expect(heard.mock.calls.map(([message]) => message.payload)).toEqual([
    { kind: 'board_invite_inbox_changed' },
    { kind: 'second' },
  ]);
  // The inbox has no insert policy, so the owner may listen but not send.
  expect(await inbox.send({ type: 'broadcast', event: 'changed', payload: {} }), 'listening is not sending').toBe(
    'error',
  );
  // Checked at the end, when both private broadcasts have long reached their member.
  expect(eavesdropper).not.toHaveBeenCalled();
});

// The embedded database has no connection that could be lost.
test.runIf(process.env.TARVEXBRD_DATABASE_URL)('sends what was queued while the database server was lost', async () => {
  // Counts the broadcasts, so that both a lost and a repeated one would fail the test.
  const heard = vi.fn();
  const topic = `inbox:${other.userId}`;
  const inbox = other.client.channel(topic, privately).on('broadcast', { event: 'changed' }, heard);
  expect(await join(other.client, inbox)).toBe('SUBSCRIBED');
  // The message and the end of the listening connection share one transaction. The message is thus
  // committed when nobody is listening, and can arrive only if the server catches up after
  // reconnecting.
  await cloud.backEnd.database.transaction(async ({ sql }) => {
    await sql(`select realtime.send('{}', 'changed', $1)`, [topic]);
    // Last, so that the transaction ends before the connection is restored.
    const ended = await sql(
      `select pg_terminate_backend(pid) from pg_stat_activity where datname = current_database() and query ilike 'listen%'`,
    );
    // Makes sure that a connection was really cut. Otherwise the test would pass without testing
    // anything.
    expect(ended).toHaveLength(1);
  });
  await vi.waitFor(() => expect(heard).toHaveBeenCalledTimes(1));
  await other.client.removeChannel(inbox);
});

test('shows members of a topic to each other, and passes on their broadcasts', async () => {
  // Fixed presence keys, "seat-0" and "seat-1", make the expected state predictable.
  const [first, second] = [mina, other].map(({ client }, index) =>
    client.channel('table:1', { config: { ...privately.config, presence: { key: `seat-${index}` } } }),
  ) as [RealtimeChannel, RealtimeChannel];
  const [firstHeard, secondHeard] = [vi.fn(), vi.fn()];
  first.on('broadcast', { event: 'cursor' }, firstHeard).on('presence', { event: 'sync' }, () => {});
  second.on('broadcast', { event: 'cursor' }, secondHeard).on('presence', { event: 'sync' }, () => {});
  await join(mina.client, first);
  // Shown before the second account joins, which therefore has to learn about a member that was
  // there earlier.
  expect(await first.track({ sessionId: 'a' })).toBe('ok');
  await join(other.client, second);
  expect(await second.track({ sessionId: 'b' })).toBe('ok');
  // Reduces the presence state to pairs of key and session, using the first entry of each key.
  const seats = (channel: RealtimeChannel) =>
    Object.entries(channel.presenceState<{ sessionId: string }>()).map(([key, [entry]]) => [key, entry!.sessionId]);
  const both = [
    ['seat-0', 'a'],
    ['seat-1', 'b'],
  ];
  // Sorted, because the two clients may learn about the members in a different order.
  await vi.waitFor(() => expect([seats(first).sort(), seats(second).sort()]).toEqual([both, both]));

  // The Korean name checks that text outside ASCII survives the way through the binary frames.
  expect(await first.send({ type: 'broadcast', event: 'cursor', payload: { x: 1, name: '김' } })).toBe('ok');
  await vi.waitFor(() => expect(secondHeard.mock.calls[0]?.[0]).toMatchObject({ payload: { x: 1, name: '김' } }));
  // The sender joined with "self" off, so its own broadcast must not come back.
  expect(firstHeard).not.toHaveBeenCalled();

  // Leaving the topic must also take the member's presence away from those who remain.
  await other.client.removeChannel(second);
  await vi.waitFor(() => expect(seats(first)).toEqual([['seat-0', 'a']]));
});

test('reports changed rows to members who may read them', async () => {
  const [minaHeard, otherHeard] = [vi.fn(), vi.fn()];
  // Only rows of board b1 are asked for, so the note on b2 below must not be reported.
  const about = { schema: 'public', table: 'notes', filter: 'board_id=eq.b1' } as const;
  // Both accounts use the same topic and the same filters. What they hear can then differ only by
  // their rights to the rows.
  const listen = (client: SupabaseClient, heard: () => void) =>
    client
      .channel('table:notes', privately)
      .on('postgres_changes', { event: 'INSERT', ...about }, heard)
      .on('postgres_changes', { event: 'UPDATE', ...about }, heard);
  expect(await join(mina.client, listen(mina.client, minaHeard))).toBe('SUBSCRIBED');
  expect(await join(other.client, listen(other.client, otherHeard))).toBe('SUBSCRIBED');
  // Of these two rows, only the first matches the filter. With the update that follows, this makes
  // two reports.
  await mina.client.from('notes').insert([
    { id: 1, owner: mina.userId, board_id: 'b1', text: 'one' },
    { id: 2, owner: mina.userId, board_id: 'b2', text: 'elsewhere' },
  ]);
  await mina.client.from('notes').update({ text: 'two' }).eq('id', 1);
  await vi.waitFor(() => expect(minaHeard).toHaveBeenCalledTimes(2));
  expect(minaHeard.mock.calls.map(([change]) => [change.eventType, change.new.text])).toEqual([
    ['INSERT', 'one'],
    ['UPDATE', 'two'],
  ]);
  // Matches the filter of both accounts but belongs to the other one, so the policy "own" has to
  // keep it from mina.
  await cloud.backEnd.database.sql("insert into notes values (3, $1, 'b1', 'theirs')", [other.userId]);
  // A single call also shows that none of mina's changes were reported to this account.
  await vi.waitFor(() => expect(otherHeard).toHaveBeenCalledTimes(1));
  expect(minaHeard).toHaveBeenCalledTimes(2);
});

test('ends a private channel when the connection changes to another account', async () => {
  const statuses: string[] = [];
  // A client of its own, because changing the account would disturb the shared ones.
  const client = cloud.client();
  await client.realtime.setAuth(mina.accessToken);
  client.channel(`inbox:${mina.userId}`, { config: { private: true } }).subscribe((status) => statuses.push(status));
  await vi.waitFor(() => expect(statuses).toEqual(['SUBSCRIBED']));
  // The open connection gets a token of another account. The server reads the topic rights again,
  // finds no right to listen to mina's inbox, and closes the channel.
  await client.realtime.setAuth(other.accessToken);
  await vi.waitFor(() => expect(statuses).toEqual(['SUBSCRIBED', 'CLOSED']));
  await client.removeAllChannels();
});

test('disconnects a removed member, who then neither receives nor sends messages', async () => {
  const { sql } = cloud.backEnd.database;
  // Stands for a membership list: the policies below grant access to the topic as long as the
  // account has a row here.
  await sql('create table seats (owner uuid)');
  await sql('insert into seats values ($1), ($2)', [mina.userId, other.userId]);
  // Creates one policy for listening and one for sending, both with the same condition.
  for (const command of ['select to authenticated using', 'insert to authenticated with check'])
    await sql(`create policy "seats ${command}" on realtime.messages for ${command}
      (realtime.topic() = 'seats' and exists (select from seats where owner = auth.uid()))`);
  const heard = { mina: vi.fn(), other: vi.fn() };
  const seats = {
    mina: mina.client.channel('seats', privately).on('broadcast', { event: 'word' }, heard.mina),
    other: other.client.channel('seats', privately).on('broadcast', { event: 'word' }, heard.other),
  };
  for (const name of ['mina', 'other'] as const) await join({ mina, other }[name].client, seats[name]);
  const say = (who: 'mina' | 'other', text: string) =>
    seats[who].send({ type: 'broadcast', event: 'word', payload: { text } });
  // Proves that this account could send before its removal. Otherwise the silence later would mean
  // nothing.
  expect(await say('other', 'hello')).toBe('ok');

  // Nothing is sent to the channel here: the server has to notice by itself that the deleted row
  // ends the right to the topic.
  await sql('delete from seats where owner = $1', [other.userId]);
  await vi.waitFor(() => expect(seats.other.state).toBe('closed'));
  // The result doesn't matter. What counts is that mina doesn't hear it, which is checked below.
  await say('other', 'still there');
  // Sent after the removal, to show that the topic still works for mina and that the removed
  // member no longer hears it.
  expect(await say('mina', 'alone')).toBe('ok');
  // Lacks "still there" from the removed member, and "alone" because mina doesn't hear her own
  // broadcasts.
  expect(heard.mina.mock.calls.map(([{ payload }]) => payload.text)).toEqual(['hello']);
  expect(heard.other).not.toHaveBeenCalled();
});

/**
 * Uses a separate client, so the person gets a second session while the first keeps its channels
 * open. The password has to be the one with which the account was signed up.
 */
async function signInElsewhere({ email }: Person) {
  const { auth } = cloud.client();
  await auth.signInWithPassword({ email, password: 'correct horse' });
  return auth;
}

// Each case pairs the test title with an action that ends the person's access. The first two act
// from another session, the last one directly in the database.
test.each<[string, (person: Person) => Promise<unknown>]>([
  ['the user signs out everywhere', async (person) => (await signInElsewhere(person)).signOut({ scope: 'global' })],
  [
    'the password is changed on another computer',
    async (person) => (await signInElsewhere(person)).updateUser({ password: 'battery staple' }),
  ],
  [
    'the account is banned',
    ({ userId }) =>
      cloud.backEnd.database.sql(`update auth.users set banned_until = '2100-01-01' where id = $1`, [userId]),
  ],
])('closes all channels when %s', async (_ending, end) => {
  // A new account per case, because these actions would make the shared accounts unusable for
  // other tests.
  const person = await cloud.signUp(`${randomUUID()}@example.com`);
  // Row changes are also sent on public topics.
  const channels = [person.client.channel(`inbox:${person.userId}`, privately), person.client.channel('any')];
  // Both have to be open first, or "closed" below wouldn't show that the action closed them.
  for (const channel of channels) expect(await join(person.client, channel)).toBe('SUBSCRIBED');
  await end(person);
  await vi.waitFor(() => expect(channels.map(({ state }) => state)).toEqual(['closed', 'closed']));
});

test('closes a channel when its token expires', async () => {
  // Needs its own back end, since tokens this short would also close the channels of the other
  // tests.
  const brief = await startForTest({ accessTokenSeconds: 8 });
  const guest = await brief.signUp('guest@example.com');
  const statuses: string[] = [];
  await guest.client.realtime.setAuth(guest.accessToken);
  // A public topic is enough, because the expiry timer is set for each joined member regardless of
  // its topic.
  guest.client.channel('any').subscribe((status) => statuses.push(status));
  // The exact list also rules out that the channel was refused or closed before it was ever
  // joined.
  await vi.waitFor(() => expect(statuses).toEqual(['SUBSCRIBED', 'CLOSED']));
  await brief.stop();
});
