/** Exports tours to files and imports them again. */
import { createWriteStream } from 'node:fs';
import { mkdir, readdir, readFile, rename, writeFile } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { pipeline } from 'node:stream/promises';
import { chromium, devices, type Page } from 'playwright-core';
import sharp from 'sharp';
import { beforeAll, expect, test } from 'vitest';
import yauzl from 'yauzl';
import { locateBrowser } from '../src/desktop/browser/locateBrowser.ts';
import { makeTestFolder } from '../src/desktop/testFolders.ts';
import type { VrBuilderCalls } from '../src/shared/channels/vrBuilder.ts';
import type { VrProject } from '../src/shared/vr/model.ts';
import { type LocalCloud, type Program, signUp, startLocalCloud, startProgram } from './support/program.ts';

const ORGANIZATION = 'org_tours';
/**
 * Holds text that breaks careless output: $$ and $' have a special meaning in the replacement text
 * of String.replace, the closing tag would end an inline script, and the image would open an
 * alert. The template literal keeps the dollar signs as they are, since none stands before a
 * brace.
 */
const TITLE = `Loft $$ $' </script><img src=x onerror=alert(1)>`;
const folder = makeTestFolder('tarvexbrd-exports');

/**
 * The tests share these variables and run in order. The last test kills the program and stores the
 * restarted one here, so that the helpers talk to the running program.
 */
let cloud: LocalCloud;
let program: Program;
let page: Page;

/**
 * Picks the successful variants from the answers of a channel, so callers can read their fields
 * without checking for an error.
 */
type Success<Channel extends keyof VrBuilderCalls> = Extract<VrBuilderCalls[Channel]['answer'], { success: true }>;

beforeAll(async () => {
  cloud = await startLocalCloud();
  program = await startProgram({ cloud });
  const { userId } = await signUp(program, { email: 'ann@example.com', password: 'correct horse 1' });
  // The team and its membership are written straight to the database, the team first because the
  // membership refers to it.
  await cloud.sql('insert into organizations (id, name) values ($1, $2)', [ORGANIZATION, 'Studio']);
  await cloud.sql('insert into organization_members values ($1, $2, $3)', [ORGANIZATION, userId, 'editor']);
});

/**
 * Calls a channel and fails the test at once if the answer is not a success. The cast is needed
 * because expect doesn't narrow the type. Where an error is the expected answer, a test calls
 * program.invoke itself.
 */
async function ask<Channel extends keyof VrBuilderCalls>(
  channel: Channel,
  argument: VrBuilderCalls[Channel]['argument'],
) {
  const answer = await program.invoke(channel, argument);
  expect(answer).toMatchObject({ success: true });
  return answer as Success<Channel>;
}

/** Creates a tour with two rooms and a link from the first to the second. */
async function makeTour(title: string, organizationId?: string): Promise<VrProject> {
  const { project } = await ask('vr-builder:create-project', { title, organizationId, persist: true });
  // Promise.all keeps the order of the names, so the first result is the hall even if the kitchen
  // is imported sooner.
  const [hall, kitchen] = await Promise.all(
    ['Hall', 'Kitchen'].map(async (sceneName, index) => {
      // Gives the rooms different colors: red is 0 for the hall and 90 for the kitchen.
      const background = { r: index * 90, g: 120, b: 60 };
      const picture = sharp({ create: { width: 256, height: 128, channels: 3, background } });
      // Sends the bytes as a plain array of numbers. The cast is there because the channel's type
      // asks for a Uint8Array.
      const fileBytesOrPath = [...(await picture.png().toBuffer())] as unknown as Uint8Array;
      return (await ask('vr-builder:import-panorama', { projectId: project.id, fileBytesOrPath, sceneName })).scene;
    }),
  );
  const link = { id: 'door', yaw: 0, pitch: 0, target: kitchen?.id, label: 'Door' };
  // Only the hall gets a link, so the tour has no way back from the kitchen. Object.keys below
  // lists text keys as they were inserted, which puts the hall first.
  const scenes = { [`${hall?.id}`]: { ...hall, linkHotspots: [link] }, [`${kitchen?.id}`]: kitchen };
  const sent = { ...project, scenes, sceneOrder: Object.keys(scenes) } as unknown as VrProject;
  return (await ask('vr-builder:save-config', { project: sent })).project;
}

async function openBuilder(): Promise<Page> {
  const main = await program.page('main');
  await main.getByRole('button', { name: 'VR 투어' }).click();
  return program.page('vrBuilder');
}

/**
 * Works on the shared page, so the window from openBuilder must be stored there first. The text
 * may be any part of the entry: 'Loft' is enough to find the long title.
 */
async function chooseFor(tour: string, action: RegExp): Promise<void> {
  await page.getByRole('listitem').filter({ hasText: tour }).click({ button: 'right' });
  await page.getByRole('menuitem', { name: action }).click();
}

/**
 * Writes one entry after the other. The folder of each file is created first, and the recursive
 * option also accepts a folder that already exists.
 */
async function unpack(archive: string, target: string): Promise<void> {
  const zip = await yauzl.openPromise(archive);
  for await (const entry of zip.eachEntry()) {
    const file = join(target, entry.fileName);
    await mkdir(dirname(file), { recursive: true });
    await pipeline(await zip.openReadStreamPromise(entry), createWriteStream(file));
  }
}

/** Safari on iPhones has no fullscreen mode for pages. */
function removeFullscreen(): void {
  Reflect.deleteProperty(Document.prototype, 'fullscreenEnabled');
  Reflect.deleteProperty(Element.prototype, 'requestFullscreen');
}

test('exports a tour that works offline in any browser, opened from a disk', async () => {
  await makeTour(TITLE);
  page = await openBuilder();
  program.dialogs.answer('save', join(folder, 'tour.zip'));
  await chooseFor('Loft', /오프라인 투어/);
  await page.getByText('투어를 내보냈어요').waitFor();
  await unpack(join(folder, 'tour.zip'), join(folder, 'tour'));

  const browser = await chromium.launch({ executablePath: locateBrowser() });
  try {
    // Checks a desktop page and an emulated phone. Both run in the same Chromium, which is why the
    // missing fullscreen mode has to be imitated.
    for (const device of [{ isMobile: false }, devices['iPhone 13']]) {
      // Offline mode blocks the network, but file addresses still load, so whatever the tour needs
      // must be in the unpacked folder. The locale selects the English labels used below.
      const visitor = await browser.newPage({ ...device, offline: true, locale: 'en-US' });
      if (device?.isMobile) await visitor.addInitScript(removeFullscreen);
      // Collects dialogs and uncaught errors during the whole visit. An alert from the title would
      // end up here.
      const surprises: string[] = [];
      visitor.on('dialog', (dialog) => {
        surprises.push(dialog.message());
        // A dialog with a listener blocks the page until it is answered, so it is dismissed right
        // away.
        void dialog.dismiss();
      });
      visitor.on('pageerror', ({ message }) => surprises.push(message));
      await visitor.goto(`file://${join(folder, 'tour', 'index.html')}`);
      await visitor.getByRole('heading', { name: TITLE }).waitFor();
      // Waits for a font that has really loaded. Without a network, it has to come from the
      // export.
      await visitor.waitForFunction(() => [...document.fonts].some(({ status }) => status === 'loaded'));
      await visitor.getByRole('button', { name: 'Start the tour' }).click();
      // The arrow keys turn the view after a click on a button.
      await visitor.locator('[data-shown]:focus').waitFor();
      await visitor.getByRole('button', { name: 'Door' }).waitFor();
      const fullscreen = visitor.getByRole('button', { name: 'Full screen' });
      expect(await fullscreen.count()).toBe(device?.isMobile ? 0 : 1);
      // The disk is disconnected for a moment.
      const assets = join(folder, 'tour', 'assets');
      // Moved before the click, so that the kitchen's files are missing when the visitor goes
      // there. They return before the second attempt.
      await rename(assets, `${assets}-away`);
      await visitor.getByRole('button', { name: 'Door' }).click();
      await visitor.getByRole('button', { name: 'Try again' }).waitFor();
      await rename(`${assets}-away`, assets);
      await visitor.getByRole('button', { name: 'Try again' }).click();
      // Both conditions must hold for the same element: the kitchen has to be the room that is
      // shown, not just one that exists in the page.
      await visitor.getByRole('group', { name: 'Kitchen' }).and(visitor.locator('[data-shown]')).waitFor();
      expect(surprises).toEqual([]);
      await visitor.close();
    }
  } finally {
    await browser.close();
  }
});

test("backs up a team's tour offline, and restores it for the team and for its member", async () => {
  const tour = await makeTour('Shared', ORGANIZATION);
  // Uses the tour's id within the team, which is kept in teamSource, together with the team's id.
  const target = { projectId: tour.teamSource?.projectId ?? '', organizationId: ORGANIZATION };
  // Opens a different tour, so the export below can't rely on the shared one being open.
  await ask('vr-builder:create-project', { title: 'Another one is open now' });
  // With these requests refused, the export has to work from what is on this computer. The faults
  // are cleared before the tour is loaded again.
  await cloud.fault({ path: '/api/vr/', effect: 'refuse' });
  program.dialogs.answer('save', join(folder, 'shared.vrproj'));
  await ask('vr-builder:export-vrproj', target);
  await cloud.clearFaults();
  const { project: opened } = await ask('vr-builder:load-project', target);
  const namesOf = ({ scenes }: VrProject) => Object.values(scenes).map(({ name }) => name);
  // Restores the same file twice: first for the team, then, with undefined, among the member's own
  // tours.
  for (const organizationId of [ORGANIZATION, undefined]) {
    program.dialogs.answer('open', join(folder, 'shared.vrproj'));
    const restored = await ask('vr-builder:import-vrproj', { organizationId });
    // A canceled import also counts as a success, so ask lets it pass. This check rules it out and
    // lets TypeScript see the project.
    if ('canceled' in restored) throw new Error('The restore was canceled');
    expect(restored.project.teamSource?.organizationId).toBe(organizationId);
    expect(namesOf(restored.project)).toEqual(namesOf(tour));
  }
  // The tour that was open during the restore can still be edited.
  await ask('vr-builder:save-config', { project: opened });
  const { projects } = await ask('vr-builder:list-projects', { organizationId: ORGANIZATION });
  // One is the original and one is the restored copy. The restore for the member must not appear
  // in the team's list.
  expect(projects.map(({ title }) => title)).toEqual(['Shared', 'Shared']);

  await cloud.fault({ path: '/api/vr/', effect: 'refuse' });
  program.dialogs.answer('open', join(folder, 'shared.vrproj'));
  // Calls the program directly because ask would fail on the expected error.
  const refused = await program.invoke('vr-builder:import-vrproj', { organizationId: ORGANIZATION });
  expect(refused).toEqual({ success: false, error: 'vr_restored_to_own_tours' });
  await cloud.clearFaults();
  const own = (await ask('vr-builder:list-projects', {})).projects;
  // One copy comes from the member's restore in the loop. The other comes from the refused team
  // restore, which kept the tour among the member's own instead of losing it.
  expect(own.filter(({ title }) => title === 'Shared')).toHaveLength(2);
});

test('keeps the earlier file when an export is canceled or killed, and cleans up with the next one', async () => {
  const tour = await makeTour('Large');
  await addLargeFilm(tour);
  const target = join(folder, 'large.zip');
  await writeFile(target, 'earlier');
  // Lists the names that begin with a dot. Such a file appears beside the target while an export
  // runs, so it tells the test when the export is under way.
  const hidden = async () => (await readdir(folder)).filter((name) => name.startsWith('.'));

  page = await openBuilder();
  // The tour was made through the channels and not in this window, so the list is loaded again
  // before the tour is looked for.
  await page.getByRole('button', { name: '새로 고침' }).click();
  program.dialogs.answer('save', target);
  await chooseFor('Large', /오프라인 투어/);
  await expect.poll(hidden).toHaveLength(1);
  // Canceled only after the hidden file has appeared, so the export is interrupted in the middle
  // and has something to remove.
  await page.getByRole('button', { name: '취소' }).click();
  await expect.poll(hidden).toEqual([]);
  expect(await readFile(target, 'utf8')).toBe('earlier');

  program.dialogs.answer('save', target);
  // Not awaited, because the kill below interrupts the call. The empty catch keeps its rejection
  // from being reported as an unhandled error.
  void program.invoke('vr-builder:export-zip', { projectId: tour.id }).catch(() => {});
  await expect.poll(hidden).toHaveLength(1);
  await program.kill();
  expect(await readFile(target, 'utf8')).toBe('earlier');
  // A killed program can't clean up, so its unfinished file is still there for the next export to
  // remove.
  expect(await hidden()).toHaveLength(1);

  // The same profile keeps the account and the tour. The shared variable is replaced so that ask
  // and openBuilder reach the new program.
  program = await startProgram({ cloud, profile: program.profile });
  await openBuilder();
  // A different file and format in the same folder. The cleanup must therefore also find what was
  // left by the export to large.zip.
  program.dialogs.answer('save', join(folder, 'large.vrproj'));
  await ask('vr-builder:export-vrproj', { projectId: tour.id });
  expect(await hidden()).toEqual([]);
  expect(await readFile(target, 'utf8')).toBe('earlier');
});

/** The film is large enough that the test can interrupt the export. */
async function addLargeFilm(tour: VrProject): Promise<void> {
  const accounts = join(program.userData, 'vr-accounts', 'v1');
  // Takes the first account folder. This works because the test signs up a single account in this
  // profile.
  const [account = ''] = await readdir(accounts);
  // The folder's name is the asset id, so it must match the assetId in the hotspot below.
  const asset = join(accounts, account, 'vr-assets', 'vr_asset_film');
  await mkdir(asset);
  // Writes 400 * 1024 * 1024 = 419,430,400 bytes, filled with the repeated word 'film'. The
  // content is no playable video.
  await writeFile(join(asset, 'original.mp4'), Buffer.alloc(400 * 1024 ** 2, 'film'));
  const [id = '', scene] = Object.entries(tour.scenes)[0] ?? [];
  const infoHotspots = [{ id: 'film', mediaType: 'video', video: { assetId: 'vr_asset_film' } }];
  // Replaces only the first scene and keeps its other fields. The hotspot ties the film to the
  // tour, so that an export has to include it.
  const project = { ...tour, scenes: { ...tour.scenes, [id]: { ...scene, infoHotspots } } } as unknown as VrProject;
  await ask('vr-builder:save-config', { project });
}
