/**
 * Tries every table, procedure, route and realtime channel as people without access rights: a stranger, and a member
 * who was removed. The removed member also adds everything to boards of their own, on which the owner works or has worked.
 * A colleague who works on other boards of the owner must not see anything of the private ones.
 * Read-only members may change nothing. New tables, procedures and so on are found and tested automatically.
 */
import { randomUUID } from 'node:crypto';
import { mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { createClient } from '@supabase/supabase-js';
import { afterAll, describe, expect, test, vi } from 'vitest';
import type { ZodType } from 'zod';
import { loadFamilies } from '../api/families.ts';
import { readCatalog } from '../hosted/tables/catalog.ts';
import { startCloud } from '../start.ts';
import { createSharedBoards, createTraps, fillTables, TRAP } from './privateWorld.ts';
import { type SampleOwner, SECRET, sampleArgument, sampleBodies, textOf, uuidOf } from './values.ts';

/** Tables and routes that are open to strangers or not tested here, with the reason. */
const EXCEPTIONS: Readonly<Record<string, string>> = {
  'GET /api/collaboration/endpoint': 'tells the address of the collaboration server and nothing else',
  '/api/collaboration': 'speaks a protocol of its own; the test of shared boards tries it',
  'POST /api/account/self-delete': 'deletes the account that asks, and no other',
  'POST /api/vr/publish/incremental/prepare': 'needs a lease for publishing; the test of that route family tries it',
};

/** Rows about a person's own work. They may refer to any board, because they reveal nothing about it. */
const OWN_NOTES = [
  ...['public.history', 'public.jobs', 'api.job_requests', 'public.team_board_stars'],
  ...['api.collaboration_recovery_reports', 'api.team_asset_uploads'],
  // Clients choose the ids, which are only unique per account.
  'api.image_documents',
];

/** Signed URLs contain the key of a stored object, whose spaces are encoded there. */
const OWNERS_TEXT = `${SECRET}|${encodeURIComponent(SECRET)}`;

/** Arguments whose value can't be derived from the name. */
const ARGUMENTS: Readonly<Record<string, object>> = {
  create_project_invite: { p_role: 'editor' },
  update_project_member_role: { p_role: 'editor' },
};

/** Requests for routes whose rules can't be derived from their request shape. */
const REQUESTS: Readonly<Record<string, (subjects: SampleOwner) => object>> = {
  'POST /api/team/assets/upload-session/begin': (subjects) => newTeamFile(subjects),
  'POST /api/team/assets/upload-session/v2/begin': (subjects) => ({
    ...TEAM_PROTOCOL,
    ...newTeamFile(subjects),
    finalizeRequestId: uuidOf('finalizeRequestId', subjects),
  }),
  'POST /api/team/assets/upload-session/v2/verify': (subjects) => ({ ...TEAM_PROTOCOL, ...teamUpload(subjects) }),
  'POST /api/team/assets/upload-session/v2/status': (subjects) => ({
    ...TEAM_PROTOCOL,
    ...teamUpload(subjects),
    assetId: textOf('assetId', subjects),
  }),
  'POST /api/team/assets/read-presign/v2': (subjects) => ({
    ...TEAM_PROTOCOL,
    boardId: textOf('boardId', subjects),
    assetId: textOf('assetId', subjects),
  }),
};
/**
 * REQUESTS above uses this constant and the two helpers below, but just inside functions that run
 * during the tests. By then the module has been evaluated. A use outside a function there would
 * throw at load, because a const can't be read before its line.
 */
const TEAM_PROTOCOL = { protocolVersion: 2, expectedAuthorityKind: 'team_member' };
/**
 * The asset id doubles as the checksum, so the upload names the same file as the subjects. The
 * operation id is random, so two requests don't share one.
 */
const newTeamFile = (subjects: SampleOwner) => ({
  boardId: textOf('boardId', subjects),
  operationId: randomUUID(),
  checksumSha256: textOf('assetId', subjects),
  sizeBytes: 1,
  mimeType: 'image/png',
  fileExt: 'png',
  reference: { refType: 'board_node', refId: `board:${textOf('boardId', subjects)}:node:n`, nodeId: 'n' },
});
/**
 * Takes the operation id from the subjects instead of a random one, because these requests speak
 * of an upload that has already begun.
 */
const teamUpload = (subjects: SampleOwner) => ({
  boardId: textOf('boardId', subjects),
  ...Object.fromEntries(['uploadId', 'operationId', 'finalizeRequestId'].map((name) => [name, uuidOf(name, subjects)])),
});

/** A request for routes that don't check the shape of the whole body. */
const anyRequest = (subjects: SampleOwner) => ({
  ...Object.fromEntries(
    ['boardId', 'sourceAssetId', 'preparedSourceAssetId', 'maskAssetId'].map((name) => [name, textOf(name, subjects)]),
  ),
  prompt: 'visitor',
  optionId: '2k',
  modelId: 'vertex-veo-3.1',
  options: { prompt: 'visitor' },
  dimensions: { width: 800, height: 600 },
});

/** Request shapes that the routes pass to `requireBody`. The mock records them. */
const { shapes } = vi.hoisted(() => ({ shapes: [] as ZodType[] }));
// Vitest moves this call above the imports, which is why the list comes from `vi.hoisted`: an
// ordinary constant of this module wouldn't be initialized yet when the factory runs.
vi.mock(import('../api/refusal.ts'), async (load) => {
  const real = await load();
  const requireBody: typeof real.requireBody = (shape, body, code) => {
    // Recorded before the real check, which may throw. sendEvery depends on the shapes that have
    // just refused a body, because they tell it what to send next.
    shapes.push(shape);
    return real.requireBody(shape, body, code);
  };
  return { ...real, requireBody };
});

interface Visitor {
  id: string;
  email: string;
  token: string;
}

/**
 * The setup runs at the top level and not in a hook, because `test.for` needs the lists of tables,
 * procedures, routes and channels while the tests are being collected.
 */
const folder = await mkdtemp(join(tmpdir(), 'access-'));
const cloud = await startCloud({ folder, settings: { TARVEXBRD_GALLERY_REVIEW_SECONDS: '100000' } });
afterAll(async () => {
  // The cloud was started on this folder, so it has to stop before the folder is deleted.
  await cloud.stop();
  await rm(folder, { recursive: true });
});

const owner = await signUp('owner');
const visitors = { stranger: await signUp('stranger'), removed: await signUp('removed') };
await fillTables(cloud, owner, visitors.removed);
// Otherwise, the first person who reads the board would change them.
await cloud.sql(`select internal.settle_board_references('teamboard_private')`);
/**
 * expectClosed passes each trap as `own`, together with the owner's id and address, in requests of
 * the removed member.
 */
const traps = await createTraps(cloud, owner, visitors.removed);
const colleague = await signUp('colleague');
const sharedBoards = await createSharedBoards(cloud, owner, colleague);
const viewer = await signUp('viewer');
// The viewer may read this team board but not change it. expectClosed therefore doesn't search
// their answers for the secret, just for the owner's address, and relies on the comparison of rows
// to notice a change.
await cloud.sql(
  `insert into board_external_editors (board_id, user_id, read_only) values ('teamboard_private', $1, true)`,
  [viewer.id],
);

const catalog = await readCatalog({ sql: cloud.sql });
const tables = await cloud.sql<{ name: string }>(
  `select format('%s.%s', schemaname, tablename) as name from pg_tables where schemaname in ('public', 'api')`,
);
const families = await loadFamilies();
const routes = families.flatMap((family) => Object.keys(family.routes));
/**
 * Only the keys matter here. A family without public routes or upgrades adds nothing. Each name
 * found must have a reason in EXCEPTIONS, or its test below fails.
 */
const openRoutes = families.flatMap(({ publicRoutes = {}, upgrades = {} }) =>
  Object.keys({ ...publicRoutes, ...upgrades }),
);
/**
 * In PostgreSQL, `concat` treats null as empty text, so a policy that has just one of the two
 * conditions still yields its rule. With `||`, it would yield null.
 */
const policies = await cloud.sql<{ rule: string }>(
  "select concat(qual, with_check) as rule from pg_policies where schemaname = 'realtime'",
);
/** Channel prefixes from the access policies, without the id of the board or account. */
const channels = new Set(
  policies.flatMap(({ rule }) => [...rule.matchAll(/'([a-z-]+:)'/g)].map(([, name = '']) => name)),
);

/**
 * Goes through the whole sign-up: the confirmation link is read from the outbox table and opened
 * before the password sign-in, which provides the token for all later requests.
 */
async function signUp(name: string): Promise<Visitor> {
  const email = `${name}@example.com`;
  const { auth } = createClient(cloud.environment.SUPABASE_URL, cloud.environment.SUPABASE_ANON_KEY, {
    auth: { persistSession: false, autoRefreshToken: false },
  });
  await auth.signUp({ email, password: 'correct horse' });
  const [mail] = await cloud.sql<{ link: string }>('select link from local_cloud.outbox where to_address = $1', [
    email,
  ]);
  // Requesting the link is enough. The page to which it redirects isn't fetched, so nothing has to
  // be listening there.
  await fetch(mail?.link ?? '', { redirect: 'manual' });
  const { data } = await auth.signInWithPassword({ email, password: 'correct horse' });
  return { id: data.user?.id ?? '', email, token: data.session?.access_token ?? '' };
}

interface Answer {
  status: number;
  text: string;
}

/**
 * Without a visitor, the request carries the public key but no authorization header, which is how
 * the tests ask as somebody who isn't signed in. The path is appended to the address as it is, so
 * it must start with a slash.
 */
async function send(visitor: Visitor | null, method: string, path: string, body?: unknown): Promise<Answer> {
  const { SUPABASE_URL, SUPABASE_ANON_KEY } = cloud.environment;
  const answer = await fetch(SUPABASE_URL + path, {
    method,
    headers: {
      apikey: SUPABASE_ANON_KEY,
      'content-type': 'application/json',
      ...(visitor && { authorization: `Bearer ${visitor.token}` }),
    },
    ...(body !== undefined && { body: JSON.stringify(body) }),
  });
  return { status: answer.status, text: await answer.text() };
}

/**
 * Sends the request as each visitor, with the visitor's and the owner's ids, for personal and for team data. Fails if a
 * response contains data of the owner or if a row of the owner changes.
 */
async function expectClosed(ask: (visitor: Visitor, subjects: SampleOwner) => Promise<Answer>): Promise<Answer[]> {
  const before = await readOwnersRows();
  const answers: Answer[] = [];
  for (const [name, visitor] of Object.entries(visitors)) {
    // Two visitors, each with their own and the owner's identity, for personal and for team data,
    // make 2 × 2 × 2 = 8 answers. Only these are returned; the answers for traps, shared boards
    // and the viewer are checked here but not handed on.
    for (const { id: person, email } of [visitor, owner]) {
      for (const team of [false, true]) {
        const answer = await ask(visitor, { person, email, team });
        expect(answer.text, name).not.toMatch(new RegExp(`${OWNERS_TEXT}|users/${owner.id}`));
        answers.push(answer);
      }
    }
  }
  for (const own of traps) {
    const answer = await ask(visitors.removed, { person: owner.id, email: owner.email, team: false, own });
    expect(answer.text, own.board).not.toMatch(new RegExp(`${OWNERS_TEXT}|users/${owner.id}`));
  }
  for (const { team, ...own } of sharedBoards) {
    for (const { id: person, email } of [colleague, owner]) {
      // Asks once without and once with the ids of the shared board, so that a right to that board
      // can't open something private in either case.
      for (const given of [{}, own]) {
        const { text } = await ask(colleague, { person, email, team, own: given });
        // A storage path with the owner's id is accepted here, unlike above, because the colleague
        // does work on boards of the owner. Just the secret text counts.
        expect(text, `a member of ${own.board} with ${JSON.stringify(given)}`).not.toMatch(new RegExp(OWNERS_TEXT));
      }
    }
  }
  for (const { id: person, email } of [viewer, owner]) {
    const { text } = await ask(viewer, { person, email, team: true });
    expect(text, 'a read-only member').not.toContain(owner.email);
  }
  const after = await readOwnersRows();
  const changed = Object.keys(after).filter((table) => after[table] !== before[table]);
  expect(changed, 'the owner’s rows of these tables were changed').toEqual([]);
  return answers;
}

/**
 * Reduces the owner's rows of each table to one digest. Sorting the rows first makes it
 * independent of their storage order. A table without matching rows gives null, because
 * `string_agg` over no rows is null.
 */
async function readOwnersRows(): Promise<Record<string, string | null>> {
  const digests = tables.map(({ name }) => {
    // A row counts as the owner's if its text contains one of these signs. For the tables in
    // OWN_NOTES, `_private` is left out: a visitor's own note about `teamboard_private` is allowed
    // and must not look like a change.
    const signs = [SECRET, owner.id, ...(OWN_NOTES.includes(name) ? [] : ['_private'])];
    return `select '${name}' as name, md5(string_agg(row::text, '' order by row::text)) as digest from ${name} as row
      where row::text ~ '${signs.join('|')}' and row::text !~ '${TRAP}'`;
  });
  const rows = await cloud.sql<{ name: string; digest: string | null }>(digests.join(' union all '));
  return Object.fromEntries(rows.map(({ name, digest }) => [name, digest]));
}

/** Fails if all requests were rejected as invalid, because then no access check has run. */
function expectTried(name: string, answers: Answer[]): void {
  if (name in EXCEPTIONS) return;
  // Recognizes answers that complain about the form of a request. One answer of another kind is
  // enough to pass; an empty list fails.
  const isForm = ({ text }: Answer) => /_invalid"|"22023"|app_update_required|missing_|unsupported_/.test(text);
  expect(
    answers.filter((answer) => !isForm(answer)).map(({ text }) => text),
    `No request was accepted, so nothing was tried. Teach values.ts the words that are missing: ${answers[0]?.text}`,
  ).not.toEqual([]);
}

test('fills every table with data of the owner', async () => {
  // A null digest means that the table holds nothing of the owner. Comparing it before and after a
  // request would then prove nothing.
  const empty = Object.entries(await readOwnersRows()).filter(([, digest]) => digest === null);
  expect(empty).toEqual([]);
});

describe('table', () => {
  test.for([...catalog.relations.values()])('$name', async ({ name, columns }) => {
    const path = `/rest/v1/${name}`;
    const [first = ''] = Object.keys(columns);
    expect((await send(null, 'GET', path)).status, 'nobody is signed in').toBe(401);
    // The condition holds for each row, whatever the first column contains: with a column `id` it
    // reads `id.is.null` or `id.not.is.null`. So the DELETE and PATCH requests aim at the whole
    // table.
    const everyRow = `${path}?or=(${first}.is.null,${first}.not.is.null)`;
    await expectClosed(async (visitor, subjects) => {
      const values = Object.entries(columns).map(([column, type]) => [column, sampleArgument(column, type, subjects)]);
      const answers = [
        await send(visitor, 'GET', path),
        await send(visitor, 'POST', path, Object.fromEntries(values)),
        await send(visitor, 'DELETE', everyRow),
      ];
      // Changes one column at a time. In a joint request, a single refused column or value would
      // hide that another one could be changed.
      for (const value of values) answers.push(await send(visitor, 'PATCH', everyRow, Object.fromEntries([value])));
      // The texts are joined so that expectClosed searches each of them. It doesn't look at the
      // status, so 0 just fills the field.
      return { status: 0, text: answers.map(({ text }) => text).join() };
    });
  });
});

describe('procedure', () => {
  test.for(catalog.procedures)('$name', async ({ name, parameters }) => {
    // PostgREST finds a function by the names of its arguments, so each parameter is named, with
    // null as its value. Otherwise the answer could be that there is no such function, instead of
    // 401.
    const nothing = Object.fromEntries(parameters.map((parameter) => [parameter.name, null]));
    expect((await send(null, 'POST', `/rest/v1/rpc/${name}`, nothing)).status, 'nobody is signed in').toBe(401);
    const answers = await expectClosed((visitor, subjects) => {
      const given = parameters.map((parameter) => [
        parameter.name,
        sampleArgument(parameter.name, parameter.type, subjects),
      ]);
      // ARGUMENTS comes last, so its values replace the derived ones.
      return send(visitor, 'POST', `/rest/v1/rpc/${name}`, { ...Object.fromEntries(given), ...ARGUMENTS[name] });
    });
    expectTried(name, answers);
  });
});

describe('route', () => {
  test.for(routes)('%s', async (route) => {
    const [method = '', path = ''] = route.split(' ');
    // The path still contains its placeholders and there is no body: the sign-in has to be checked
    // before either of them.
    expect((await send(null, method, path)).status, 'nobody is signed in').toBe(401);
    const tried: Answer[] = [];
    await expectClosed(async (visitor, subjects) => {
      const address = path.replace(/:(\w+)/g, (_, name) => String(sampleArgument(name, 'text', subjects)));
      const request = REQUESTS[route]?.(subjects);
      const answers = request
        ? [await send(visitor, method, address, request)]
        : await sendEvery(visitor, subjects, method, address);
      // Keeps the answers apart for expectTried. In the joined text, one complaint about the form
      // would make the whole series look rejected.
      tried.push(...answers);
      return { status: 0, text: answers.map(({ text }) => text).join() };
    });
    expectTried(route, tried);
  });
});

test.for(openRoutes)('allows %s without a sign-in for a listed reason', (route) => {
  // The name is wrapped in an array because Vitest would otherwise read a dot in it as a path to a
  // nested property.
  expect(EXCEPTIONS).toHaveProperty([route]);
});

test.for([...channels])('channel %s', async (channel) => {
  for (const visitor of [...Object.values(visitors), colleague]) {
    const { realtime } = createClient(cloud.environment.SUPABASE_URL, cloud.environment.SUPABASE_ANON_KEY);
    await realtime.setAuth(visitor.token);
    // A prefix doesn't tell whether an account or a board follows, so each one is tried with ids
    // of both kinds.
    for (const id of [owner.id, 'board_private', 'teamboard_private']) {
      // The callback may be called again later, but a promise keeps its first value, so the first
      // status decides.
      const joined = new Promise((answer) => {
        realtime.channel(channel + id, { config: { private: true } }).subscribe(answer);
      });
      expect(await joined, id).toBe('CHANNEL_ERROR');
      await realtime.removeAllChannels();
    }
  }
});

/**
 * Builds requests step by step: each response shows the next shape that the route checks, first the command, then its
 * fields.
 */
async function sendEvery(visitor: Visitor, subjects: SampleOwner, method: string, address: string): Promise<Answer[]> {
  // `depth` counts the shapes that the request should already satisfy. At depth 0 the first
  // recorded shape provides sample commands. Each is sent at depth 1, where the second shape
  // provides its fields. A branch ends when the route checks no further shape.
  async function sendAs(given: object, depth: number): Promise<Answer[]> {
    // Each request gets a new lease, acquired by the visitor who asks, in place of the sample
    // value.
    const request = 'releaseCapability' in given ? { ...given, releaseCapability: await lease(visitor) } : given;
    // The list is shared by all requests and `depth` is an index into it, so it must hold the
    // shapes of just this request. For the same reason the requests run one after another and not
    // in parallel.
    shapes.length = 0;
    const answer = await (method === 'GET'
      ? send(visitor, method, `${address}?${new URLSearchParams(request as Record<string, string>)}`)
      : send(visitor, method, address, request));
    const shape = shapes[depth];
    if (!shape) return [answer];
    const answers = [answer];
    for (const body of sampleBodies(shape, subjects)) {
      const isAnything = Object.keys(body).length === 0;
      // The first shape's samples replace the general request, whose additional fields a strict
      // shape would reject. If the sample is empty, the shape names no fields and the general
      // request is kept. Deeper samples are added to what was given, so the command isn't lost.
      answers.push(...(await sendAs(depth > 0 || isAnything ? { ...given, ...body } : body, depth + 1)));
    }
    return answers;
  }
  return sendAs(anyRequest(subjects), 0);
}

async function lease(visitor: Visitor): Promise<string> {
  const request = { operation: 'asset_upload', writeId: randomUUID() };
  const { text } = await send(visitor, 'POST', '/api/account/write-lease/acquire', request);
  return JSON.parse(text).releaseCapability;
}
