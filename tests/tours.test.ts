/** Tours of a team and of a single account, on several computers. */
import { readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import sharp from 'sharp';
import { afterEach, beforeAll, describe, expect, test } from 'vitest';
import type { VrBuilderCalls } from '../src/shared/channels/vrBuilder.ts';
import type { VrProject } from '../src/shared/vr/model.ts';
import { type LocalCloud, type Program, signUp, startLocalCloud, startProgram } from './support/program.ts';

/**
 * Both accounts become editors of this organization in `beforeAll`, so Ann and Bo can each open
 * any tour that `teamTour` creates.
 */
const ORGANIZATION = 'org_tours';
const password = 'correct horse 1';

/**
 * The tests share one cloud and two programs, so tours, leases and recorded requests of earlier
 * tests are still there. That is why tests end by opening another tour: a tour left open would
 * still be held by its editor.
 */
let cloud: LocalCloud;
/**
 * Not a constant, because a test that kills Ann's program puts the restarted one here for the
 * tests after it.
 */
let ann: Program;
let bo: Program;
/**
 * Serves as the red value of the next picture, so that up to 255 pictures differ in their bytes.
 * With equal pictures, a test that counts downloads could find the file already there.
 */
let pictures = 0;

/**
 * Narrows the answer of a channel to its successful form, so that callers of `ask` can read its
 * fields without checking `success` again.
 */
type Success<Channel extends keyof VrBuilderCalls> = Extract<VrBuilderCalls[Channel]['answer'], { success: true }>;

beforeAll(async () => {
  cloud = await startLocalCloud();
  [ann, bo] = await Promise.all([startProgram({ cloud }), startProgram({ cloud })]);
  await cloud.sql(`insert into organizations (id, name) values ('${ORGANIZATION}', 'Studio')`);
  for (const [program, email] of [
    [ann, 'ann@example.com'],
    [bo, 'bo@example.com'],
  ] as const) {
    const { userId } = await signUp(program, { email, password });
    // The membership needs the user ID, which is known only after the sign-up.
    await cloud.sql('insert into organization_members values ($1, $2, $3)', [ORGANIZATION, userId, 'editor']);
  }
});
// Faults set without `times` last until they are cleared. Clearing them here also covers a test
// that fails before its own `clearFaults`, which would otherwise leave the server refusing
// requests in the next test.
afterEach(() => cloud.clearFaults());

/**
 * For calls that have to succeed. Where a refusal is expected, the tests call `program.invoke`
 * directly, because this function would fail on it.
 */
async function ask<Channel extends keyof VrBuilderCalls>(
  program: Program,
  channel: Channel,
  argument: VrBuilderCalls[Channel]['argument'],
): Promise<Success<Channel>> {
  const answer = await program.invoke(channel, argument);
  expect(answer).toMatchObject({ success: true });
  // The cast relies on the expectation above, which throws for an unsuccessful answer.
  return answer as Success<Channel>;
}

/** Adds a scene as the builder does: it imports the image, adds the scene to the tour and saves. */
async function addScene(program: Program, project: VrProject): Promise<VrProject> {
  pictures += 1;
  const picture = sharp({ create: { width: 64, height: 32, channels: 3, background: { r: pictures, g: 0, b: 0 } } });
  // The bytes are passed as a plain array of numbers. The double cast is there only for the
  // declared argument type.
  const fileBytesOrPath = [...(await picture.png().toBuffer())] as unknown as Uint8Array;
  const { scene } = await ask(program, 'vr-builder:import-panorama', { projectId: project.id, fileBytesOrPath });
  // The scenes are copied, so the caller's project stays as it was. Callers have to go on with the
  // returned project, since saving the old one would leave the scene out.
  const scenes = { ...project.scenes, [String(scene.id)]: scene };
  return (await ask(program, 'vr-builder:save-config', { project: { ...project, scenes } })).project;
}

/**
 * Uses nothing but the ID of the project, which is the local one and not `teamSource.projectId`.
 * Edits have to be saved before, because a project passed here is not itself sent.
 */
const flush = (program: Program, { id: projectId }: VrProject) =>
  ask(program, 'vr-builder:team-source', { action: 'flush', projectId });
/**
 * A team tour can be addressed in two ways: by its cloud ID together with the organization, as in
 * the `target` of `teamTour`, or by the local project ID alone on a computer that already has it.
 */
const load = (program: Program, target: { projectId: string; organizationId?: string; discardLocalChanges?: true }) =>
  ask(program, 'vr-builder:load-project', target);
/** Opening another tour closes the current one. */
const openAnother = (program: Program) => ask(program, 'vr-builder:create-project', { title: 'Other' });
/** Without this, the leases of a killed program would expire after two minutes. */
const endLeases = () => cloud.sql('update api.vr_sources set lease_expires_at = now()');
/**
 * Keeps the profile, so the new program finds what the killed one had stored. The old `Program` is
 * dead afterwards, so the result has to replace it.
 */
const restart = async (program: Program) => {
  await program.kill();
  return startProgram({ cloud, profile: program.profile });
};

/**
 * Ann is always the creator, and the new tour is open for editing in her program. `project.id` is
 * her local ID, while `target` is what another member needs to load the same tour.
 */
async function teamTour(title: string) {
  const { project } = await ask(ann, 'vr-builder:create-project', { title, organizationId: ORGANIZATION });
  const projectId = project.teamSource?.projectId ?? '';
  return { project, target: { projectId, organizationId: ORGANIZATION } };
}

/**
 * Takes the first account folder it finds, which is right as long as one account has used the
 * program. Each program here signs up exactly one.
 */
function accountFolder(program: Program): string {
  const accounts = join(program.userData, 'vr-accounts', 'v1');
  return join(accounts, readdirSync(accounts)[0] ?? '');
}

const configOf = (program: Program, { id }: VrProject) =>
  join(accountFolder(program), 'vr-projects', id, 'config.json');
/**
 * Counts for the whole cloud since its start, over both programs and earlier tests, so only
 * differences between two calls mean anything.
 */
const downloads = async () =>
  (await cloud.requests({ method: 'GET', path: '/' })).filter(({ path }) => path.includes('vr-sources'));

describe('a tour of a team', () => {
  test('can be edited by one member at a time, whose name others see', async () => {
    const { project, target } = await teamTour('Lobby');
    const edited = await addScene(ann, project);
    // Without this, the scene might not be in the cloud yet when Bo lists the tours and asks for
    // the thumbnail.
    await flush(ann, edited);
    const { projects } = await ask(bo, 'vr-builder:list-projects', { organizationId: ORGANIZATION });
    // The tour has not been opened on this computer yet.
    await ask(bo, 'vr-builder:get-asset-url', { assetId: projects[0]?.thumbnailAssetId ?? '' });
    const seen = await load(bo, target);
    expect(seen).toMatchObject({ readOnly: true, editor: { email: 'ann@example.com' }, project: { title: 'Lobby' } });
    expect(await bo.invoke('vr-builder:save-config', { project: seen.project })).toMatchObject({ success: false });

    // There is no flush this time: closing the tour has to send the new title by itself.
    await ask(ann, 'vr-builder:save-config', { project: { ...edited, title: 'Lobby at night' } });
    await openAnother(ann);
    // Ann's edits and the release of her lease arrive some time after `openAnother` has answered.
    // Both values are compared in one answer, so Bo must not become the editor of the old title.
    await expect
      .poll(async () => {
        const { readOnly, project } = await load(bo, target);
        return [readOnly, project.title];
      })
      .toEqual([false, 'Lobby at night']);
    await openAnother(bo);
  });

  test('downloads each file once, and a damaged one again', async () => {
    const { project, target } = await teamTour('Files');
    await flush(ann, await addScene(ann, project));
    const { project: copy } = await load(bo, target);
    // Taken after the first load, which had to fetch the files. The second load may add nothing to
    // it, and the load after the damage exactly one.
    const loaded = (await downloads()).length;
    await openAnother(bo);
    await load(bo, target);
    expect((await downloads()).length).toBe(loaded);

    await openAnother(bo);
    const [scene] = Object.values(copy.scenes);
    const asset = join(accountFolder(bo), 'vr-assets', scene?.image.assetId ?? '', 'original.webp');
    const whole = readFileSync(asset);
    // Overwrites the single byte at offset 20 and keeps the length, so the damage can't be noticed
    // by file size. `Buffer.from` copies, which leaves `whole` intact for the comparison below.
    writeFileSync(asset, Buffer.from(whole).fill(0, 20, 21));
    await load(bo, target);
    expect((await downloads()).length).toBe(loaded + 1);
    expect(readFileSync(asset)).toEqual(whole);
    await openAnother(ann);
  });

  test('is saved once when the response to the save is lost, even after a crash', async () => {
    const { project, target } = await teamTour('Answer');
    await ask(ann, 'vr-builder:save-config', { project: { ...project, title: 'First' } });
    // The server carries out the save, but its answer gets lost. "First" thus has revision 1
    // although Ann's program sees a failure. "Second" must then become revision 2. If "First" were
    // stored again, it would be 3.
    await cloud.fault({ path: '/api/vr/team/source', effect: 'drop-answer', times: 1 });
    const lost = { action: 'flush', projectId: project.id } as const;
    expect(await ann.invoke('vr-builder:team-source', lost)).toMatchObject({ success: false });
    await ask(ann, 'vr-builder:save-config', { project: { ...project, title: 'Second' } });
    expect(await flush(ann, project)).toMatchObject({ revision: 2, dirty: false });

    await ask(ann, 'vr-builder:save-config', { project: { ...project, title: 'Third' } });
    await cloud.fault({ path: '/api/vr/team/source', effect: 'drop-answer', times: 1 });
    expect(await ann.invoke('vr-builder:team-source', lost)).toMatchObject({ success: false });
    // The program dies without knowing that "Third" was stored. After the restart it must
    // recognize revision 3 as its own save, and not report a conflict or unsaved edits.
    ann = await restart(ann);
    // The lease that the crash left behind does not delay this.
    expect(await load(ann, target)).toMatchObject({
      readOnly: false,
      dirty: false,
      revision: 3,
      project: { title: 'Third' },
    });
    await openAnother(ann);
  });

  test('keeps the edits of two members who changed it at the same time', async () => {
    const { project, target } = await teamTour('Conflict');
    await ask(ann, 'vr-builder:save-config', { project: { ...project, title: 'By Ann' } });
    // Killing the program right after the save, without a flush, leaves the title in Ann's profile
    // but not in the cloud.
    ann = await restart(ann);
    await endLeases();
    const { project: copy } = await load(bo, target);
    await flush(bo, (await ask(bo, 'vr-builder:save-config', { project: { ...copy, title: 'By Bo' } })).project);
    await openAnother(bo);

    // Expected for both ways of addressing the tour. Ann sees her own version, which can't be
    // edited until she decides.
    const conflict = { readOnly: true, dirty: true, error: 'vr_team_source_local_conflict' };
    expect(await load(ann, target)).toMatchObject({ ...conflict, project: { title: 'By Ann' } });
    expect(await load(ann, { projectId: project.id })).toMatchObject(conflict);
    // Reopening would drop Ann's edits, so it is refused until `discardLocalChanges` confirms
    // that.
    const reopen = { action: 'reopen', projectId: project.id } as const;
    expect(await ann.invoke('vr-builder:team-source', reopen)).toMatchObject({
      error: 'vr_team_source_discard_confirmation_required',
    });
    // The copy saves Ann's version as a personal tour without a link to the team. It doesn't
    // settle the conflict of the original, which is checked next.
    const rescued = await ask(ann, 'vr-builder:duplicate-project', { projectId: project.id });
    expect(rescued.project).toMatchObject({ title: 'By Ann (복사본)' });
    expect(rescued.project).not.toHaveProperty('teamSource');
    await expect.poll(() => load(ann, target)).toMatchObject(conflict);
    expect(await ask(ann, 'vr-builder:team-source', { ...reopen, discardLocalChanges: true })).toMatchObject({
      readOnly: false,
      project: { title: 'By Bo' },
    });
    await openAnother(ann);
  });

  test('can be edited after its lease was lost, unless another member has saved in the meantime', async () => {
    const { project, target } = await teamTour('Interrupted');
    // Also clears the session, unlike `endLeases`, which only lets the lease expire. It affects
    // every tour in the table.
    const loseLease = () => cloud.sql('update api.vr_sources set session_id = null, lease_expires_at = null');
    const heartbeat = { action: 'heartbeat', projectId: project.id } as const;
    await cloud.fault({ path: '/api/vr/', effect: 'refuse' });
    expect(await ann.invoke('vr-builder:team-source', heartbeat)).toMatchObject({ success: false });
    await cloud.clearFaults();
    // Nothing was edited, but the window is still notified that the server is available again.
    expect(await ask(ann, 'vr-builder:team-source', heartbeat)).toMatchObject({ readOnly: false, error: null });

    // Nobody has saved since the lease was lost, so the next heartbeat simply gets it back.
    await loseLease();
    expect(await ask(ann, 'vr-builder:team-source', heartbeat)).toMatchObject({ readOnly: false, error: null });

    await loseLease();
    const { project: copy } = await load(bo, target);
    await flush(bo, (await ask(bo, 'vr-builder:save-config', { project: { ...copy, title: 'By Bo' } })).project);
    await openAnother(bo);
    // Waits until Bo's title is stored and his lease is gone, so that Ann's heartbeat meets a
    // newer version and not another editor.
    await expect
      .poll(async () => (await ask(ann, 'vr-builder:list-projects', target)).projects)
      .toContainEqual(expect.objectContaining({ title: 'By Bo', editor: null }));
    const conflict = { success: false, error: 'vr_team_source_local_conflict' };
    expect(await ann.invoke('vr-builder:team-source', heartbeat)).toEqual(conflict);
    expect(await ann.invoke('vr-builder:save-config', { project })).toEqual(conflict);
    // Ann has no unsaved edits, because her last save was refused. Loading can therefore take Bo's
    // version without `discardLocalChanges`, unlike in the test above.
    expect(await load(ann, { projectId: project.id })).toMatchObject({ readOnly: false, project: { title: 'By Bo' } });
    await openAnother(ann);
  });

  test('is read-only while the server is down, and can be edited afterwards', async () => {
    const { project, target } = await teamTour('Offline');
    await ask(ann, 'vr-builder:save-config', { project: { ...project, title: 'Kept' } });
    await cloud.fault({ path: '/api/vr/', effect: 'refuse' });
    await openAnother(ann);
    // Sending the last edits takes some time. If the tour is opened earlier, it simply stays open.
    const status = { action: 'status', projectId: project.id } as const;
    // The status fails once the tour is closed, which shows that the next load really opens it
    // again.
    await expect.poll(() => ann.invoke('vr-builder:team-source', status)).toMatchObject({ success: false });
    const offline = await load(ann, { projectId: project.id });
    expect(offline).toMatchObject({
      readOnly: true,
      dirty: true,
      error: 'vr_source_unreachable',
      project: { title: 'Kept' },
    });
    await cloud.clearFaults();
    // The same call as before now makes the tour editable. The title is still unsent, hence
    // `dirty`, until the flush below.
    expect(await load(ann, { projectId: project.id })).toMatchObject({ readOnly: false, dirty: true, error: null });
    await flush(ann, project);
    await openAnother(ann);
    await expect.poll(async () => (await load(bo, target)).project.title).toBe('Kept');
    await openAnother(bo);
  });

  test('is not available to other accounts', async () => {
    const { target } = await teamTour('Private');
    // The organization gets no members, so Bo is a stranger to it.
    await cloud.sql(`insert into organizations (id, name) values ('org_other', 'Other')`);
    const asked = { ...target, organizationId: 'org_other' };
    expect(await bo.invoke('vr-builder:load-project', asked)).toMatchObject({ error: 'vr_team_source_forbidden' });
    expect(await bo.invoke('vr-builder:list-projects', asked)).toMatchObject({ error: 'vr_team_source_forbidden' });
    // Compared with `toEqual`, so any additional field or the message of an exception would fail
    // the test.
    const malformed = await bo.invoke('vr-builder:load-project', null);
    expect(malformed, 'no text of the runtime').toEqual({ success: false, error: 'vr_builder_request_failed' });
  });
});

test('sends the last edits to the cloud when the window closes', async () => {
  const { project, target } = await teamTour('Closing');
  await ann.invoke('vr-builder:open-window');
  await ask(ann, 'vr-builder:save-config', { project: { ...project, title: 'Last' } });
  const builder = await ann.page('vrBuilder');
  // This function runs inside the page and can't use variables of the test, so the type of the
  // bridge is written out here.
  await builder.evaluate(() => {
    const bridge = globalThis.tarvexbrdBridge as unknown as {
      on(channel: string, listener: (event: object, request: { requestId: string }) => void): void;
      send(channel: string, answer: object): void;
    };
    // Answers the request that precedes closing, as the page would after saving its edits. The
    // `requestId` has to be returned with the answer.
    bridge.on('vr-builder:flush-autosave-request', (_, { requestId }) =>
      bridge.send('vr-builder:flush-autosave-response', { requestId, success: true }),
    );
  });
  // With this option, the call runs the page's unload handlers and doesn't wait until the page has
  // closed, so the result is polled below.
  await builder.close({ runBeforeUnload: true });
  await expect.poll(async () => (await load(bo, target)).readOnly).toBe(false);
  expect((await load(bo, target)).project.title).toBe('Last');
  // The local copy on Ann's computer has to hold the last title as well, not just the cloud.
  expect(JSON.parse(readFileSync(configOf(ann, project), 'utf8')).title).toBe('Last');
});
