/** Interrupts publications and checks the result for visitors and for the owner. */
import { execFile } from 'node:child_process';
import { join } from 'node:path';
import { promisify } from 'node:util';
import { authSessionProvider } from '../../src/main/supabase/auth/authSessionProvider.ts';
import { buildVrExportManifest } from '../../src/shared/vr/exports/vrExportManifest.ts';
import type { LocalCloud } from './program.ts';
import { type createPublishingComputer, type Interruption, readPublishedTour } from './publishingComputer.ts';

const MOST_TRIES = 3;
const run = promisify(execFile);

export interface PublishedTour {
  projectId: string;
  slug: string;
  /** The title that visitors see, or null before the first publication. */
  title: string | null;
}

/**
 * Publishes the tour with an interruption at the given step, and then once more without one. Returns the published
 * tour, or null if the first publication finished before that step.
 */
export async function interruptPublication(
  cloud: LocalCloud,
  computer: ReturnType<typeof createPublishingComputer>,
  tour: PublishedTour,
  { step, effect }: Pick<Interruption, 'step' | 'effect'>,
): Promise<PublishedTour | null> {
  const { projectId, slug, title: before } = tour;
  const where = `${effect} at step ${step}`;
  const wanted = `${before ?? 'first'}.${step}`;
  const request = { projectId, slug, months: 1, mode: before === null ? 'new' : 'republish' } as const;
  await computer.edit(projectId, () => ({ title: wanted }));
  const interruption: Interruption = {
    cloud: { environment: cloud.environment },
    folder: computer.folder,
    request,
    step,
    effect,
  };
  const { stdout } = await run(process.execPath, [join(import.meta.dirname, 'interruptedPublicationProcess.ts')], {
    env: {
      ...process.env,
      TEST_PUBLICATION: JSON.stringify(interruption),
      TEST_SESSION: JSON.stringify(authSessionProvider.getCurrentSession()),
    },
  }).catch((error: { signal?: string; stderr?: string }) => {
    if (error.signal !== 'SIGKILL') throw new Error(`${where}: ${error.stderr}`);
    return { stdout: '' };
  });
  const isComplete = stdout.includes('"complete"');
  const shown = await titleOf(cloud, slug, where);
  if (shown !== wanted && (isComplete || shown !== before)) throw new Error(`${where}: visitors see ${shown}`);
  if (isComplete) return null;

  // Whatever the interruption was, the owner must be able to publish the latest edits.
  const final = `${wanted}!`;
  computer.restart();
  await computer.edit(projectId, () => ({ title: final }));
  const answers = [];
  for (let count = 0; count < MOST_TRIES; count += 1) {
    const { pending } = (await computer.ask('vr-builder:publish-v2-pending')) as { pending?: boolean };
    if (pending) answers.push(await computer.ask('vr-builder:publish-v2-recover'));
    const mode = (await readPublishedTour(cloud, slug)) ? 'republish' : 'new';
    const answer = await computer.ask('vr-builder:publish-v2-start', { ...request, mode });
    answers.push(answer);
    if (answer.success) break;
  }
  const published = await titleOf(cloud, slug, where);
  if (published !== final) throw new Error(`${where}: visitors see ${published} after ${JSON.stringify(answers)}`);
  return { projectId, slug, title: final };
}

/** Returns the title of the published tour, or null if there is none. Throws if one of its files is missing. */
async function titleOf(cloud: LocalCloud, slug: string, where: string): Promise<string | null> {
  const tour = await readPublishedTour(cloud, slug);
  if (!tour) return null;
  const base = `${cloud.environment.VR_PUBLISH_PUBLIC_ORIGIN}/${slug}/`;
  const page = await (await fetch(base)).text();
  const [, generation = ''] = /__VR_ASSET_BASE__="\.\/(.*?)"/.exec(page) ?? [];
  for (const { path } of buildVrExportManifest(tour).assets) {
    const answer = await fetch(base + generation + path);
    await answer.arrayBuffer();
    if (!answer.ok) throw new Error(`${where}: visitors don't get ${path}`);
  }
  return tour.title ?? '';
}
