/** Publishes tours with the services of the main process, which run in the test process. */
import sharp from 'sharp';
import type { ChannelEvent } from '../../src/desktop/contract.ts';
import { makeTestFolder } from '../../src/desktop/testFolders.ts';
import { createVrWorkflowHandlers } from '../../src/main/services/vr/vrWorkflow.ts';
import type { VrBuilderCalls, VrPublishProgress } from '../../src/shared/channels/vrBuilder.ts';
import type { VrProject } from '../../src/shared/vr/model.ts';
import type { LocalCloud } from './program.ts';
import { connectToCloud } from './signedInAccount.ts';

/** The input of `interruptedPublicationProcess.ts`. */
export interface Interruption {
  /**
   * Only the settings, which are plain strings, unlike the functions of the cloud.
   */
  cloud: Pick<LocalCloud, 'environment'>;
  folder: string;
  request: { projectId: string; slug: string; months: number; mode: 'new' | 'republish' };
  step: number;
  effect: 'kill' | 'disconnect';
}

type Workflow = ReturnType<typeof createVrWorkflowHandlers>;
type PublishChannel = keyof Workflow['publishing'];

/**
 * Keeps the folder and the progress for its whole life, while `restart` replaces the workflow.
 * Pass an existing folder to continue with the files of another computer.
 */
export function createPublishingComputer(cloud: Pick<LocalCloud, 'environment'>, folder = makeTestFolder('tours')) {
  let workflow = createVrWorkflowHandlers({} as never);
  const progress: VrPublishProgress[] = [];
  // Looks like the top frame of the tour builder's window: it has no parent, and its address has
  // the mode `vr-builder`.
  const senderFrame = { url: 'http://app.localhost/?mode=vr-builder', parent: null, destroyed: false };
  // Collects the steps of all publications in one array, whatever channel they are sent on. It
  // isn't emptied between publications or by `restart`.
  const sender = { destroyed: false, send: (_: string, step: VrPublishProgress) => void progress.push(step) };
  const event = { sender, senderFrame } as unknown as ChannelEvent;

  // Connects again before each operation, because several computers with different folders can
  // live in the same test process. `workflow` is read at the time of the call, so work after a
  // restart gets the new one.
  const run = <Result>(work: (tours: Workflow) => Promise<Result>): Promise<Result> => {
    connectToCloud(cloud, folder);
    return workflow.runVrAccountOperation(() => work(workflow));
  };

  return {
    folder,
    progress,
    run,

    // The channel's name determines the types of both the argument and the answer.
    ask: <Channel extends PublishChannel>(channel: Channel, sent?: VrBuilderCalls[Channel]['argument']) =>
      run(({ publishing }) => publishing[channel](sent, event)) as Promise<VrBuilderCalls[Channel]['answer']>,

    /** Simulates a restart: everything that is only in memory is lost. */
    restart(): void {
      workflow = createVrWorkflowHandlers({} as never);
    },

    /** Creates a tour with one panorama for each color. */
    createTour: (title: string, colors: readonly string[], organizationId?: string): Promise<VrProject> =>
      run(async (tours) => {
        const { project } = await tours.create({ title, persist: true, organizationId });
        const scenes = [];
        for (const background of colors) {
          // A plain image of one color, twice as wide as high, like a panorama that covers the
          // full sphere.
          const fileBytesOrPath = await sharp({ create: { width: 64, height: 32, channels: 3, background } })
            .png()
            .toBuffer();
          const { scene } = await tours.importPanorama({ projectId: project.id, fileBytesOrPath });
          // Pairs of id and scene, from which both the scene table and the order are made below.
          scenes.push([String(scene.id), scene] as const);
        }
        // Keeps the order of `colors`. The keys of an object can't be relied on for this, because
        // JavaScript puts integer-like keys first.
        const sceneOrder = scenes.map(([id]) => id);
        return (await tours.save({ project: { ...project, scenes: Object.fromEntries(scenes), sceneOrder } })).project;
      }),

    edit: (projectId: string, change: (project: VrProject) => Partial<VrProject>): Promise<VrProject> =>
      run(async (tours) => {
        const { project } = await tours.load({ projectId, background: true });
        // Merges at the top level only: if `change` returns `scenes`, it must contain all scenes,
        // not just the changed ones.
        return (await tours.save({ project: { ...project, ...change(project) } })).project;
      }),
  };
}

/** Returns the tour that visitors currently see, or null if the page shows a notice instead. */
export async function readPublishedTour(
  cloud: Pick<LocalCloud, 'environment'>,
  slug: string,
): Promise<VrProject | null> {
  const answer = await fetch(`${cloud.environment.VR_PUBLISH_PUBLIC_ORIGIN}/${slug}/`);
  // Takes the text between the assignment and the first semicolon that is followed by a closing
  // script tag. The status of the answer isn't checked: a page without the assignment gives null.
  // The dot doesn't match line breaks, so the configuration must be on one line.
  const [, config] = /__VR_CONFIG__ = (.*?);<\/script>/.exec(await answer.text()) ?? [];
  return config ? JSON.parse(config) : null;
}
