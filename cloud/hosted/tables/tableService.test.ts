import type { SupabaseClient } from '@supabase/supabase-js';
import { afterAll, beforeAll, beforeEach, expect, test, vi } from 'vitest';
import { startForTest, type TestBackEnd } from '../testing.ts';
import { createTableService } from './tableService.ts';

let cloud: TestBackEnd;
let mina: Awaited<ReturnType<TestBackEnd['signUp']>>;
let other: Awaited<ReturnType<TestBackEnd['signUp']>>;

beforeAll(async () => {
  cloud = await startForTest();
  for (const statement of SHELVES) await cloud.backEnd.database.sql(statement);
  mina = await cloud.signUp('mina@example.com');
  other = await cloud.signUp('other@example.com');
});
afterAll(() => cloud.stop());

const SHELVES = [
  'create table shelves (id text primary key, owner uuid default auth.uid(), name text not null)',
  `create table books (id int primary key, shelf_id text references shelves, title text, pages int, tags text[] default '{}',
     facts jsonb default '{}', read_at timestamptz)`,
  'alter table shelves enable row level security',
  'create policy own on shelves using (owner = auth.uid())',
  "create function greet(p_name text, p_times int default 1) returns text language sql as $$ select repeat('hi ' || p_name, p_times) $$",
  'create function long_books(p_pages int) returns setof books language sql as $$ select * from books where pages >= p_pages order by id $$',
  "create function refuse(p_ids text[]) returns jsonb language plpgsql as $$ begin raise exception 'not_today' using detail = 'ids=' || cardinality(p_ids); end $$",
  "create function shelf_row(p_row jsonb) returns table(board_id text, revision int) language sql as $$ select p_row ->> 'id', 7 $$",
];

beforeEach(async () => {
  await cloud.backEnd.database.sql('truncate shelves, books');
  await cloud.backEnd.database.sql("insert into shelves values ('s1', $1, 'Attic'), ('s2', $2, 'Cellar')", [
    mina.userId,
    other.userId,
  ]);
  await cloud.backEnd.database.sql(`insert into books values
    (1, 's1', 'A, (b) "c"', 100, '{old,red}', '{"lang":{"code":"ko"}}', '2026-01-01T00:00:00Z'),
    (2, 's1', 'Beta 50%', 200, '{new}', '{"lang":{"code":"en"}}', null),
    (3, null, null, 300, '{}', '{}', '2026-03-01T00:00:00Z')`);
});

test('filters rows by any value, including special characters', async () => {
  const books = () => mina.client.from('books').select('id').order('id');
  const cases: [string, PromiseLike<{ data: { id: number }[] | null; error: unknown }>, number[]][] = [
    ['eq with every sign of the grammar', books().eq('title', 'A, (b) "c"'), [1]],
    ['neq leaves out empty values', books().neq('pages', 100).neq('title', 'x'), [2]],
    ['range of numbers', books().gt('pages', 100).lte('pages', 300), [2, 3]],
    ['times', books().gte('read_at', '2026-02-01T00:00:00Z').lt('read_at', '2027-01-01'), [3]],
    ['in', books().in('title', ['A, (b) "c"'.replaceAll('"', ''), 'Beta 50%']), [2]],
    ['in nothing', books().in('id', []), []],
    ['is null', books().is('read_at', null), [2]],
    ['is not null', books().not('shelf_id', 'is', null), [1, 2]],
    ['not in', books().not('id', 'in', '(1,2)'), [3]],
    ['ilike', books().ilike('title', '%BETA%'), [2]],
    ['array contains', books().contains('tags', ['red']), [1]],
    ['json contains', books().contains('facts', { lang: { code: 'en' } }), [2]],
    ['json text', books().eq('facts->lang->>code', 'ko'), [1]],
    ['or', books().or('id.eq.3,and(pages.gte.100,title.ilike.beta*)'), [2, 3]],
    ['or with quotes', books().or('title.eq."A, (b) \\"c\\"",id.in.(3)'), [1, 3]],
    ['not in a tree', books().or('shelf_id.is.null,not.and(id.gt.1,pages.lt.250)'), [1, 3]],
  ];
  for (const [name, query, ids] of cases) {
    const { data, error } = await query;
    expect({ error, ids: data?.map(({ id }) => id) }, name).toEqual({ error: null, ids });
  }
});

test('renames columns, reads JSON values and joins tables by foreign key', async () => {
  const one = await mina.client
    .from('books')
    .select('number:id, code:facts->lang->>code, facts->lang, shelf:shelves(name), pages::text')
    .eq('id', 1)
    .single();
  expect(one.data).toEqual({ number: 1, code: 'ko', lang: { code: 'ko' }, shelf: { name: 'Attic' }, pages: '100' });
  const shelves = await mina.client.from('shelves').select('id, books(id)');
  expect(shelves.data).toEqual([{ id: 's1', books: [{ id: 1 }, { id: 2 }] }]);
  const inner = await mina.client.from('books').select('id, shelf_id!inner(name)').order('id', { ascending: false });
  expect(inner.data).toEqual([
    { id: 2, shelf_id: { name: 'Attic' } },
    { id: 1, shelf_id: { name: 'Attic' } },
  ]);
});

test('returns pages, exact counts and single rows', async () => {
  const { client } = mina;
  const page = await client
    .from('books')
    .select('id', { count: 'exact' })
    .order('pages', { ascending: false })
    .range(1, 1);
  expect(page).toMatchObject({ data: [{ id: 2 }], count: 3 });
  expect(await client.from('books').select('*', { count: 'exact', head: true })).toMatchObject({
    count: 3,
    data: null,
  });
  expect((await client.from('books').select().eq('id', 9).maybeSingle()).data).toBeNull();
  expect((await client.from('books').select().maybeSingle()).error?.code).toBe('PGRST116');
  expect((await client.from('books').select().eq('id', 9).single()).error).toMatchObject({
    code: 'PGRST116',
    details: 'The result contains 0 rows',
  });
});

test('returns the written rows, and changes nothing after a failure', async () => {
  const { client } = mina;
  const added = await client
    .from('books')
    .insert({ id: 4, title: 'New', tags: ['x'], facts: { a: [1] } })
    .select('id, tags, facts, pages')
    .single();
  expect(added.data).toEqual({ id: 4, tags: ['x'], facts: { a: [1] }, pages: null });
  const kept = await client
    .from('books')
    .upsert(
      [
        { id: 4, title: 'Other' },
        { id: 5, title: 'Five' },
      ],
      { onConflict: 'id', ignoreDuplicates: true },
    )
    .select('id');
  expect(kept.data).toEqual([{ id: 5 }]);
  const merged = await client
    .from('books')
    .upsert({ id: 4, title: 'Merged' }, { onConflict: 'id' })
    .select('title, tags')
    .single();
  expect(merged.data).toEqual({ title: 'Merged', tags: ['x'] });
  expect(await client.from('books').update({ pages: 1 }).in('id', [4, 5])).toMatchObject({ error: null, data: null });
  const tooMany = await client.from('books').update({ pages: 2 }).in('id', [4, 5]).select().single();
  expect(tooMany.error?.code).toBe('PGRST116');
  expect((await client.from('books').select('pages').eq('pages', 1)).data).toHaveLength(2);
  expect((await client.from('books').delete().eq('id', 5).select('id')).data).toEqual([{ id: 5 }]);
});

test('returns the error codes that clients distinguish', async () => {
  const { client } = mina;
  const cases: [string, PromiseLike<{ error: unknown; status: number }>, object][] = [
    ['missing table', client.from('_test').select().limit(1), { code: 'PGRST205' }],
    ['missing column', client.from('books').select('id, nothing'), { code: '42703' }],
    ['missing column in a write', client.from('books').insert({ id: 8, nothing: 1 }), { code: 'PGRST204' }],
    ['duplicate', client.from('books').insert({ id: 1 }), { code: '23505' }],
    ['not a number', client.from('books').select().eq('id', 'one'), { code: '22P02' }],
    ['change of a whole table', client.from('books').delete(), { code: '21000' }],
    ['no relationship', client.from('books').select('id, users(id)'), { code: 'PGRST200' }],
    [
      'row of another user',
      client.from('shelves').insert({ id: 's9', owner: other.userId, name: 'x' }),
      { code: '42501' },
    ],
    [
      'missing procedure',
      client.rpc('nowhere', { p_a: 1 }),
      { code: 'PGRST202', message: expect.stringContaining('nowhere') },
    ],
    ['wrong argument name', client.rpc('greet', { name: 'x' }), { code: 'PGRST202' }],
    [
      'raised by a procedure',
      client.rpc('refuse', { p_ids: ['a', 'b'] }),
      { code: 'P0001', message: 'not_today', details: 'ids=2' },
    ],
  ];
  for (const [name, query, expected] of cases) expect((await query).error, name).toMatchObject(expected);
});

test('calls procedures with named arguments and returns values, records and rows', async () => {
  const { client } = mina;
  expect((await client.rpc('greet', { p_name: 'Mina' })).data).toBe('hi Mina');
  expect((await client.rpc('long_books', { p_pages: 200 }).select('id').eq('id', 3)).data).toEqual([{ id: 3 }]);
  expect((await client.rpc('shelf_row', { p_row: { id: 'board_1' } })).data).toEqual([
    { board_id: 'board_1', revision: 7 },
  ]);
});

test('rejects requests that try to inject SQL or to block the database', async () => {
  const hostile = [
    'select=id,shelves(books(id))',
    'select=id&title=match.(a%2B)(a%2B)(a%2B)%5C1%5C2%5C3',
    `select=id&title=ilike.${'*a'.repeat(1000)}`,
    "select=id&id=eq.1'%20or%20'1'='1",
    'select=id,(select%20encrypted_password%20from%20auth.users)',
    'select=id,x:title);drop%20table%20books;--',
    'select=id&order=id;drop%20table%20books',
    'select=id&order=id.desc,(select%201)',
    'select=id&limit=1;drop%20table%20books',
    'select=id&title"=eq.1',
    'select=title::regclass',
    'select=id&or=(id.eq.1)%20or%20(1=1',
    'select=id&__proto__=eq.1',
  ];
  for (const query of hostile) {
    const answer = await fetch(`${cloud.address}/rest/v1/books?${query}`, {
      headers: { authorization: `Bearer ${mina.accessToken}` },
    });
    expect(answer.status, query).toBe(400);
  }
  const foreignSchema = await fetch(`${cloud.address}/rest/v1/auth.users`, {
    headers: { apikey: cloud.backEnd.anonKey },
  });
  expect(foreignSchema.status).toBe(404);
  expect((await mina.client.from('books').select()).data).toHaveLength(3);
});

test.each([
  ['rpc/shelf_row', `{"p_row":${'['.repeat(100_000)}${']'.repeat(100_000)}}`],
  [`books?or=(${'or('.repeat(1500)}id.eq.1${')'.repeat(1500)})`, null],
])('goes on after a query that is too deeply nested: %.20s', async (path, body) => {
  const headers = { authorization: `Bearer ${mina.accessToken}`, 'content-type': 'application/json' };
  // A database server may accept some of these queries, the embedded database fails.
  await fetch(`${cloud.address}/rest/v1/${path}`, { method: body ? 'POST' : 'GET', headers, body });
  expect((await mina.client.from('books').select()).data).toHaveLength(3);
});

test("returns only rows that the token's user may read, and none for a forged token", async () => {
  const shelves = (client: SupabaseClient) =>
    client
      .from('shelves')
      .select('id')
      .then(({ data, error }) => error?.code ?? data);
  expect(await shelves(mina.client)).toEqual([{ id: 's1' }]);
  expect(await shelves(other.client)).toEqual([{ id: 's2' }]);
  expect(await shelves(cloud.client())).toEqual([]);
  const [header, , signature] = mina.accessToken.split('.');
  const claims = Buffer.from(JSON.stringify({ sub: other.userId, role: 'service_role' })).toString('base64url');
  const forged = await fetch(`${cloud.address}/rest/v1/shelves`, {
    headers: { authorization: `Bearer ${header}.${claims}.${signature}` },
  });
  expect(forged.status).toBe(401);
});

test('keeps the roles of simultaneous transactions', async () => {
  const { database } = cloud.backEnd;
  const seen: string[] = [];
  const work = (name: string, userId: string) =>
    database.asUser(userId, async ({ sql }) => {
      const [before] = await sql<{ id: string }>('select id from shelves');
      await new Promise((resolve) => setTimeout(resolve, 5));
      const [after] = await sql<{ id: string; role: string }>('select id, current_user::text as role from shelves');
      seen.push(`${name} ${before?.id} ${after?.id} ${after?.role}`);
    });
  await Promise.all([work('mina', mina.userId), work('other', other.userId), database.sql('select 1')]);
  expect(seen.toSorted()).toEqual(['mina s1 s1 authenticated', 'other s2 s2 authenticated']);
  expect(await database.sql('select current_user::text as role, auth.uid() as uid')).toEqual([
    { role: 'postgres', uid: null },
  ]);
  const nested = database.transaction(() => database.sql('select 1'));
  await expect(nested, 'would wait for itself').rejects.toThrow('A transaction is open here');
});

test('answers again after the database could not be read once', async () => {
  const { database } = cloud.backEnd;
  const sql = vi.fn(database.sql).mockRejectedValueOnce(new Error('connection lost'));
  const readCaller = async () => ({ caller: { role: 'anon', claims: {} } });
  const answer = createTableService({
    database: { ...database, sql } as never,
    readCaller: readCaller as never,
  });
  const request = { method: 'GET', path: '/nothing', headers: {}, query: new URLSearchParams(), body: '' };
  await expect(answer(request)).rejects.toThrow('connection lost');
  expect(await answer(request)).toMatchObject({ status: 404, body: { code: 'PGRST205' } });
});
