/*
 * Checks the publishing routes by posting to a test cloud as signed-up users. One cloud serves the
 * whole file, so rows that a test inserts and the time by which it moves the clock stay for the
 * tests after it; each test signs up its own users. Where a lease is needed, the test acquires it
 * first and then sends its capability to a prepare route, using one UUID both as the write id of
 * the lease and as the id of the publication request. The other cases are set up in the request
 * body or directly in SQL.
 */
import { createHash, randomUUID } from 'node:crypto';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { startTestCloud, type TestUser } from '../testCloud.ts';
import { family as writeLeases } from '../writeLease/index.ts';
import { family } from './index.ts';

let server: Awaited<ReturnType<typeof startTestCloud>>;

// The write lease routes are started too, because two of the tests get their capability from the
// acquire route.
beforeAll(async () => {
  server = await startTestCloud(family, writeLeases);
});
afterAll(() => server.stop());

test('continues a publication whose uploads take longer than its lease', async () => {
  const user = await server.signUp('user@example.com');
  const idempotencyKey = randomUUID();
  const lease = await user.post('/api/account/write-lease/acquire', {
    operation: 'vr_publish',
    writeId: idempotencyKey,
  });
  const { releaseCapability } = lease.body;
  // The hash and the size of 2 bytes both describe the content '{}', so the manifest is consistent
  // in itself.
  const sha256 = createHash('sha256').update('{}').digest('hex');
  const file = { path: 'config.json', size: 2, mime: 'application/json', sha256, kind: 'config' };
  const projectSummary = { sceneCount: 0, assetCount: 0, viewerVersion: 'vr-viewer-v16' };
  const manifest = { version: 1, objectCount: 1, totalBytes: 2, objects: [file], projectSummary };
  const request = { idempotencyKey, projectId: 'vr_project_1', slug: 'loft', title: null, months: 1, manifest };
  // Sends an identical body on each call. The repeated idempotency key is what lets the route
  // answer with the same operation.
  const prepare = () => user.post('/api/vr/publish/prepare', { ...request, releaseCapability });

  const { operationId } = (await prepare()).body;
  // The program asks for new upload URLs every few minutes.
  for (let round = 0; round < 3; round += 1) {
    // Three steps of 20 minutes add up to 60, yet the operation stays prepared. The time limit
    // therefore can't count from the first request; each prepare has to renew it.
    server.clock.time += 20 * 60 * 1000;
    expect((await prepare()).body).toMatchObject({ operationId, status: 'prepared' });
  }
  // A single gap of 31 minutes without a prepare is enough to end the operation, although the 60
  // minutes before were not.
  server.clock.time += 31 * 60 * 1000;
  expect((await prepare()).body).toEqual({ error: 'vr_publish_operation_abandoned' });
});

test.each([
  ['a config that is larger than that of any program', { size: 2 ** 20 + 1 }],
  ['a config with the type of a file', { kind: 'asset' }],
  ['a web page', { path: 'assets/a.html', mime: 'text/html', kind: 'asset' }],
])('refuses a tour with %s', async (_what, change) => {
  // The address is random because this body runs once for each row of the table on the same cloud.
  const user = await server.signUp(`${randomUUID()}@example.com`);
  const config = { path: 'config.json', size: 2, mime: 'application/json', sha256: 'a'.repeat(64), kind: 'config' };
  // The changed fields come last and replace those of the config; the rest stays. The first row,
  // for example, only raises the size to 1,048,577 bytes.
  const file = { ...config, ...change };
  const projectSummary = { sceneCount: 0, assetCount: 0, viewerVersion: 'vr-viewer-v16' };
  // The total follows the changed size, so that a wrong sum can't be the reason for the refusal.
  const manifest = { version: 1, objectCount: 1, totalBytes: file.size, objects: [file], projectSummary };
  const page = { projectId: 'vr_project_1', slug: 'loft', title: null, months: 1 };
  // No lease was acquired here. The expected error is about the payload, so the route has to check
  // the body before it looks at the capability.
  const request = { ...page, idempotencyKey: randomUUID(), releaseCapability: 'x', manifest };
  expect((await user.post('/api/vr/publish/prepare', request)).body.error).toBe('vr_publish_payload_invalid');
});

test('replaces the access code of a report when a member who knows it leaves the team', async () => {
  const { sql } = server.cloud.database;
  const [owner, member] = [await server.signUp('owner@example.com'), await server.signUp('member@example.com')];
  await sql(`insert into organizations (id, name, created_by) values ('org_studio', 'Studio', $1)`, [owner.id]);
  await sql(
    `insert into organization_members (organization_id, user_id, role) values ('org_studio', $1, 'owner'), ('org_studio', $2, 'editor')`,
    [owner.id, member.id],
  );
  await sql(
    `insert into api.vr_publications (organization_id, project_id, slug, expires_at) values ('org_studio', 'x', 'villa', '2031-01-01')`,
  );
  const page = { slug: 'villa', organizationId: 'org_studio' };
  const reveal = async (user: TestUser) =>
    (await user.post('/api/vr/publish/report/access-code/reveal', page)).body.accessCode;
  await owner.post('/api/vr/publish/report/password', { ...page, password: '123456' });
  expect([await reveal(member), await reveal(owner)]).toEqual(['123456', '123456']);
  // The membership is removed directly in the database. No route is told about it, so the next
  // reveal has to show the new code by itself.
  await sql('delete from organization_members where user_id = $1', [member.id]);
  const code = await reveal(owner);
  // The lookahead rules out the old code: 123457 would match, 123456 would not.
  expect(code).toMatch(/^(?!123456)\d{6}$/);
  // A second reveal must return the same code. A route that made a new one on each call would pass
  // the check above but fail here.
  expect(await reveal(owner)).toBe(code);
});

test('refuses an update for a team that the user has left with a code that ends it', async () => {
  const user = await server.signUp('former@example.com');
  const clientRequestId = randomUUID();
  const lease = await user.post('/api/account/write-lease/acquire', {
    operation: 'vr_publish',
    writeId: clientRequestId,
  });
  const sha256 = createHash('sha256').update('{}').digest('hex');
  const config = {
    logicalPath: 'config.json',
    assetId: null,
    variantRole: 'config',
    sha256,
    size: 2,
    mime: 'application/json; charset=utf-8',
    width: null,
    height: null,
    policyVersion: null,
  };
  const contentManifest = {
    version: 2,
    viewerVersion: 'vr-viewer-v16',
    objectCount: 1,
    totalBytes: 2,
    objects: [config],
  };
  // The fingerprint is the hash of the JSON text of the manifest, so it depends on the order of
  // the keys. It must be computed from the same object that is sent.
  const answer = await user.post('/api/vr/publish/incremental/prepare', {
    clientRequestId,
    contentManifest,
    months: 1,
    projectId: 'vr_project_1',
    slug: 'attic',
    contentManifestFingerprint: createHash('sha256').update(JSON.stringify(contentManifest)).digest('hex'),
    teamSource: { organizationId: 'org_1', projectId: 'vr_project_1', revision: 1 },
    releaseCapability: lease.body.releaseCapability,
  });
  // Compares the whole answer, so an additional field in the body would fail the test as well.
  expect(answer).toEqual({ status: 409, body: { error: 'vr_incremental_publish_not_available' } });
});
