/**
 * Two computers of one account change the same tour, their own or that of a team, at random, with outages and expired
 * leases. The windows' sessions and the main process are the program's own. Returns what went wrong.
 */
import { makeTestFolder } from '../../../src/desktop/testFolders.ts';
import { createVrWorkflowHandlers } from '../../../src/main/services/vr/vrWorkflow.ts';
import type { InvokeMain } from '../../../src/renderer/bridge/index.ts';
import { sourceProblemOf } from '../../../src/renderer/vr/builder/sourceState.ts';
import { createTourSession } from '../../../src/renderer/vr/builder/tour/tourSession.ts';
import { createKeyedQueue } from '../../../src/shared/async/keyedQueue.ts';
import { messageOf } from '../../../src/shared/errors/codedError.ts';
import type { VrProject } from '../../../src/shared/vr/model.ts';
import type { LocalCloud } from '../program.ts';
import { pickFrom, seededRandom } from '../seededRandom.ts';
import { connectToCloud } from '../signedInAccount.ts';
import type { DocumentRun } from './documentRun.ts';

/**
 * Runs seeded random actions on two simulated computers and follows each written text, a unique
 * label of a menu link, to its end. `act` does one action and then calls `look`, which flushes and
 * refreshes the session and settles conflicts. The sets `saved`, `removed` and `copied` record
 * what has become of the texts. When the steps are done, both computers go online, send what they
 * still hold and close. Each text in `saved` must then be at the server or in a copy.
 */
const ACTIONS = [
  'write',
  'write',
  'write',
  'undo',
  'rename',
  'send',
  'heartbeat',
  'close',
  'offline',
  'online',
  'sleep',
];

type Workflow = ReturnType<typeof createVrWorkflowHandlers>;
interface TourRun extends Omit<DocumentRun, 'advance'> {
  cloud: LocalCloud;
  /** Set for a tour of a team. */
  organizationId?: string | undefined;
}

/** The data folder belongs to the whole process, so only one computer works at a time. */
const turns = createKeyedQueue();

/**
 * Each computer has its own folder, workflow and session, while the cloud and the process are
 * shared. What is specific to one computer must therefore be set up anew in each turn of `run`.
 */
function startComputer(cloud: LocalCloud, name: string) {
  const folder = makeTestFolder('tours');
  const workflow = createVrWorkflowHandlers({} as never);
  // An object rather than a plain boolean, because `act` changes it later and `run` must see the
  // new value.
  const connection = { isOffline: false };
  const run = <Result>(work: (tours: Workflow) => Promise<Result>): Promise<Result> =>
    turns.run('process', async () => {
      // Needed in every turn, since the other computer may have connected the process to its own
      // folder in between.
      connectToCloud(cloud, folder);
      // The fault is set in the shared cloud, so it may last only for this turn. Otherwise the
      // other computer would be offline too.
      if (connection.isOffline) await cloud.fault({ path: '/api/vr/', effect: 'refuse', times: 1_000 });
      try {
        return await workflow.runVrAccountOperation(() => work(workflow));
      } finally {
        // Runs even if the work throws, as it often will while requests are refused.
        if (connection.isOffline) await cloud.clearFaults();
      }
    });
  const channels: Record<string, (tours: Workflow, sent: never) => Promise<object>> = {
    'vr-builder:load-project': (tours, sent) => tours.load(sent),
    'vr-builder:save-config': (tours, sent) => tours.save(sent),
    'vr-builder:team-source': (tours, sent) => tours.teamSource(sent),
  };
  // The session gets failures as an answer with `success: false`, never as a rejected promise. An
  // answer of the workflow is spread after `success: true`, so its own `success` would win.
  const invoke = ((channel: string, sent: never) =>
    run(async (tours) => ({ success: true, ...(await channels[channel]?.(tours, sent)) })).catch((error) => ({
      success: false,
      error: messageOf(error),
    }))) as unknown as InvokeMain;
  return { name, connection, run, invoke, session: createTourSession({ invoke }) };
}

/**
 * The seed decides the actions, the computers and the answers to conflicts. An empty result means
 * that no problem was found.
 */
export async function runTours({ cloud, seed, steps, editors, organizationId }: TourRun): Promise<string[]> {
  const random = seededRandom(seed);
  const log: string[] = [];
  const problems = new Set<string>();
  // Texts that a window has shown without a problem or unsent edits. They are what the check at
  // the end looks for.
  const saved = new Set<string>();
  // Texts that were undone or given up in a conflict. `look` doesn't add them to `saved` again.
  const removed = new Set<string>();
  /** Texts in copies that a user has made to keep both versions. */
  const copied = new Set<string>();
  // Shared by both computers, so that no label occurs twice: after `desk1` comes `laptop2`, not
  // `laptop1`.
  let count = 0;
  const computers = [startComputer(cloud, 'desk'), startComputer(cloud, 'laptop')] as const;
  type Computer = (typeof computers)[number];

  // The first computer creates the tour before any session opens it. A personal tour is also
  // synced explicitly, while a team's tour skips that step.
  const { id: projectId, teamSource } = await computers[0].run(async (tours) => {
    const { project } = await tours.create({ title: 'Loft', persist: true, organizationId });
    if (!organizationId) await tours.syncPersonalPublishSource({ projectId: project.id });
    await tours.onWindowClosed();
    return project;
  });
  /** Tours of a team have another id on the server than on the computers. */
  const sourceId = teamSource?.projectId ?? projectId;

  // If loading fails, for example offline, the session is left as it is. A computer without a
  // project tries again at its next action.
  async function open({ invoke, session }: Computer, discardLocalChanges = false): Promise<void> {
    const opened = await invoke('vr-builder:load-project', {
      projectId: sourceId,
      organizationId,
      discardLocalChanges,
    });
    if (opened.success) session.open(opened);
  }

  async function close({ invoke, session }: Computer): Promise<void> {
    // If the flush doesn't succeed, the tour stays open, because closing it would drop the edits
    // that are still unsent.
    if (!session.store.getState().project || !(await session.flush())) return;
    session.close();
    await invoke('vr-builder:team-source', { action: 'release', projectId });
  }

  /** A user who is asked for a version takes the one in the cloud, and sometimes keeps the other one as a copy. */
  async function look(computer: Computer): Promise<void> {
    // The state is read only after the flush and the refresh, so that the checks below judge their
    // outcome and not the state before them.
    const { session, run, name, connection } = computer;
    await session.flush();
    await session.refreshSource();
    const { project, source, saveError, hasUnsaved } = session.store.getState();
    if (!project) return;
    const problem = sourceProblemOf(source, saveError);
    const texts = textsOf(project);
    // Offline, the conflict is left for a later call, since the version in the cloud can't be
    // loaded then.
    if (/conflict$/.test(problem ?? '') && !connection.isOffline) {
      if (editors === 'one') problems.add(`${name} has a conflict, although nobody else edits`);
      const isCopied = random() < 0.5;
      log.push(`  ${name} takes the version in the cloud${isCopied ? ' and keeps a copy' : ''}`);
      // The copy must be made before `discard` and the reload, which give up the local version.
      // Texts in the window count as copied too.
      if (isCopied) {
        const { project: copy } = await run((tours) => tours.duplicate({ projectId }));
        for (const text of [...textsOf(copy), ...texts]) copied.add(text);
      }
      session.discard();
      await open(computer, true);
      const taken = textsOf(session.store.getState().project);
      // The user has chosen to lose these texts. If the window had `desk1` and `desk2` and the
      // cloud has only `desk1`, then `desk2` is no longer expected at the end.
      for (const text of texts) if (!taken.includes(text)) forget(text);
    } else if (problem === null && !hasUnsaved)
      for (const text of texts)
        if (!removed.has(text)) saved.add(text);
        // "Check again" in the banner.
        else if (problem !== null && !connection.isOffline && !hasUnsaved && source.readOnly) await open(computer);
  }

  // Deleting the text from `saved` alone isn't enough: the other computer may still show it, and
  // its next `look` would add it again.
  function forget(text: string): void {
    removed.add(text);
    saved.delete(text);
  }

  // Without an open project, the picked action is replaced by opening the tour. A computer that
  // may not edit skips the editing actions, but still gets its `look`.
  async function act(index: 0 | 1): Promise<void> {
    const computer = computers[index];
    const { session, connection, invoke, name } = computer;
    const action = pickFrom(ACTIONS as [string, ...string[]], random);
    const mayEdit = editors === 'both' || index === 0;
    log.push(`${name}: ${action}`);
    const { project } = session.store.getState();
    if (!project) await open(computer);
    else if (action === 'write' && mayEdit) {
      count += 1;
      const label = `${name}${count}`;
      session.edit((tour) => ({ ...tour, menu: { ...tour.menu, links: [...tour.menu.links, { label, url: '' }] } }));
    } else if (action === 'undo' && mayEdit) {
      // The undone step may be a rename, which removes no text. So the texts before and after are
      // compared, instead of forgetting the latest one.
      const before = textsOf(project);
      session.undo();
      const after = textsOf(session.store.getState().project);
      for (const text of before) if (!after.includes(text)) forget(text);
    } else if (action === 'rename' && mayEdit) session.edit((tour) => ({ ...tour, title: `Loft ${count}` }));
    else if (action === 'send') await invoke('vr-builder:team-source', { action: 'flush', projectId });
    else if (action === 'heartbeat') await invoke('vr-builder:team-source', { action: 'heartbeat', projectId });
    else if (action === 'close') await close(computer);
    else if (action === 'offline') connection.isOffline = random() < 0.5;
    else if (action === 'online') connection.isOffline = false;
    else if (action === 'sleep') await cloud.sql('update api.vr_sources set lease_expires_at = now()');
    await look(computer);
  }

  for (let step = 0; step < steps; step += 1) await act(random() < 0.5 ? 0 : 1);
  for (const { connection } of computers) connection.isOffline = false;
  // Two rounds, in the order desk, laptop, desk, laptop. The desk gets another turn after the
  // laptop has sent its edits and released the tour.
  for (const computer of [...computers, ...computers]) {
    if (!computer.session.store.getState().project) await open(computer);
    for (const action of ['heartbeat', 'flush'] as const) {
      await look(computer);
      await computer.invoke('vr-builder:team-source', { action, projectId });
    }
    await look(computer);
    await close(computer);
  }
  const [source] = await cloud.sql<{ project: string }>('select project from api.vr_sources where project_id = $1', [
    sourceId,
  ]);
  // Without a row at the server this is an empty list, so every saved text that isn't in a copy is
  // reported.
  const atServer = textsOf(JSON.parse(source?.project ?? 'null'));
  for (const text of saved) {
    if (!atServer.includes(text) && !copied.has(text)) problems.add(`"${text}" was shown as saved and is lost`);
  }
  for (const { run } of computers) await run((tours) => tours.onWindowClosed());
  // The log of all actions comes first, so that a failure can be followed step by step.
  return problems.size > 0 ? [...log, ...problems] : [];
}

/**
 * Returns an empty list for a missing project, menu or list of links.
 */
function textsOf(project: VrProject | null): string[] {
  return (project?.menu?.links ?? []).map(({ label }) => String(label));
}
