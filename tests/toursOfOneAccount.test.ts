/**
 * Published tours are available on every computer of their owner. Each computer is simulated by a data folder and its
 * own services.
 */
import sharp from 'sharp';
import { afterAll, afterEach, beforeAll, expect, test, vi } from 'vitest';
import { makeTestFolder } from '../src/desktop/testFolders.ts';
import { createAccountWriteLeaseClient } from '../src/main/services/account/accountWriteLeaseClient.ts';
import { createVrWorkflowHandlers } from '../src/main/services/vr/vrWorkflow.ts';
import { authSessionProvider } from '../src/main/supabase/auth/authSessionProvider.ts';
import type { VrProject } from '../src/shared/vr/model.ts';
import { runTours } from './support/documents/tourRun.ts';
import { type LocalCloud, startLocalCloud } from './support/program.ts';
import { connectToCloud, signInAs } from './support/signedInAccount.ts';

/**
 * For the random runs at the end. `TEST_SEED=7 TEST_SEEDS=3` runs the seeds "tours 7", "tours 8"
 * and "tours 9". `TEST_SEED` has to be a number here, because the index is added to it.
 */
const SEEDS = Number(process.env.TEST_SEEDS ?? 1);
const FIRST_SEED = Number(process.env.TEST_SEED ?? 1);
const ORGANIZATION = 'org_tours';
const STEPS = Number(process.env.TEST_STEPS ?? 60);

type Workflow = ReturnType<typeof createVrWorkflowHandlers>;

let cloud: LocalCloud;

beforeAll(async () => {
  // The tests provoke failures on purpose. Warnings stay silent for all tests here, so remove this
  // line when looking for the cause of a failure.
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  cloud = await startLocalCloud();
  connectToCloud(cloud, makeTestFolder('tours'));
  // One sign-in serves all simulated computers. They belong to the same person, which is why a
  // computer that is locked out below sees Ann's own address as the editor.
  const { user } = await signInAs(cloud, 'ann@example.com');
  await cloud.sql(`insert into organizations (id, name) values ('${ORGANIZATION}', 'Studio')`);
  await cloud.sql('insert into organization_members values ($1, $2, $3)', [ORGANIZATION, user.id, 'editor']);
});
afterEach(() => cloud.clearFaults());
afterAll(() => cloud.stop());

/**
 * Returns a function that runs work on this computer. The workflow is created once, so a tour that
 * is opened in one call is still open in the next.
 */
function computer() {
  const folder = makeTestFolder('tours');
  // These tests open no dialog, so the platform can be empty.
  const workflow = createVrWorkflowHandlers({} as never);
  return <Result>(work: (tours: Workflow) => Promise<Result>): Promise<Result> => {
    // The connection is shared by the whole process and is switched to this folder before the work
    // starts. Calls for two computers therefore have to be awaited one after the other. If they
    // overlapped, one would go on in the folder of the other.
    connectToCloud(cloud, folder);
    return workflow.runVrAccountOperation(() => work(workflow));
  };
}

/** Synchronizes the tour, as the program does before every publication. */
async function publish(tours: Workflow, { id: projectId }: VrProject) {
  const { userId, generation } = authSessionProvider.captureAccountScope();
  // Every publication takes a lease under a new write ID, for the account scope captured just
  // before. The capability from that lease is the right that the synchronization asks for.
  const { releaseCapability } = await createAccountWriteLeaseClient().acquireWriteLease({
    operation: 'vr_publish',
    writeId: crypto.randomUUID(),
    expectedAccountScope: { userId: userId ?? '', generation },
  });
  return tours.syncPersonalPublishSource({ projectId, right: { releaseCapability } });
}

/**
 * The tour and its scene are saved locally before the publication, so they remain on the computer
 * if `publish` throws. The returned project includes the scene.
 */
async function publishedTour(tours: Workflow, title: string): Promise<VrProject> {
  const { project } = await tours.create({ title, persist: true });
  const saved = await addScene(tours, project);
  expect(await publish(tours, project)).toEqual({ revision: 1 });
  return saved;
}

/** Adds the same photo each time. */
async function addScene(tours: Workflow, project: VrProject): Promise<VrProject> {
  const fileBytesOrPath = await sharp({ create: { width: 64, height: 32, channels: 3, background: '#123456' } })
    .png()
    .toBuffer();
  // The workflow is called within this process, so the buffer can be passed as it is.
  const { scene } = await tours.importPanorama({ projectId: project.id, fileBytesOrPath });
  return (await tours.save({ project: { ...project, scenes: { ...project.scenes, [String(scene.id)]: scene } } }))
    .project;
}

/**
 * Does what closing the window does: it sends the last edits and gives up the lease. Without it,
 * the other computer would find the tour in use.
 */
const close = (tours: Workflow) => tours.onWindowClosed();

test('opens a published tour on a second computer, and synchronizes its edits back', async () => {
  // Both folders are new, so the laptop can know the tour only from the cloud.
  const [desk, laptop] = [computer(), computer()];
  const { id: projectId } = await desk((tours) => publishedTour(tours, 'Loft'));
  const { projects } = await laptop((tours) => tours.list({}));
  // An array in `toMatchObject` must also have the same length. The account is shared by the
  // tests, so this holds only while no earlier test has published a tour.
  expect(projects).toMatchObject([{ id: projectId, title: 'Loft', sceneCount: 1 }]);
  await laptop(async (tours) => {
    const { project, readOnly } = await tours.load({ projectId });
    const [scene] = Object.values(project.scenes);
    expect(readOnly).toBe(false);
    // The file on the laptop has the size that the scene records, so the image has arrived and not
    // just its description.
    expect((await tours.getAssetFileUrl(scene?.image.assetId ?? '')).size).toBe(scene?.image.bytes);
    await tours.save({ project: { ...project, title: 'Loft by night' } });
    await close(tours);
  });
  await desk(async (tours) => {
    expect(await tours.load({ projectId })).toMatchObject({ dirty: false, project: { title: 'Loft by night' } });
    await close(tours);
  });
});

test('publishes a tour after a photo was added again that another computer had added', async () => {
  const [desk, laptop] = [computer(), computer()];
  const { id: projectId } = await desk((tours) => publishedTour(tours, 'Villa'));
  await laptop(async (tours) => {
    const { project } = await tours.load({ projectId });
    const edited = await addScene(tours, project);
    await close(tours);
    // The desk's publication was revision 1 and the laptop's scene makes it 2. Publishing again
    // without a change has to answer 2 as well, not 3.
    for (const _repeated of [1, 2]) expect(await publish(tours, edited)).toEqual({ revision: 2 });
  });
});

test('keeps the edits of both computers and lets the user decide', async () => {
  const [desk, laptop] = [computer(), computer()];
  const { id: projectId } = await desk((tours) => publishedTour(tours, 'House'));
  const retitle = async (tours: Workflow, title: string) => {
    const { project } = await tours.load({ projectId });
    await tours.save({ project: { ...project, title } });
    await close(tours);
  };
  await desk(async (tours) => {
    const { project } = await tours.load({ projectId });
    // The fault starts after the tour was loaded, so the desk is its editor, but its edit can't
    // leave the computer.
    await cloud.fault({ path: '/api/vr/', effect: 'refuse' });
    await tours.save({ project: { ...project, title: 'From the desk' } });
    await close(tours);
  });
  await cloud.clearFaults();
  // The desk couldn't give up its lease while the server refused it. Expiring it lets the laptop
  // edit at once.
  await cloud.sql('update api.vr_sources set lease_expires_at = now()');
  await laptop((tours) => retitle(tours, 'From the laptop'));

  await desk(async (tours) => {
    const opened = await tours.load({ projectId });
    expect(opened).toMatchObject({
      readOnly: true,
      error: 'vr_personal_source_local_conflict',
      project: { title: 'From the desk' },
    });
    // The copy is made while the conflict is still open. The next load discards the desk's title,
    // after which only the copy has it.
    const { project: copy } = await tours.duplicate({ projectId });
    expect(copy.title).toBe('From the desk (복사본)');
    const taken = await tours.load({ projectId, discardLocalChanges: true });
    expect(taken).toMatchObject({ readOnly: false, project: { title: 'From the laptop' } });
    await close(tours);
  });
});

test('never replaces a version that another computer saved later', async () => {
  const [desk, laptop] = [computer(), computer()];
  // The desk's state at revision 1. It becomes outdated when the laptop saves below.
  const project = await desk((tours) => publishedTour(tours, 'Office'));
  await laptop(async (tours) => {
    const { project: copy } = await tours.load({ projectId: project.id });
    await tours.save({ project: { ...copy, title: 'Newer' } });
    await close(tours);
  });
  await expect(desk((tours) => publish(tours, project))).rejects.toMatchObject({
    code: 'vr_personal_source_local_conflict',
  });
  // The refused publication must not change the desk's own copy either, so its old title is still
  // there.
  expect((await desk((tours) => tours.load({ projectId: project.id, background: true }))).project.title).toBe('Office');
});

test('notices when the other person has stopped editing, and then opens the newest version', async () => {
  // Only intervals are faked, so that the test decides when the regular checks run. Timeouts stay
  // real, since requests and polling may need them.
  vi.useFakeTimers({ toFake: ['setInterval', 'clearInterval'] });
  const [desk, laptop] = [computer(), computer()];
  const { id: projectId } = await desk((tours) => publishedTour(tours, 'Studio'));
  const source = (tours: Workflow) => tours.teamSource({ action: 'status', projectId });
  // The tour is deliberately left open, so the desk stays the editor while the laptop looks.
  const { project } = await desk((tours) => tours.load({ projectId }));
  await laptop(async (tours) => {
    expect(await tours.load({ projectId })).toMatchObject({ readOnly: true, editor: { email: 'ann@example.com' } });
    // Thirty seconds pass while the desk is still editing, and the regular check must not change
    // what the laptop sees.
    vi.advanceTimersByTime(30_000);
    expect(await source(tours)).toMatchObject({ readOnly: true, editor: { email: 'ann@example.com' } });
  });
  await desk(async (tours) => {
    await tours.save({ project: { ...project, title: 'Finished' } });
    await close(tours);
  });
  await laptop(async (tours) => {
    vi.advanceTimersByTime(30_000);
    // With this error, the window loads the tour again.
    const outdated = { editor: null, dirty: false, error: 'vr_personal_source_local_conflict' };
    // Advancing the clock starts the check but doesn't wait for its requests, so the status is
    // polled.
    await expect.poll(() => source(tours)).toMatchObject(outdated);
    expect(await tours.load({ projectId })).toMatchObject({ readOnly: false, project: { title: 'Finished' } });
    await close(tours);
  });
  vi.useRealTimers();
});

test('lists the scenes of a tour whose first publication has failed', async () => {
  await computer()(async (tours) => {
    // Refuses just the upload of the images. The fault has no `times`, so it stays until
    // `afterEach` clears it.
    await cloud.fault({ path: '/api/vr/personal/source/assets', effect: 'refuse' });
    await expect(publishedTour(tours, 'Barn')).rejects.toThrow();
    const { projects } = await tours.list({});
    // Searched by title, because tours from other tests are in the list too.
    expect(projects.find(({ title }) => title === 'Barn')).toMatchObject({ sceneCount: 1 });
  });
});

test('does not restore a deleted tour from the cloud', async () => {
  const desk = computer();
  const { id: projectId } = await desk((tours) => publishedTour(tours, 'Gone'));
  // A single request is refused, so the first removal fails and the second one can succeed.
  await cloud.fault({ path: '/api/vr/', effect: 'refuse', times: 1 });
  await expect(desk((tours) => tours.remove({ projectId }))).rejects.toThrow();
  expect(await desk((tours) => tours.remove({ projectId }))).toMatchObject({ deleted: true });
  const { projects } = await desk((tours) => tours.list({}));
  expect(projects.map(({ id }) => id)).not.toContain(projectId);
});

// The first value tells whether one or both computers edit. Without an organization, it is a
// personal tour.
test.each([
  ['one', undefined],
  ['both', undefined],
  ['one', ORGANIZATION],
  ['both', ORGANIZATION],
] as const)(
  'keeps every edit of a tour that %s of two computers change (team: %s)',
  async (editors, organizationId) => {
    // The heartbeats would run in the data folder of the other computer, so the run sends them itself.
    vi.useFakeTimers({ toFake: ['setInterval', 'clearInterval'] });
    vi.stubGlobal('document', { activeElement: null });
    for (let index = 0; index < SEEDS; index += 1) {
      const seed = `tours ${FIRST_SEED + index}`;
      // The run returns a list that must be empty. The same seed and number of steps can be set
      // through the environment to repeat a failed run.
      expect(await runTours({ cloud, seed, steps: STEPS, editors, organizationId })).toEqual([]);
    }
    vi.unstubAllGlobals();
    vi.useRealTimers();
  },
);
