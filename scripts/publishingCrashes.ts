/**
 * Interrupts the publication of a tour at every step, by a crash or a lost connection, for new pages and for updates.
 * Afterwards visitors must see a complete tour, old or new, and the owner must be able to publish again. `npx node
 * scripts/publishingCrashes.ts [new | republish] [kill | disconnect] [first step]`; it takes a quarter of an hour.
 */
import { makeTestFolder } from '../src/desktop/testFolders.ts';
import { interruptPublication, type PublishedTour } from '../tests/support/interruptedPublications.ts';
import { startLocalCloud } from '../tests/support/program.ts';
import { createPublishingComputer } from '../tests/support/publishingComputer.ts';
import { connectToCloud, signInAs } from '../tests/support/signedInAccount.ts';

const [wantedMode, wantedEffect, firstStep = '1'] = process.argv.slice(2);
console.warn = () => {};
const cloud = await startLocalCloud();
connectToCloud(cloud, makeTestFolder('tours'));
await signInAs(cloud, 'ann@example.com');
let failures = 0;
for (const mode of ['new', 'republish']) {
  for (const effect of ['kill', 'disconnect'] as const) {
    if ((wantedMode && wantedMode !== mode) || (wantedEffect && wantedEffect !== effect)) continue;
    const computer = createPublishingComputer(cloud);
    let tour: PublishedTour | null = null;
    let step = Number(firstStep);
    for (; ; step += 1) {
      if (mode === 'new' || !tour) {
        const { id: projectId } = await computer.createTour('Tour', ['#336699']);
        tour = { projectId, slug: `${mode}-${effect}-${step}`, title: null };
        if (mode === 'republish') {
          const request = { projectId, slug: tour.slug, months: 1, mode: 'new' } as const;
          await computer.ask('vr-builder:publish-v2-start', request);
          tour.title = 'Tour';
        }
      }
      const next: PublishedTour | null | 'failed' = await interruptPublication(cloud, computer, tour, {
        step,
        effect,
      }).catch((error) => {
        console.error(`${mode}: ${error.message}`);
        failures += 1;
        return 'failed';
      });
      if (next === null) break;
      tour = next === 'failed' ? null : next;
    }
    console.log(`${mode}, ${effect}: ${step - 1} steps`);
  }
}
await cloud.stop();
process.exit(failures > 0 ? 1 : 0);
