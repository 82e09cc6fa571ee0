/** Tests tours with a cloud copy, with a server that stores the copies in memory. */
import { setTimeout as wait } from 'node:timers/promises';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import type { ChannelEvent } from '../../../desktop/contract.ts';
import { codedError } from '../../../shared/errors/codedError.ts';
import { noteServerTime } from '../../utils/serverClock.ts';
import { setUpVrAccount, signIn } from './testVrAccount.ts';
import { createVrActiveProjects } from './vrActiveProjects.ts';
import { createVrWorkflowHandlers } from './vrWorkflow.ts';

/**
 * One cloud copy. The revision starts at 0 on create and goes up by one with each save, and
 * `sessionId` names the session that holds the lease, or is null while nobody does.
 */
interface Source {
  project: object;
  revision: number;
  sessionId: string | null;
}
/**
 * The part of a request body that `answer` reads. `organizationId` decides whether a missing copy
 * is reported with the team or the personal error code.
 */
interface Sent {
  action: string;
  projectId: string;
  organizationId?: string;
  sessionId: string;
  project: object;
}

/**
 * Hoisted together with `vi.mock`, so that it exists before the imports run. Tests change it
 * directly to play another computer, an outage or a slow server.
 */
const server = vi.hoisted(() => ({
  sources: new Map<string, Source>(),
  isOnline: true,
  /** Its answer to requests for a list. */
  listed: [] as object[],
  /** The team from which the user was removed. */
  formerTeam: '',
  /** How far its clock is ahead of this computer's. */
  clockAheadMs: 0,
  /** What the server waits for before it answers a request, by action. */
  delays: new Map<string, () => Promise<unknown>>(),
}));

/**
 * The order matters. The lease changes before the delay, but a save or a deletion is stored after
 * it. So a held or rejected save leaves the old project and revision in place, while a delayed
 * acquire has already taken the lease.
 */
async function answer({ action, projectId, organizationId, sessionId, project }: Sent): Promise<object> {
  // The same error type and message that Node's `fetch` gives when there is no connection, so the
  // code under test sees a network failure and not a refusal by the server.
  if (!server.isOnline) throw new TypeError('fetch failed');
  if (organizationId && organizationId === server.formerTeam) {
    throw codedError('vr_team_source_forbidden', { status: 403 });
  }
  if (action === 'list') return { projects: server.listed };
  // Creating does not return early. It stores revision 0 without a lease and then goes through the
  // lookup below, like a request for an existing copy.
  if (action === 'create') server.sources.set(projectId, { project, revision: 0, sessionId: null });
  const source = server.sources.get(projectId);
  const family = organizationId ? 'team' : 'personal';
  if (!source) throw codedError(`vr_${family}_source_not_found`, { status: 404 });
  // Determined before the lease changes, because the answer reports it as `acquired`. The session
  // that already holds the lease also counts as free, so it can acquire it again.
  const isFree = source.sessionId === null || source.sessionId === sessionId;
  // An acquire that comes too late is not an error. The lease stays with the other session, and
  // the caller learns of it from `acquired: false`.
  if (action === 'acquire' && isFree) source.sessionId = sessionId;
  if (action === 'release' && isFree) source.sessionId = null;
  await server.delays.get(action)?.();
  if (action === 'save') Object.assign(source, { project, revision: source.revision + 1 });
  if (action === 'delete') {
    if (!isFree) throw codedError('vr_personal_source_lease_required', { status: 409 });
    server.sources.delete(projectId);
  }
  // The lease runs for 120 seconds on the server's clock, and `noteServerTime` gets that clock as
  // a `Date` header. Both must come from the same `now`, or the lease would seem longer or shorter
  // than it is.
  const now = Date.now() + server.clockAheadMs;
  noteServerTime({ headers: new Headers({ date: new Date(now).toUTCString() }) });
  const expiresAt = new Date(now + 120_000).toISOString();
  // Spread after the changes above, so the answer to a save already has the new revision. The
  // callers share this one shape, whatever the action was.
  return { ...source, projectId, acquired: isFree, expiresAt, deleted: true };
}

vi.mock('../ai/server/paidAiServerClient.ts', async (original) => ({
  ...(await original<object>()),
  // Only `requestJson` is replaced; the other exports of the module stay real. The path is
  // ignored, since the action in the body selects what happens.
  requestJson: async (_path: string, { body }: { body: Sent }) => ({ success: true, receipt: await answer(body) }),
}));

setUpVrAccount();
let tours: ReturnType<typeof createVrWorkflowHandlers>;
beforeEach(() => {
  // The object is changed in place because `answer` refers to this very one. New maps keep copies
  // and delays of one test out of the next.
  Object.assign(server, { sources: new Map(), listed: [], isOnline: true, clockAheadMs: 0, delays: new Map() });
  server.formerTeam = '';
  // The user cancels every dialog.
  const host = {
    application: { folder: () => '/documents' },
    windows: { fromPage: () => null },
    dialogs: { save: async () => null },
  };
  tours = createVrWorkflowHandlers(host as never, { VR_PERSONAL_SOURCE_ENABLED: '1' });
});
// Runs even if a test has failed halfway, so that its open tour does not stay open during the next
// test.
afterEach(() => run(() => tours.onWindowClosed()));

/**
 * The handlers need the account context that this sets up. `flushTours` is the exception: the
 * tests call it directly, as it is called at sign-out.
 */
const run = <Result>(work: () => Promise<Result>) => tours.runVrAccountOperation(work);

/** Creates a tour with a cloud copy and closes it. */
async function publishedTour(title: string): Promise<string> {
  return run(async () => {
    const { project } = await tours.create({ title, persist: true });
    // This makes the cloud copy: the create stores revision 0 and the save that follows raises it
    // to 1. Tests that set a newer revision by hand count from there.
    await tours.syncPersonalPublishSource({ projectId: project.id });
    return project.id;
  });
}
/** The server does not answer these requests until `finish` is called. `hasBegun` resolves when it receives the first. */
function holdRequests(action: 'read' | 'save') {
  // Requests that arrive later wait for the same promise, so one call of `finish` lets them all
  // through, and after it the action is no longer held. Calling `begin` again has no effect.
  const { promise: hasBegun, resolve: begin } = Promise.withResolvers<void>();
  const { promise: isFinished, resolve: finish } = Promise.withResolvers<void>();
  server.delays.set(action, () => {
    begin();
    return isFinished;
  });
  return { hasBegun, finish };
}
/**
 * Loading also opens the tour. Some tests use this to open it again and not just to read the
 * title.
 */
const titleOf = async (projectId: string) => (await run(() => tours.load({ projectId }))).project.title;

it('opens a tour that was deleted on another computer read-only, and can only copy it', async () => {
  const projectId = await publishedTour('Loft');
  // To this computer, an emptied server looks like a deletion elsewhere: requests for the tour now
  // fail with status 404.
  server.sources.clear();
  const publish = () => run(() => tours.syncPersonalPublishSource({ projectId }));
  await expect(publish()).rejects.toThrow('vr_personal_source_not_found');
  const opened = await run(() => tours.load({ projectId }));
  expect(opened).toMatchObject({ readOnly: true, error: 'vr_personal_source_not_found', project: { title: 'Loft' } });
  await expect(run(() => tours.save({ project: opened.project }))).rejects.toThrow('vr_personal_source_not_found');
  await expect(publish()).rejects.toThrow('vr_personal_source_not_found');
  const { project: copy } = await run(() => tours.duplicate({ projectId, title: 'Copy' }));
  expect(copy.id).not.toBe(projectId);
  await run(() => tours.onWindowClosed());
  // The deleted tour had no unsent edits, so the list drops it as soon as it is closed. The copy
  // has an ID of its own and stays.
  expect((await run(() => tours.list({}))).projects).toMatchObject([{ title: 'Copy' }]);
});

it('hides tours that were deleted on another computer, and keeps unsent edits as a new tour', async () => {
  // Three cases are set up: a tour that never had a cloud copy, one that is unchanged since it was
  // sent, and one with an edit made offline. Only the second may disappear from the list.
  await run(() => tours.create({ title: 'Sketch', persist: true }));
  const lostId = await publishedTour('Loft');
  const projectId = await publishedTour('Attic');
  const { project } = await run(() => tours.load({ projectId }));
  server.isOnline = false;
  await run(() => tours.save({ project: { ...project, title: 'Attic with stairs' } }));
  await run(() => tours.onWindowClosed());
  const list = async () => {
    const { projects, deletedElsewhere } = await run(() => tours.list({}));
    return { titles: projects.map(({ title }) => title).sort(), deletedElsewhere };
  };
  const titles = ['Attic with stairs', 'Loft', 'Sketch'];
  // Without a connection nothing can be known about deletions, so all three tours stay listed and
  // none is reported.
  expect(await list()).toEqual({ titles, deletedElsewhere: [] });
  server.isOnline = true;
  server.sources.clear();
  const kept = ['Attic with stairs', 'Sketch'];
  // The edited tour is listed from now on as a new one. Its title is reported in this answer only,
  // so the user is told once; the second call returns an empty array.
  expect(await list()).toEqual({ titles: kept, deletedElsewhere: ['Attic with stairs'] });
  expect(await list()).toEqual({ titles: kept, deletedElsewhere: [] });
  // The kept edits have moved to a new ID, so the old one must no longer lead to a tour.
  await expect(run(() => tours.load({ projectId }))).rejects.toThrow('vr_project_not_found');
  // If the server has lost the tour, this copy may be the last one.
  expect(await titleOf(lostId)).toBe('Loft');
});

it('keeps a tour whose new cloud copy is still empty', async () => {
  const projectId = await publishedTour('Loft');
  // A copy looks like this between its creation and its first save: revision 0, no title and no
  // scenes. Taking it for a newer version would wipe the local tour.
  const seed = { id: projectId, schemaVersion: 1, title: '', scenes: {}, sceneOrder: [] };
  server.sources.set(projectId, { project: seed, revision: 0, sessionId: null });
  expect(await titleOf(projectId)).toBe('Loft');
});

it('copies a tour without keeping others from editing it', async () => {
  const projectId = await publishedTour('Loft');
  await publishedTour('Attic');
  await run(() => tours.duplicate({ projectId }));
  expect(server.sources.get(projectId)?.sessionId).toBeNull();
});

it('releases the copy of a team tour that could not be sent to the team', async () => {
  const { project } = await run(() => tours.create({ title: 'Loft', organizationId: 'org_studio' }));
  server.delays.set('save', () => Promise.reject(new TypeError('fetch failed')));
  await expect(run(() => tours.duplicate({ projectId: project.id }))).rejects.toThrow('fetch failed');
  // The copy was created before its save failed, so the server has two sources. A `Map` keeps the
  // order of insertion, so the last one is the copy.
  expect(server.sources.size).toBe(2);
  // The test polls because the release may still be on its way when `duplicate` rejects.
  await vi.waitFor(() => expect([...server.sources.values()].at(-1)?.sessionId).toBeNull());
});

it.each([
  ['tour', (projectId: string) => tours.teamSource({ action: 'release', projectId })],
  ['window', () => tours.onWindowClosed()],
])(
  'keeps a tour open that was opened again while its last edits were being sent after closing the %s',
  async (_, close) => {
    const projectId = await publishedTour('Loft');
    const { project } = await run(() => tours.load({ projectId }));
    const { hasBegun, finish } = holdRequests('save');
    await run(() => tours.save({ project: { ...project, title: 'Attic' } }));
    const closed = run<unknown>(() => close(projectId));
    // From here on, closing has begun but cannot end, because its save is held. The next line
    // opens the tour again in exactly this gap.
    await hasBegun;
    expect(await titleOf(projectId)).toBe('Attic');
    finish();
    await closed;
    // If the end of the first closing also ended the new session, the tour would not be editable
    // here.
    expect(await run(() => tours.teamSource({ action: 'status', projectId }))).toMatchObject({ readOnly: false });
  },
);

it('keeps a tour open that was requested twice, as by a double click', async () => {
  const projectId = await publishedTour('Loft');
  await publishedTour('Attic');
  // The delay makes both loads overlap. Without it, the first could be done before the second
  // begins.
  server.delays.set('read', () => wait(20));
  const load = () => tours.load({ projectId });
  const loads = await run(() => Promise.allSettled([load(), load()]));
  // One load gives way to the other. The results are sorted because it does not matter which of
  // the two it is.
  expect(loads.map(({ status }) => status).sort()).toEqual(['fulfilled', 'rejected']);
  // Gives the load that lost time to clean up. Its cleanup must not release the lease that the
  // other one uses.
  await wait(50);
  expect(await run(() => tours.teamSource({ action: 'status', projectId }))).toMatchObject({ readOnly: false });
});

it('creates a tour in the language of the user, although another one was opened meanwhile', async () => {
  const other = await publishedTour('Loft');
  // In one operation, because each checks the account's folder first, and the second one could begin too late.
  await run(async () => {
    const created = tours.create({ title: 'Attic', language: 'en', persist: true });
    const opened = tours.load({ projectId: other });
    // The builder has moved on to the other tour, so the caller gets an error. The new tour is
    // stored nevertheless, and is looked up by its title below.
    await expect(created).rejects.toThrow('vr_team_source_session_changed');
    await opened;
  });
  const { projects } = await run(() => tours.list({}));
  const { id = '' } = projects.find(({ title }) => title === 'Attic') ?? {};
  expect((await run(() => tours.load({ projectId: id }))).project).toMatchObject({
    globalOptionSets: [{ name: 'Furnished' }],
    formConfig: { title: 'Request a consultation' },
  });
});

it('can edit a tour although the clock of this computer is an hour ahead', async () => {
  // Example: at 12:00 here, the server's clock says 11:00 and its lease ends at 11:02. Compared
  // with the local clock, that lease would have expired 58 minutes ago, and the tour would open
  // read-only.
  server.clockAheadMs = -3_600_000;
  const projectId = await publishedTour('Loft');
  expect(await run(() => tours.load({ projectId }))).toMatchObject({ readOnly: false });
});

it.each([
  ['', 0],
  [', even if its lease has expired offline', 3_600_000],
])('sends the last edits of an open tour before the user signs out%s', async (_, offlineMs) => {
  // `setTimeout` stays real, so that short waits and polling still work. `Date` is faked because
  // the second case moves the clock forward by an hour, far beyond the 120 seconds of a lease.
  vi.useFakeTimers({ toFake: ['setInterval', 'clearInterval', 'Date'] });
  const projectId = await publishedTour('Loft');
  const { project } = await run(() => tours.load({ projectId }));
  server.isOnline = false;
  vi.setSystemTime(Date.now() + offlineMs);
  await run(() => tours.save({ project: { ...project, title: 'Attic' } }));
  // False means that edits are still unsent. The tour must stay ready to send them, since the
  // second call is expected to succeed.
  expect(await tours.flushTours()).toBe(false);
  server.isOnline = true;
  expect(await tours.flushTours()).toBe(true);
  expect(server.sources.get(projectId)).toMatchObject({ project: { title: 'Attic' } });
});

it('releases open tours before the user signs out, even while files are still being sent', async () => {
  const projectId = await publishedTour('Loft');
  const { project } = await run(() => tours.load({ projectId }));
  const { finish } = holdRequests('save');
  await run(() => tours.save({ project: { ...project, title: 'Attic' } }));
  expect(await tours.flushTours()).toBe(false);
  // The save is still held, yet the lease is already free. Otherwise, a long upload would keep
  // others from editing the tour after the sign-out.
  expect(server.sources.get(projectId)?.sessionId).toBeNull();
  // Lets the held save end, so that it does not stay pending after the test.
  finish();
});

/**
 * Shared by the table below, whose functions run later, and by the test after it.
 */
const organizationId = 'org_studio';
it.each([
  ['keeps unsent edits of a team tour that a colleague has deleted', async () => server.sources.clear(), ['Attic']],
  [
    'keeps unsent edits of a team that the user has left',
    async () => Object.assign(server, { formerTeam: organizationId }),
    ['Attic'],
  ],
  [
    'does not keep a team tour that the user has deleted',
    (projectId: string) => tours.remove({ projectId, organizationId }),
    [],
  ],
])('%s', async (_, change, titles) => {
  const { project } = await run(() => tours.create({ title: 'Loft', organizationId }));
  await run(() => tours.save({ project: { ...project, title: 'Attic' } }));
  // The connection is cut before the window closes, so that closing cannot send the edit and it
  // remains on this computer alone.
  server.isOnline = false;
  await run(() => tours.onWindowClosed());
  server.isOnline = true;
  const list = async () => (await run(() => tours.list({}))).projects.map(({ title }) => title);
  // As long as the team still has the tour, its unsent edits do not appear among the user's own
  // tours.
  expect(await list()).toEqual([]);
  const projectId = [...server.sources.keys()][0] ?? '';
  await run<unknown>(() => change(projectId));
  // Both lists find the same orphaned edits at the same time. They must be turned into one tour
  // and not two, which the exact comparison of the titles below would reveal.
  await Promise.all([list(), list()]);
  expect(await list()).toEqual(titles);
});

it('can edit a tour again after the user was removed from the team and invited again', async () => {
  const { project } = await run(() => tours.create({ title: 'Loft', organizationId }));
  const check = () => run(() => tours.teamSource({ action: 'heartbeat', projectId: project.id }));
  server.formerTeam = organizationId;
  await expect(check()).rejects.toThrow('vr_team_source_forbidden');
  // Checked twice, because a session that was refused once must keep asking. If it gave up after
  // the first refusal, the check after the new invitation could not succeed.
  await expect(check()).rejects.toThrow('vr_team_source_forbidden');
  await expect(run(() => tours.save({ project }))).rejects.toThrow('vr_team_source_forbidden');
  server.formerTeam = '';
  // A successful heartbeat is enough to make the tour editable again. It need not be closed and
  // reopened.
  expect(await check()).toMatchObject({ readOnly: false, error: null });
  await run(() => tours.save({ project: { ...project, title: 'Attic' } }));
  await run(() => tours.teamSource({ action: 'flush', projectId: project.id }));
  expect([...server.sources.values()]).toMatchObject([{ project: { title: 'Attic' } }]);
});

it('lists unsent edits of a deleted team tour as soon as the user has left it', async () => {
  const { project } = await run(() => tours.create({ title: 'Loft', organizationId: 'org_studio' }));
  await run(() => tours.save({ project: { ...project, title: 'Attic' } }));
  server.sources.clear();
  // The release fails because the copy is gone, but it must still end the session. The list that
  // follows relies on this to offer the edits at once.
  const release = run(() => tours.teamSource({ action: 'release', projectId: project.id }));
  await expect(release).rejects.toThrow('vr_team_source_not_found');
  expect((await run(() => tours.list({}))).projects).toMatchObject([{ title: 'Attic' }]);
});

it.each([undefined, 'org_studio'])('marks a tour in the list that was also changed elsewhere (%s)', async (team) => {
  const organizationId = team as string;
  const { project } = team
    ? await run(() => tours.create({ title: 'Loft', organizationId }))
    : await run(async () => tours.load({ projectId: await publishedTour('Loft') }));
  await run(() => tours.onWindowClosed());
  // Takes the only entry of the map. `source` is the object that the server itself changes, so
  // `list` reports its current revision at each call. The defaults merely satisfy the types.
  const [[projectId = '', source] = []] = server.sources;
  const list = async () => {
    server.listed = [{ projectId, title: 'Loft', revision: source?.revision }];
    const { projects } = await run(() => tours.list(team ? { organizationId } : {}));
    return projects.map(({ hasConflict }) => hasConflict);
  };
  await run(() => tours.load({ projectId: project.id }));
  await run(() => tours.save({ project: { ...project, title: 'Attic' } }));
  server.isOnline = false;
  await run(() => tours.onWindowClosed());
  server.isOnline = true;
  // There are unsent edits, but the cloud copy still has the revision on which they are based, so
  // nothing is in conflict. Revision 9 below plays a save by someone else.
  expect(await list()).toEqual([false]);
  Object.assign(source ?? {}, { revision: 9 });
  expect(await list()).toEqual([true]);
});

it('lists tours after one failed request, however many team tours have unsent edits', async () => {
  for (const title of ['Loft', 'Attic']) {
    server.isOnline = true;
    const { project } = await run(() => tours.create({ title, organizationId: 'org_studio' }));
    await run(() => tours.save({ project: { ...project, title: 'Cellar' } }));
    server.isOnline = false;
    await run(() => tours.onWindowClosed());
  }
  server.isOnline = true;
  // Used as a delay, the mock counts the read requests and lets each fail. With two edited tours,
  // a second call would mean that the list waits for one failure per tour.
  const read = vi.fn(() => Promise.reject(new TypeError('fetch failed')));
  server.delays.set('read', read);
  await run(() => tours.list({}));
  expect(read).toHaveBeenCalledOnce();
});

it('lists the tours of this computer without a connection, but never an empty list', async () => {
  const list = () => run(() => tours.list({}));
  server.isOnline = false;
  // Nothing is stored here yet, so an empty answer would look as if the user had no tours. The
  // error is passed on instead.
  await expect(list()).rejects.toThrow('fetch failed');
  server.isOnline = true;
  await publishedTour('Loft');
  server.isOnline = false;
  expect((await list()).projects).toMatchObject([{ title: 'Loft' }]);
});

it('lists the edits of a deleted team tour once if the user has copied them', async () => {
  const { project } = await run(() => tours.create({ title: 'Loft', organizationId: 'org_studio' }));
  await run(() => tours.save({ project: { ...project, title: 'Attic' } }));
  server.sources.clear();
  const flush = () => run(() => tours.teamSource({ action: 'flush', projectId: project.id }));
  await expect(flush()).rejects.toThrow('vr_team_source_not_found');
  await run(() => tours.duplicate({ projectId: project.id, title: 'Copy' }));
  await run(() => tours.onWindowClosed());
  // The copy already contains the edits. If closing also kept them as a tour of their own, "Attic"
  // would be listed next to it.
  expect((await run(() => tours.list({}))).projects).toMatchObject([{ title: 'Copy' }]);
});

it('copies a team tour to the user without a connection', async () => {
  const { project } = await run(() => tours.create({ title: 'Loft', organizationId: 'org_studio' }));
  await run(() => tours.onWindowClosed());
  server.isOnline = false;
  // Without a connection no lease can be acquired, so the team tour itself opens read-only. The
  // copy belongs to the user and needs none, which the save below shows.
  expect(await run(() => tours.load({ projectId: project.id }))).toMatchObject({ readOnly: true });
  const { project: copy } = await run(() => tours.duplicate({ projectId: project.id, title: 'Copy' }));
  expect((await run(() => tours.save({ project: { ...copy, title: 'Attic' } }))).project.title).toBe('Attic');
});

it.each([undefined, 'org_studio'])(
  'saves an open tour to the cloud after the same user has signed in again (organization: %s)',
  async (organizationId) => {
    vi.useFakeTimers({ toFake: ['setInterval', 'clearInterval'] });
    const { project } = organizationId
      ? await run(() => tours.create({ title: 'Loft', organizationId }))
      : await publishedTour('Loft').then((projectId) => run(() => tours.load({ projectId })));
    const isRefused = () => Promise.reject(codedError('not_authenticated', { status: 401 }));
    server.delays = new Map([['heartbeat', isRefused]]);
    // Advancing by 30 seconds makes a heartbeat due, which the server then refuses with 401.
    await vi.advanceTimersByTimeAsync(30_000);
    const save = (title: string) => run(() => tours.save({ project: { ...project, title } }));
    // The refusal may arrive after the timers have advanced, so the save is tried again until it
    // fails for that reason.
    await vi.waitFor(() => expect(save('Attic')).rejects.toThrow('not_authenticated'));
    signIn();
    server.delays.clear();
    await save('Attic');
    await vi.advanceTimersByTimeAsync(30_000);
    await vi.waitFor(() => expect([...server.sources.values()]).toMatchObject([{ project: { title: 'Attic' } }]));
  },
);

// Otherwise, its first publication would not open the new cloud copy, and later edits would stay on this computer.
it('remembers the shown tour after the same user has signed in again', async () => {
  const active = createVrActiveProjects(() => undefined);
  await run(() => active.switchTo(() => tours.create({ title: 'Loft', persist: true })));
  const shown = await run(async () => active.current());
  signIn();
  // Without this, the comparison below would also pass if no tour had been remembered either time.
  expect(shown).toBeDefined();
  expect(await run(async () => active.current())).toBe(shown);
});

it('accepts edits while the cloud copy of a tour is being opened, as after its first publication', async () => {
  const projectId = await publishedTour('Loft');
  const { project } = await run(() => tours.load({ projectId, background: true }));
  const { hasBegun, finish } = holdRequests('read');
  const opening = run(() => tours.load({ projectId }));
  await hasBegun;
  await run(() => tours.save({ project: { ...project, title: 'Attic' } }));
  finish();
  // The version that was read still has the title "Loft". The edit made meanwhile must win over it
  // and stay marked as unsent.
  expect(await opening).toMatchObject({ readOnly: false, error: null, dirty: true, project: { title: 'Attic' } });
});

it('takes the version of the cloud although the window tries to save its own edits again', async () => {
  const projectId = await publishedTour('Loft');
  const { project } = await run(() => tours.load({ projectId }));
  const source = server.sources.get(projectId);
  // Plays a save on another computer: the published copy had revision 1 and now has 2, with
  // another title.
  Object.assign(source ?? {}, { project: { ...source?.project, title: 'Attic' }, revision: 2 });
  const { hasBegun, finish } = holdRequests('read');
  const opening = run(() => tours.load({ projectId, discardLocalChanges: true }));
  await hasBegun;
  // The user has chosen to discard the local edits. A save from the window during this time must
  // be refused, or it would bring them back over the version that is being fetched.
  await expect(run(() => tours.save({ project: { ...project, title: 'Mine' } }))).rejects.toThrow('local_conflict');
  finish();
  expect(await opening).toMatchObject({ readOnly: false, error: null, project: { title: 'Attic' } });
});

it('opens a tour whose first publication is still sending its files', async () => {
  const { project } = await run(() => tours.create({ title: 'Loft', persist: true }));
  await run(() => tours.create({ title: 'Attic', persist: true }));
  const { hasBegun, finish } = holdRequests('save');
  const published = run(() => tours.syncPersonalPublishSource({ projectId: project.id }));
  await hasBegun;
  expect(await titleOf(project.id)).toBe('Loft');
  finish();
  // Revision 1 means exactly one save after the creation. Opening the tour during the upload has
  // not caused a second one.
  expect(await published).toEqual({ revision: 1 });
  const status = await run(() => tours.teamSource({ action: 'status', projectId: project.id }));
  expect(status).toMatchObject({ readOnly: false, dirty: false });
});

it('continues a publication without its window, and reports it to the next builder window', async () => {
  const { project } = await run(() => tours.create({ title: 'Loft', organizationId: 'org_studio' }));
  await run(() => tours.save({ project: { ...project, title: 'Attic' } }));
  // Two different `sender` objects play two windows. The frame is the same, since both show the
  // builder.
  const sender = {};
  const senderFrame = { url: 'http://app.localhost/?mode=vr-builder', parent: null };
  const [first, event] = [{ sender, senderFrame } as never, { sender: {}, senderFrame } as never];
  // `isPaused` is taken out before the request goes to the bridge but is kept for the answer to
  // `pending`, so that the next window can show the same state. That is why the whole request is
  // compared below.
  const request = { projectId: project.id, slug: 'loft', months: 3, mode: 'new', isPaused: true };
  const { hasBegun, finish } = holdRequests('save');
  await run(async () => {
    const { 'vr-builder:publish-v2-start': start, 'vr-builder:publish-v2-pending': pending } = tours.publishing;
    const started = start(request, first);
    // The publication now waits in `readSource` for the team's copy to be saved. It is registered
    // as running and cannot end before `finish` is called.
    await hasBegun;
    expect(await pending(null, event)).toMatchObject({ running: request });
    const followed = start({ ...request, follow: true }, event);
    expect(await start(request, event)).toMatchObject({ code: 'vr_publish_already_running' });
    // The first window closes before the edits of the tour are sent.
    Object.assign(sender, { destroyed: true });
    const closed = tours.onWindowClosed();
    finish();
    await closed;
    // Both calls return the same promise of the running publication, so even the identity of the
    // result matches.
    expect(await followed).toBe(await started);
    // The publication went on until it needed a setting that this test lacks.
    expect(await started).toMatchObject({ code: 'vr_incremental_execution_ingress_disabled' });
    // The entry is removed in the `finally` of that same promise, so it is gone by the time the
    // result arrives.
    expect(await pending(null, event)).not.toHaveProperty('running');
  });
});

it('releases a tour that was closed offline once its edits are in the cloud', async () => {
  vi.useFakeTimers({ toFake: ['setInterval', 'clearInterval'] });
  const projectId = await publishedTour('Loft');
  const { project } = await run(() => tours.load({ projectId }));
  server.isOnline = false;
  await run(() => tours.save({ project: { ...project, title: 'Attic' } }));
  // The failed release must not drop the session for good, because the edit is not in the cloud
  // yet. The next interval sends it and then frees the lease.
  await expect(run(() => tours.teamSource({ action: 'release', projectId }))).rejects.toThrow('fetch failed');
  server.isOnline = true;
  await vi.advanceTimersByTimeAsync(30_000);
  await vi.waitFor(() =>
    expect(server.sources.get(projectId)).toMatchObject({ sessionId: null, project: { title: 'Attic' } }),
  );
});

it('sends the edits of a tour that was closed offline before the user signs out', async () => {
  const projectId = await publishedTour('Loft');
  const { project } = await run(() => tours.load({ projectId }));
  server.isOnline = false;
  await run(() => tours.save({ project: { ...project, title: 'Attic' } }));
  await run(() => tours.onWindowClosed());
  expect(await tours.flushTours()).toBe(false);
  server.isOnline = true;
  expect(await tours.flushTours()).toBe(true);
  expect(server.sources.get(projectId)).toMatchObject({ project: { title: 'Attic' } });
});

it('waits at sign-out for all closed tours whose edits are already being sent', async () => {
  for (const title of ['Loft', 'Attic']) {
    server.isOnline = true;
    const projectId = await publishedTour(title);
    const { project } = await run(() => tours.load({ projectId }));
    server.isOnline = false;
    await run(() => tours.save({ project: { ...project, title: `${title} 2` } }));
    await run(() => tours.onWindowClosed());
  }
  server.isOnline = true;
  const { hasBegun, finish } = holdRequests('save');
  const sent = run(() => tours.sendUnsentEdits());
  await hasBegun;
  // Called while the first tour's save is held and the second tour still waits its turn. If
  // sign-out waited for the current request only, the second title would still be "Attic".
  const flushed = tours.flushTours();
  finish();
  expect(await flushed).toBe(true);
  const titles = [...server.sources.values()].map(({ project }) => (project as { title: string }).title);
  expect(titles).toEqual(['Loft 2', 'Attic 2']);
  await sent;
});

it('sends the edits of a closed tour that is just being compared with its cloud copy when the user signs out', async () => {
  const projectId = await publishedTour('Loft');
  const { project } = await run(() => tours.load({ projectId }));
  server.isOnline = false;
  await run(() => tours.save({ project: { ...project, title: 'Attic' } }));
  await run(() => tours.onWindowClosed());
  server.isOnline = true;
  const { hasBegun, finish } = holdRequests('read');
  const sent = run(() => tours.sendUnsentEdits());
  await hasBegun;
  const flushed = tours.flushTours();
  // Gives `flushTours` time to start while the comparison is still waiting for its answer. The
  // edits are not being sent at this point, so it must not conclude that there is nothing to wait
  // for.
  await wait(10);
  finish();
  expect(await flushed).toBe(true);
  expect(server.sources.get(projectId)).toMatchObject({ sessionId: null, project: { title: 'Attic' } });
  await sent;
});

it('sends the edits of a tour that was closed offline, unless the cloud copy was changed or deleted', async () => {
  const editOffline = async (title: string, newTitle: string) => {
    const projectId = await publishedTour(title);
    const { project } = await run(() => tours.load({ projectId }));
    server.isOnline = false;
    await run(() => tours.save({ project: { ...project, title: newTitle } }));
    await run(() => tours.onWindowClosed());
    expect(await run(() => tours.sendUnsentEdits())).toBe(false);
    server.isOnline = true;
    // Closing offline could not release the lease on the server. Clearing it by hand plays its
    // expiry, so that the edits can be sent afterwards.
    Object.assign(server.sources.get(projectId)!, { sessionId: null });
    return projectId;
  };
  const edited = await editOffline('Loft', 'Loft with stairs');
  expect(await run(() => tours.sendUnsentEdits())).toBe(true);
  expect(server.sources.get(edited)).toMatchObject({ project: { title: 'Loft with stairs' }, sessionId: null });

  const deleted = await editOffline('Attic', 'Attic with skylight');
  const source = server.sources.get(deleted)!;
  server.sources.delete(deleted);
  // True means that nothing is left to send. The edits of the deleted tour do not count, and
  // sending them must not create the cloud copy again.
  expect(await run(() => tours.sendUnsentEdits())).toBe(true);
  expect(server.sources.has(deleted)).toBe(false);
  // The tour is back with a newer revision and another title. The offline edits are based on an
  // older one, so they must not overwrite it, and no lease may remain.
  server.sources.set(deleted, { ...source, project: { ...source.project, title: 'Studio' }, revision: 7 });
  expect(await run(() => tours.sendUnsentEdits())).toBe(true);
  expect(server.sources.get(deleted)).toMatchObject({ project: { title: 'Studio' }, revision: 7, sessionId: null });
});

it('saves an edit on this computer that was made offline after the lease had expired', async () => {
  vi.useFakeTimers({ toFake: ['setInterval', 'clearInterval', 'Date'] });
  const projectId = await publishedTour('Loft');
  const { project } = await run(() => tours.load({ projectId }));
  server.isOnline = false;
  // An hour is 30 times the length of the lease. The edit must still be stored here, although the
  // session can no longer prove that it may write to the cloud.
  vi.setSystemTime(Date.now() + 3_600_000);
  await run(() => tours.save({ project: { ...project, title: 'Attic' } }));
  server.isOnline = true;
  await vi.advanceTimersByTimeAsync(30_000);
  await vi.waitFor(() => expect(server.sources.get(projectId)).toMatchObject({ project: { title: 'Attic' } }));
});

it('sends the current version after the server has refused an earlier one', async () => {
  const projectId = await publishedTour('Loft');
  const { project } = await run(() => tours.load({ projectId }));
  const save = async (title: string) => {
    await run(() => tours.save({ project: { ...project, title } }));
    await run(() => tours.teamSource({ action: 'flush', projectId }));
  };
  server.delays.set('save', () => Promise.reject(codedError('request_too_large', { status: 413 })));
  await expect(save('Too large')).rejects.toThrow('request_too_large');
  const sent: unknown[] = [];
  // The delay runs before the save is stored, so it counts the requests. One entry shows that the
  // refused version is not sent again ahead of the current one.
  server.delays.set('save', async () => sent.push(server.sources.get(projectId)?.revision));
  await save('Attic');
  expect([sent.length, server.sources.get(projectId)]).toMatchObject([1, { project: { title: 'Attic' } }]);
});

it('reports that the tour is edited elsewhere if the lease was lost offline', async () => {
  vi.useFakeTimers({ toFake: ['setInterval', 'clearInterval', 'Date'] });
  const projectId = await publishedTour('Loft');
  await run(() => tours.load({ projectId }));
  const status = () => run(() => tours.teamSource({ action: 'status', projectId }));
  server.isOnline = false;
  // Five intervals of 30 seconds, which is 30 seconds more than the lease lasts. The session can
  // no longer assume that the tour is its own.
  await vi.advanceTimersByTimeAsync(150_000);
  await vi.waitFor(async () => expect(await status()).toMatchObject({ error: 'vr_source_unreachable' }));
  // Another session has taken the lease meanwhile, so the next acquire is answered with `acquired:
  // false`.
  Object.assign(server.sources.get(projectId) ?? {}, { sessionId: crypto.randomUUID() });
  server.isOnline = true;
  const lost = { readOnly: true, error: 'vr_personal_source_read_only' };
  await vi.waitFor(async () => {
    // On a slow computer, the first heartbeat may still be the failed one from before.
    await vi.advanceTimersByTimeAsync(30_000);
    expect(await status()).toMatchObject(lost);
  });
});

it('deletes a local tour offline', async () => {
  const published = await publishedTour('Loft');
  const { project } = await run(() => tours.create({ title: 'Sketch', persist: true }));
  server.isOnline = false;
  expect(await run(() => tours.remove({ projectId: project.id }))).toMatchObject({ deleted: true });
  // A tour with a cloud copy cannot be deleted offline, because the server has to agree first. The
  // local tour above has no copy and needs no request.
  await expect(run(() => tours.remove({ projectId: published }))).rejects.toThrow('fetch failed');
});

it('does not delete a tour that is edited on another computer', async () => {
  const projectId = await publishedTour('Loft');
  Object.assign(server.sources.get(projectId) ?? {}, { sessionId: crypto.randomUUID() });
  await expect(run(() => tours.remove({ projectId }))).rejects.toMatchObject({
    code: 'vr_personal_source_lease_required',
  });
  // The server refused with status 409, so the local copy must still be there, too.
  expect(await titleOf(projectId)).toBe('Loft');
});

it('exports a tour that is being opened here for the first time', async () => {
  const project = { id: 'vr_project_elsewhere', schemaVersion: 1, title: 'Loft', scenes: {}, sceneOrder: [] };
  server.sources.set(project.id, { project, revision: 1, sessionId: null });
  // Keeps the session waiting for the project long enough for the export to start in between.
  server.delays.set('read', () => wait(100));
  const opening = run(() => tours.load({ projectId: project.id }));
  const event = { sender: { once: () => () => {} } as object } as ChannelEvent;
  // The lease is taken before the read is answered. Once it is set, the session exists but the
  // local copy does not, which is the state in which the export has to wait.
  await vi.waitFor(() => expect(server.sources.get(project.id)?.sessionId).not.toBeNull());
  // The save dialog returns null, so the export ends as canceled. Getting that far shows that it
  // waited for the tour and did not fail for lack of a local copy.
  expect(await run(() => tours.exportZip({ projectId: project.id }, event))).toEqual({ canceled: true });
  await opening;
});
