/** Publishes tours to the local cloud, from the builder's channels to the visitors' page. */
import { setTimeout as wait } from 'node:timers/promises';
import { afterAll, afterEach, beforeAll, expect, test, vi } from 'vitest';
import { makeTestFolder } from '../src/desktop/testFolders.ts';
import type { VrProject } from '../src/shared/vr/model.ts';
import { interruptPublication, type PublishedTour } from './support/interruptedPublications.ts';
import { type LocalCloud, startLocalCloud } from './support/program.ts';
import { createPublishingComputer, readPublishedTour } from './support/publishingComputer.ts';
import { seededRandom } from './support/seededRandom.ts';
import { connectToCloud, signInAs } from './support/signedInAccount.ts';

/** As short as ids of teams can be. */
const TEAM = 'org_1';
/** The number of steps of an update. `scripts/publishingCrashes.ts` interrupts each of them. */
const STEPS = 43;

/**
 * Shared by all tests, which run in order against the same cloud. Pages of earlier tests stay
 * there, so each test publishes under a slug of its own.
 */
let cloud: LocalCloud;
/**
 * Everything this process writes to the console after the spies are set. The test about private
 * data searches it for capabilities.
 */
const log: string[] = [];

beforeAll(async () => {
  // The spies come before the cloud starts, so that what is logged during its start is collected
  // too. They replace the console methods, so the messages do not appear in the output of the
  // tests.
  for (const method of ['log', 'warn', 'error'] as const) {
    vi.spyOn(console, method).mockImplementation((...words) => void log.push(words.join(' ')));
  }
  cloud = await startLocalCloud();
  connectToCloud(cloud, makeTestFolder('tours'));
  const { user } = await signInAs(cloud, 'ann@example.com');
  await cloud.sql(`insert into organizations (id, name) values ('${TEAM}', 'Studio')`);
  // The id of the user is known only after signing in. Ann becomes an editor of the team here,
  // which the tests with TEAM depend on.
  await cloud.sql('insert into organization_members values ($1, $2, $3)', [TEAM, user.id, 'editor']);
});
// A test that fails halfway can not clear its own faults, and a delay or refusal left behind would
// then disturb the next test.
afterEach(() => cloud.clearFaults());
afterAll(() => cloud.stop());

/**
 * The path comes without a slash at the start. A page needs one at its end, as in 'loft-a/'.
 */
const addressOf = (path: string) => `${cloud.environment.VR_PUBLISH_PUBLIC_ORIGIN}/${path}`;
/**
 * The cloud records the requests of all tests so far, and '/' also matches the deeper paths.
 * Callers therefore remember the count first and look only at what was added after it.
 */
const uploads = () => cloud.requests({ path: '/', method: 'PUT' });

test('publishes a tour, and later only its changes', async () => {
  const computer = createPublishingComputer(cloud);
  const { id: projectId } = await computer.createTour('Loft', ['#aa3300']);
  const request = { projectId, slug: 'loft-a', months: 1, mode: 'new' } as const;
  const published = await computer.ask('vr-builder:publish-v2-start', request);
  expect(published).toMatchObject({ success: true, publishUrl: addressOf('loft-a/') });
  // The percentages begin at 0 twice: the first round stops at 95, and only the second reaches
  // 100. The comparison is exact, so one more or one fewer report in between fails the test.
  expect(computer.progress.map(({ percent }) => percent)).toEqual([
    ...[0, 30, 60, 90, 95],
    ...[0, 10, 15, 34, 53, 71, 90, 95, 100],
  ]);
  expect(await readPublishedTour(cloud, 'loft-a')).toMatchObject({ title: 'Loft' });

  await computer.edit(projectId, () => ({ title: 'Loft by night' }));
  // Counted after the edit, so that anything the edit itself uploads stays out of the list. The
  // pattern below then reduces each path to its file name: '/a/b/config.json?x=1' becomes
  // 'config.json'. The images must not be among them, because they did not change.
  const before = (await uploads()).length;
  const again = await computer.ask('vr-builder:publish-v2-start', { ...request, mode: 'republish' });
  expect(again).toMatchObject({ success: true });
  // The tour itself and its list of files.
  expect((await uploads()).slice(before).map(({ path }) => path.replace(/.*\/|\?.*/g, ''))).toEqual([
    'config.json',
    'asset-map.json',
  ]);
  expect(await readPublishedTour(cloud, 'loft-a')).toMatchObject({ title: 'Loft by night' });
});

test('lets no other computer edit the tour during its first publication, in which it is uploaded twice', async () => {
  const computer = createPublishingComputer(cloud);
  const { id: projectId } = await computer.createTour('Villa', ['#113355']);
  // Answers true while a lease runs by the clock of the database, false if it has ended or was
  // never set, and undefined as long as the tour has no row in the table.
  const isLocked = async () => {
    const [source] = await cloud.sql<{ locked: boolean }>(
      'select coalesce(lease_expires_at > now(), false) as locked from api.vr_sources where project_id = $1',
      [projectId],
    );
    return source?.locked;
  };
  const request = { projectId, slug: 'villa', months: 1, mode: 'new' } as const;
  let isDone = false;
  // Not awaited here, so that the loop below can watch the lock meanwhile. `finally` also runs if
  // the publication fails, without which the loop would never end.
  const publication = computer.ask('vr-builder:publish-v2-start', request).finally(() => {
    isDone = true;
  });
  const seen: (boolean | undefined)[] = [];
  while (!isDone) {
    seen.push(await isLocked());
    // Short enough to take many samples during a publication. A gap in the lock that is shorter
    // than this can go unseen.
    await wait(50);
  }
  // Before the first lock, a missing row or a free tour is fine. From then on, no sample may be
  // free: [undefined, false, true, true] passes, and [true, false, true] does not.
  expect(seen.slice(seen.indexOf(true))).not.toContain(false);
  expect(await publication).toMatchObject({
    success: true,
    personalSourceSession: { projectId, status: { readOnly: false, error: null } },
  });
  // The lock outlasts the publication, since the builder still has the tour open. Closing the
  // window gives it back at once, instead of leaving it to expire.
  expect(await isLocked()).toBe(true);
  await computer.run((tours) => tours.onWindowClosed());
  expect(await isLocked()).toBe(false);
});

test('publishes no private data', async () => {
  const computer = createPublishingComputer(cloud);
  const { id: projectId } = await computer.createTour('Private', ['#123456']);
  const request = { projectId, slug: 'private', months: 1 } as const;
  // The page is read after both kinds of publication, so that it shows what a later one writes.
  for (const mode of ['new', 'republish'] as const) {
    expect(await computer.ask('vr-builder:publish-v2-start', { ...request, mode })).toMatchObject({ success: true });
  }
  const page = await (await fetch(addressOf('private/'))).text();
  // Names of internal fields, the folders of users in the storage, and the address of the account
  // that publishes.
  expect(page).not.toMatch(/personalSource|sessionId|sha256|updatedAt|originalWidth|_source"|users\/|ann@example/);
  expect(page).not.toContain(computer.folder);
  const leases = await cloud.requests({ path: '/api/vr/publish/' });
  // Requests without a body or without a capability add nothing to the list, because `flatMap`
  // drops the empty arrays.
  const capabilities = leases.flatMap(({ body }) => (body as { releaseCapability?: string })?.releaseCapability ?? []);
  // With an empty list, the loop below would check nothing and still pass.
  expect(capabilities.length).toBeGreaterThan(0);
  for (const capability of capabilities) expect(log.join('\n')).not.toContain(capability);
});

test("publishes a team's tour, whose page then belongs to the team", async () => {
  const computer = createPublishingComputer(cloud);
  const project = await computer.createTour('Showroom', ['#00aa88'], TEAM);
  // A team's tour has two ids. The computer that created it publishes with `project.id`, and
  // others load it with `teamSource.projectId`.
  const projectId = project.id;
  const request = { projectId, slug: 'showroom', months: 1 } as const;
  for (const mode of ['new', 'republish'] as const) {
    expect(await computer.ask('vr-builder:publish-v2-start', { ...request, mode })).toMatchObject({ success: true });
  }
  expect(await readPublishedTour(cloud, 'showroom')).toMatchObject({ title: 'Showroom' });
  const list = (organizationId: string | null) => computer.ask('vr-builder:publish-v2-list', { organizationId });
  expect(await list(TEAM)).toMatchObject({ items: [{ projectId, slug: 'showroom', organizationId: TEAM }] });
  expect(await list(null)).not.toMatchObject({ items: expect.arrayContaining([{ slug: 'showroom' }]) });
  const check = { projectId, checkOnly: true };
  // With `checkOnly`, the call only answers whether the tour has a page. The tour remains, as the
  // other computer loads it next.
  expect(await computer.run((tours) => tours.remove(check))).toEqual({ published: true });

  const other = createPublishingComputer(cloud);
  const target = { projectId: project.teamSource?.projectId ?? '', organizationId: TEAM };
  // The same account on a second computer. The first one still has the tour open, so this one may
  // only read it, and may not publish it either.
  expect(await other.run((tours) => tours.load(target))).toMatchObject({ readOnly: true });
  const refused = { success: false, code: 'vr_publish_team_source_read_only' };
  expect(await other.ask('vr-builder:publish-v2-start', { ...request, mode: 'republish' })).toEqual(refused);
});

test.each([
  ['personal', undefined],
  ['team', TEAM],
])('publishes a %s tour as it was at the click, even if it is edited during the upload', async (slug, team) => {
  const computer = createPublishingComputer(cloud);
  const project = await computer.createTour('Finished', ['#557799'], team);
  // Holds back one upload for three seconds, which leaves enough time to save a change while the
  // publication is still running.
  await cloud.fault({ path: '/', method: 'PUT', effect: 'delay', ms: 3000, times: 1 });
  const sent = (await uploads()).length;
  const running = computer.ask('vr-builder:publish-v2-start', { projectId: project.id, slug, months: 1, mode: 'new' });
  // Saving before the first upload could change the tour before the publication has taken its
  // copy. A new PUT shows that the upload has begun.
  await vi.waitUntil(async () => (await uploads()).length > sent);
  // Saves the project as it was created, with only the title changed, so the title alone tells
  // which version was published.
  await computer.run((tours) => tours.save({ project: { ...project, title: 'Half-finished' } }));
  expect(await running).toMatchObject({ success: true });
  expect(await readPublishedTour(cloud, slug)).toMatchObject({ title: 'Finished' });
});

test.each([
  ['personal', undefined],
  ['team', TEAM],
])('publishes the newest version of a %s tour that is still being opened', async (family, team) => {
  const [computer, other] = [createPublishingComputer(cloud), createPublishingComputer(cloud)];
  const { id, teamSource } = await computer.createTour('Old', ['#779955'], team);
  const request = { projectId: id, slug: `newest-${family}`, months: 1 } as const;
  expect(await computer.ask('vr-builder:publish-v2-start', { ...request, mode: 'new' })).toMatchObject({
    success: true,
  });
  // Releases the tour, so that the other computer can open it for editing.
  await computer.run((tours) => tours.onWindowClosed());

  const target = { projectId: teamSource?.projectId ?? id, organizationId: team };
  // The other computer saves a newer version and closes. What the first computer knows of the tour
  // is now outdated, and publishing that would bring back the title 'Old'.
  const { project } = await other.run((tours) => tours.load(target));
  await other.run((tours) => tours.save({ project: { ...project, title: 'New' } }));
  await other.run((tours) => tours.onWindowClosed());

  const loading = Promise.withResolvers<void>();
  const opening = computer.run((tours) => {
    // Marks the moment at which loading starts. Awaiting `opening` instead would publish a tour
    // that is already open, which is a different case.
    loading.resolve();
    return tours.load(target);
  });
  await loading.promise;
  const again = computer.ask('vr-builder:publish-v2-start', { ...request, mode: 'republish' });
  expect(await again).toMatchObject({ success: true });
  expect((await opening).project.title).toBe('New');
  expect(await readPublishedTour(cloud, request.slug)).toMatchObject({ title: 'New' });
});

test('leaves the page unchanged when an upload is canceled', async () => {
  const computer = createPublishingComputer(cloud);
  const { id: projectId } = await computer.createTour('Before', ['#abcdef']);
  const request = { projectId, slug: 'cancelled', months: 1 } as const;
  const publish = (mode: 'new' | 'republish') => computer.ask('vr-builder:publish-v2-start', { ...request, mode });
  const cancelDuring = async (mode: 'new' | 'republish') => {
    // A delay of a minute keeps the upload hanging, so the cancellation has to end it without
    // waiting for it.
    await cloud.fault({ path: '/vr/cancelled/', method: 'PUT', effect: 'delay', ms: 60_000 });
    const sent = (await uploads()).length;
    const running = publish(mode);
    await vi.waitUntil(async () => (await uploads()).length > sent);
    // Deleting the tour is refused while its publication runs, and must not disturb that
    // publication.
    await expect(computer.run((tours) => tours.remove({ projectId }))).rejects.toThrow('vr_publish_already_running');
    // A builder window that was closed and opened again shows the publication, too.
    const shown = await computer.ask('vr-builder:publish-v2-pending');
    expect(shown).toEqual({ success: true, pending: false, running: { ...request, mode } });
    // With `follow`, the request joins the running publication instead of starting a second one.
    // It therefore gets the same answer in the end, compared below.
    const followed = computer.ask('vr-builder:publish-v2-start', { ...request, mode, follow: true });
    const cancelled = await computer.ask('vr-builder:publish-v2-cancel', { projectId });
    expect(cancelled).toEqual({ success: true, cancelRequested: true });
    expect(await running).toMatchObject({ success: false, code: 'vr_publish_cancelled' });
    expect(await followed).toEqual(await running);
    // The next publication uploads to the same path and would be held back as well.
    await cloud.clearFaults();
    // The exact comparison also proves that `running` is gone. A canceled publication leaves
    // nothing to recover, unlike one that failed, as in the test with the deleted tour.
    expect(await computer.ask('vr-builder:publish-v2-pending')).toEqual({ success: true, pending: false });
  };

  await cancelDuring('new');
  expect(await readPublishedTour(cloud, 'cancelled')).toBeNull();
  expect(await publish('new')).toMatchObject({ success: true });
  // The title changes before the canceled update, so that a page which took over a part of that
  // update would show 'After' too early.
  await computer.edit(projectId, () => ({ title: 'After' }));
  await cancelDuring('republish');
  expect(await readPublishedTour(cloud, 'cancelled')).toMatchObject({ title: 'Before' });
  expect(await publish('republish')).toMatchObject({ success: true });
  expect(await readPublishedTour(cloud, 'cancelled')).toMatchObject({ title: 'After' });
});

test('keeps the page complete and allows a new publication, whichever step is interrupted', async () => {
  const computer = createPublishingComputer(cloud);
  const { id: projectId } = await computer.createTour('Tour', ['#336699']);
  // The seed makes every run interrupt the same steps, so a failure can be repeated.
  const random = seededRandom('interruptions');
  // No title yet, because nothing has been published at this address.
  let tour: PublishedTour | null = { projectId, slug: 'interrupted', title: null };
  for (const effect of ['kill', 'disconnect', 'kill', 'disconnect'] as const) {
    // STEPS * 0.9 is 38.7, so for random numbers from 0 up to but not including 1, the steps range
    // from 1 to 39. The last four are not chosen here.
    const step = 1 + Math.floor(random() * (STEPS * 0.9));
    // Each round continues from the state that the one before has left. If it returns null, the
    // former state is kept.
    tour = (await interruptPublication(cloud, computer, tour, { step, effect })) ?? tour;
  }
});

test('says that an interrupted publication can not be finished because its tour was deleted', async () => {
  const computer = createPublishingComputer(cloud);
  const { id: projectId } = await computer.createTour('Deleted', ['#224466']);
  // Refused uploads make the publication fail but leave it pending, which is the state that
  // recovery starts from.
  await cloud.fault({ path: '/vr/deleted/', method: 'PUT', effect: 'refuse' });
  const request = { projectId, slug: 'deleted', months: 1, mode: 'new' } as const;
  expect(await computer.ask('vr-builder:publish-v2-start', request)).toMatchObject({ success: false });
  // Otherwise the recovery could fail because of the refused uploads and not because of the
  // deleted tour.
  await cloud.clearFaults();
  expect(await computer.ask('vr-builder:publish-v2-pending')).toMatchObject({ pending: true });
  await computer.run((tours) => tours.remove({ projectId }));
  const answer = { success: false, code: 'vr_publish_tour_deleted' };
  // This answer also ends the pending publication, so the builder does not offer again what can
  // not succeed.
  expect(await computer.ask('vr-builder:publish-v2-recover')).toEqual(answer);
  expect(await computer.ask('vr-builder:publish-v2-pending')).toMatchObject({ pending: false });
});

test('shows visitors what the owner chooses: a paused or expired page, or a report with a code', async () => {
  const computer = createPublishingComputer(cloud);
  const { id: projectId } = await computer.createTour('Managed <b>', ['#998877']);
  const reservation = { enabled: true, dateEnabled: true, timeEnabled: false };
  // `edit` passes the current project. The spreads keep the other settings of the form and its
  // other fields.
  await computer.edit(projectId, ({ formConfig }: VrProject) => ({
    formConfig: {
      ...formConfig,
      enabled: true,
      reservation,
      fields: { ...formConfig.fields, message: { enabled: false, required: false } },
    },
  }));
  const slug = 'managed';
  await computer.ask('vr-builder:publish-v2-start', { projectId, slug, months: 1, mode: 'new' });
  const statusOf = async (path: string, init?: RequestInit) => (await fetch(addressOf(path), init)).status;

  const lead = (body: object) => statusOf('managed/leads', { method: 'POST', body: JSON.stringify(body) });
  // The visitor has opened the form before the owner removed the message from it.
  const fields = { name: 'Kim <script>', phone: '010', message: 'On Saturday' };
  // Consent without any details is not enough, and neither are details without consent, in the
  // line after it.
  expect(await lead({ fields: {}, reservationAt: '', consent: true })).toBe(400);
  expect(await lead({ fields, reservationAt: '' })).toBe(400);
  // Midnight in Seoul is still the day before in UTC.
  const booking = { reservationAt: '2030-01-04T15:00:00.000Z', timeZone: 'Asia/Seoul' };
  // The visitor sends it again because the first answer was lost.
  for (const _repeated of [1, 2]) expect(await lead({ fields, ...booking, consent: true })).toBe(200);
  // The report lists only the newest 500.
  await cloud.sql(
    `insert into api.vr_page_leads (publication_id, fields, created_at, expires_at)
       select publication_id, '{}', created_at - interval '1 hour', expires_at
       from api.vr_page_leads, generate_series(1, 600)`,
  );

  // Until the owner sets a code, there is no report at this address.
  expect(await statusOf('report/managed')).toBe(404);
  // The zero at the start would be lost if the code were handled as a number anywhere on its way.
  await computer.ask('vr-builder:publish-v2-report-password', { slug, password: '012345' });
  // The table must not contain the code as it was typed, yet the owner can have it shown again by
  // the next request.
  expect(JSON.stringify(await cloud.sql('select * from api.vr_publications'))).not.toContain('012345');
  const code = await computer.ask('vr-builder:publish-v2-report-access-code', { slug });
  expect(code).toEqual({ success: true, accessCode: '012345' });
  const open = (password: string) =>
    fetch(addressOf('report/managed'), { method: 'POST', body: new URLSearchParams({ password }) });
  const report = await (await open('012345')).text();
  // The copies are an hour older, so Kim's request is the newest and is among those listed. Its
  // markup must arrive escaped.
  expect(report).toContain('Kim &#60;script&#62;');
  expect(report).toContain('On Saturday');
  // The total counts more than the list shows: one request and its 600 copies. If the repeated
  // request had been stored too, there would be 2 + 2 * 600 = 1202.
  expect(report).toContain('<dd>601</dd>');
  // 15:00 in UTC is 0:00 on the next day in Seoul, nine hours ahead. Only the date appears, as the
  // form does not ask for a time.
  expect(report).toContain('<dd>Jan 5, 2030</dd>');
  const reset = (password: string) => computer.ask('vr-builder:publish-v2-report-stats-reset', { slug, password });
  expect(await reset('999999')).toEqual({ success: false, code: 'vr_report_password_invalid' });
  expect(await reset('012345')).toEqual({ success: true, slug, reportStatsReset: true });
  // After five wrong codes, even the right one is refused. The checks that need the report
  // therefore have to come before this.
  for (let tries = 0; tries < 5; tries += 1) await open('000000');
  expect((await open('012345')).status).toBe(429);

  expect(await statusOf('managed/')).toBe(200);
  await computer.ask('vr-builder:publish-v2-visibility', { slug, paused: true });
  expect(await statusOf('managed/')).toBe(503);
  // The page is resumed before it expires, so that the next status comes from the expiry alone.
  await computer.ask('vr-builder:publish-v2-visibility', { slug, paused: false });
  await cloud.sql('update api.vr_publications set expires_at = now() where slug = $1', [slug]);
  expect(await statusOf('managed/')).toBe(410);
  expect(await statusOf('nobody/')).toBe(404);
});

test('refuses changes of other accounts', async () => {
  const ann = createPublishingComputer(cloud);
  const { id: projectId } = await ann.createTour('Hers', ['#445566']);
  const slug = 'hers';
  await ann.ask('vr-builder:publish-v2-start', { projectId, slug, months: 1, mode: 'new' });
  // Signing in switches the account for what follows, so the computer created next belongs to Bob.
  await signInAs(cloud, 'bob@example.com');
  try {
    const bob = createPublishingComputer(cloud);
    const { id: other } = await bob.createTour('His', ['#665544']);
    const denied = { success: false };
    // Bob can neither take the address for a new tour nor update the page as if it were his.
    for (const mode of ['new', 'republish'] as const) {
      const taken = await bob.ask('vr-builder:publish-v2-start', { projectId: other, slug, months: 1, mode });
      expect(taken).toMatchObject(denied);
      // A refused publication must not be offered for recovery.
      expect(await bob.ask('vr-builder:publish-v2-pending')).toEqual({ success: true, pending: false });
    }
    expect(await bob.ask('vr-builder:publish-v2-visibility', { slug, paused: true })).toMatchObject(denied);
    expect(await bob.ask('vr-builder:publish-v2-report-password', { slug, password: '123456' })).toMatchObject(denied);
    // Bob has an account, but is not a member of the team.
    expect(await bob.ask('vr-builder:publish-v2-list', { organizationId: TEAM })).toMatchObject(denied);
    expect(await readPublishedTour(cloud, slug)).toMatchObject({ title: 'Hers' });
  } finally {
    // Runs even if a check above fails, so that tests added after this one find Ann signed in
    // again.
    await signInAs(cloud, 'ann@example.com');
  }
});
