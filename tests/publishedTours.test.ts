/** Publishing tours against the local cloud, from the builder's channels to what visitors get. */
import { afterAll, afterEach, beforeAll, expect, test, vi } from 'vitest';
import { makeTestFolder } from '../src/desktop/testFolders.ts';
import { type LocalCloud, startLocalCloud } from './support/program.ts';
import { createPublishingComputer, readPublishedTour } from './support/publishingComputer.ts';
import { connectToCloud, signInAs } from './support/signedInAccount.ts';

let cloud: LocalCloud;

beforeAll(async () => {
  cloud = await startLocalCloud();
  connectToCloud(cloud, makeTestFolder('tours'));
  await signInAs(cloud, 'ann@example.com');
});
afterEach(() => cloud.clearFaults());
afterAll(() => cloud.stop());

const uploads = () => cloud.requests({ path: '/', method: 'PUT' });

test('publishes a tour, and then only what changed', async () => {
  const computer = createPublishingComputer(cloud);
  const { id: projectId } = await computer.createTour('Loft', '#aa3300');
  const published = await computer.ask('vr-builder:publish-v2-start', {
    projectId,
    slug: 'loft-a',
    months: 1,
    mode: 'new',
  });
  expect(published).toMatchObject({
    success: true,
    publishUrl: `${cloud.environment.VR_PUBLISH_PUBLIC_ORIGIN}/loft-a/`,
  });
  expect(computer.progress.map(({ percent }) => percent)).toEqual([
    ...[0, 30, 60, 90, 95],
    ...[0, 10, 15, 34, 53, 71, 90, 95, 100],
  ]);
  expect(await readPublishedTour(cloud, 'loft-a')).toMatchObject({ title: 'Loft' });

  await computer.edit(projectId, () => ({ title: 'Loft by night' }));
  const before = (await uploads()).length;
  const again = { projectId, slug: 'loft-a', months: 2, mode: 'republish' } as const;
  expect(await computer.ask('vr-builder:publish-v2-start', again)).toMatchObject({ success: true });
  // The tour itself and its list of files.
  expect((await uploads()).slice(before).map(({ path }) => path.replace(/.*\/|\?.*/g, ''))).toEqual([
    'config.json',
    'asset-map.json',
  ]);
  expect(await readPublishedTour(cloud, 'loft-a')).toMatchObject({ title: 'Loft by night' });
});
