/**
 * Synchronizes tours with their cloud copies. Every edit is saved on this computer first and then sent to the cloud, so
 * a lost connection, an expired lease or a crash never loses it.
 */
import { randomUUID } from 'node:crypto';
import { withDeadline } from '../../../../shared/async/deadline.ts';
import { createKeyedQueue } from '../../../../shared/async/keyedQueue.ts';
import type { VrTeamSourceStatus } from '../../../../shared/channels/vrBuilder.ts';
import { codedError, codeOf } from '../../../../shared/errors/codedError.ts';
import type { VrProject } from '../../../../shared/vr/model.ts';
import { createVrProjectIn } from '../../../../shared/vr/newTour.ts';
import { SCHEMA_VERSION } from '../../../../shared/vr/project.ts';
import { serverNow } from '../../../utils/serverClock.ts';
import { requireVrAccountContext, runWithVrAccountContext } from '../account/vrAccountScope.ts';
import { loadStoredProject } from '../projects/vrProjectFile.ts';
import { assetIdsOf, contentHash } from './vrSourceContent.ts';
import type { SourceTarget, VrSourceFamilyRules } from './vrSourceFamilies.ts';
import { createVrSourceOpening, readLocalCopy } from './vrSourceOpening.ts';
import { createVrSourceSaving, type SaveOptions, writeBinding } from './vrSourceSaving.ts';
import {
  clearUnreachableError,
  createSession,
  extendLease,
  isReadOnly,
  isUnreachable,
  makeReadOnly,
  recordFailure,
  requireWritable,
  resumeSession,
  SOURCE_UNREACHABLE,
  statusOf,
  type VrSourceSession,
} from './vrSourceSession.ts';

export interface OpenOptions {
  readOnly?: boolean;
  /** Replaces local edits that can't be saved with the cloud copy. */
  discardLocalChanges?: boolean;
  /** For a tour that a window already shows: a newer cloud copy is a conflict and does not replace it. */
  keepLocal?: boolean;
}

export type OpenedSource = { project: VrProject } & VrTeamSourceStatus;
export type VrSourceCoordinator = ReturnType<typeof createVrSourceCoordinator>;

const HEARTBEAT_MS = 30_000;
/** Large files would take longer than the user waits. Leaves time to release the tour. */
const FLUSH_LIMIT_MS = 2_000;

export function createVrSourceCoordinator(family: VrSourceFamilyRules) {
  const { client } = family;
  const prefix = `vr_${client.family}_source`;
  const conflict = `${prefix}_local_conflict`;
  const notFound = `${prefix}_not_found`;
  const forbidden = `${prefix}_forbidden`;
  const sessions = new Map<string, VrSourceSession>();
  /** Runs the opening and closing of each tour one after another. */
  const queue = createKeyedQueue();
  /** The number of tasks that need the session of a tour, such as publications, by the key of the session. */
  const tasks = new Map<string, number>();
  /** The number of builder windows that were closed. */
  let closedWindows = 0;
  const { acquireLease, adoptSource } = createVrSourceOpening(family, requireCurrent);
  const save = createVrSourceSaving(family, requireCurrent);

  function keyOf(localId: string, { fence } = requireVrAccountContext()): string {
    return JSON.stringify([fence, localId]);
  }

  function find(localId: string): VrSourceSession | undefined {
    return sessions.get(keyOf(localId)) ?? resume(localId);
  }

  /** Continues the session from before the same user signed in again, because the builder still shows the tour. */
  function resume(localId: string): VrSourceSession | undefined {
    const { fence } = requireVrAccountContext();
    const earlier = [...sessions].find(([, { localId: id, context, opening }]) => {
      const { userId, sessionIncarnation } = context.fence;
      return id === localId && !opening && userId === fence.userId && sessionIncarnation < fence.sessionIncarnation;
    });
    if (!earlier) return undefined;
    const [key, session] = earlier;
    clearInterval(session.timer);
    sessions.delete(key);
    return start(resumeSession(session));
  }

  function start(session: VrSourceSession): VrSourceSession {
    session.timer = setInterval(() => void tick(session), HEARTBEAT_MS).unref();
    sessions.set(keyOf(session.localId), session);
    return session;
  }

  /** Resolves when the tour is not being opened any more, even if opening it failed. */
  const whenOpened = (localId: string): Promise<void> => queue.run(keyOf(localId), () => {});

  function requireSession(localId: string): VrSourceSession {
    const session = find(localId);
    if (!session) throw codedError(`${prefix}_session_required`);
    return session;
  }

  function requireCurrent(session: VrSourceSession): void {
    if (find(session.localId) !== session) throw codedError(`${prefix}_session_changed`);
  }

  function begin(target: SourceTarget, local: VrProject | null): VrSourceSession {
    const localId = family.localProjectId(target);
    return start(createSession(target, localId, local && family.bindingOf(local, target)));
  }

  async function open(target: SourceTarget, options: OpenOptions = {}): Promise<OpenedSource> {
    const localId = family.localProjectId(target);
    const windowId = closedWindows;
    return queue.run(keyOf(localId), async () => {
      let session = find(localId);
      if (!session || isReplaced(session, options)) {
        if (session) await end(session);
        const local = await readLocalCopy(localId);
        session = begin(target, local);
        if (options.discardLocalChanges) session.opening = 'discard-edits';
        await connect(session, local, options);
        session.opening = null;
      }
      // If the window was closed while the tour was being opened, nobody else would release it.
      session.leaving = windowId !== closedWindows;
      return { project: await loadStoredProject(localId), ...statusOf(session) };
    });
  }

  /**
   * Returns whether a new session replaces this one. A read-only session is replaced, unless it has edits in conflict.
   */
  function isReplaced(running: VrSourceSession, { readOnly, discardLocalChanges }: OpenOptions): boolean {
    const isInConflict = running.error === conflict && running.dirty;
    return discardLocalChanges === true || (!readOnly && isReadOnly(running) && !isInConflict);
  }

  async function connect(session: VrSourceSession, local: VrProject | null, options: OpenOptions): Promise<void> {
    try {
      // Acquire the lease first, so that nobody else can save between reading the tour and the first edit.
      if (options.readOnly) makeReadOnly(session);
      else await acquireLease(session);
      await adoptSource(session, local, options);
      if (session.readOnly && !session.editor) makeReadOnly(session);
    } catch (error) {
      if (!local || !(isUnreachable(error) || [conflict, notFound].includes(codeOf(error) ?? ''))) {
        await end(session);
        throw error;
      }
      // Continue read-only: the local copy can still be viewed and copied to a new tour.
      recordFailure(session, error);
      makeReadOnly(session);
      await releaseLease(session);
      session.dirty = contentHash(local) !== session.savedContentHash;
    }
  }

  async function tick(session: VrSourceSession): Promise<void> {
    try {
      await runWithVrAccountContext(session.context, async () => {
        // Not while the tour is opened again: both would use the same lease, which this releases.
        if (session.readOnly && session.editor) {
          return queue.run(keyOf(session.localId), () => checkEditor(session));
        }
        if (session.leaseUntil === 0) return;
        await keepLease(session);
        await save(session);
        if (session.leaving) await leave(session.localId);
      });
    } catch (error) {
      recordFailure(session, error);
    }
  }

  /** Finds out whether the other user is still editing. If not, the window opens the newest version, which can be edited. */
  async function checkEditor(session: VrSourceSession): Promise<void> {
    requireCurrent(session);
    const request = { ...session.target, sessionId: session.sessionId };
    const { acquired, readOnly, editor = null } = await client.acquire(request);
    requireCurrent(session);
    clearUnreachableError(session);
    session.editor = editor;
    if (!acquired || readOnly) return;
    // The window still shows the old version, so it must not edit before it has opened the tour again.
    await client.release(request).catch(() => {}); // A lease that can't be released expires.
    session.error = session.dirty ? null : conflict;
    makeReadOnly(session);
  }

  /** Renews the lease, or acquires it again if the connection was lost for too long. */
  async function keepLease(session: VrSourceSession): Promise<void> {
    const { target, sessionId } = session;
    if (session.readOnly) requireWritable(session, client.family);
    if (!isReadOnly(session)) {
      const receipt = await client.heartbeat({ ...target, sessionId }).catch((error) => {
        if (!/lease/.test(codeOf(error) ?? '')) throw error;
        return null;
      });
      requireCurrent(session);
      if (receipt) {
        clearUnreachableError(session);
        return extendLease(session, receipt.expiresAt);
      }
    }
    await takeLeaseAgain(session);
  }

  /**
   * Works only if the cloud copy is still the version that the builder shows, because the next save would overwrite a
   * newer one.
   */
  async function takeLeaseAgain(session: VrSourceSession): Promise<void> {
    await acquireLease(session);
    // Otherwise, the window would still say that the server can't be reached if another user has the lease.
    clearUnreachableError(session);
    requireWritable(session, client.family);
    const { revision } = await client.read(session.target);
    requireCurrent(session);
    const isOwnSave = session.pending !== null && revision === session.revision + 1;
    if (revision !== session.revision && !isOwnSave) {
      await releaseLease(session);
      throw codedError(conflict);
    }
    session.error = null;
  }

  /** Makes a tour editable again whose user was removed from the team, and may have been invited again since. */
  async function rejoin(session: VrSourceSession): Promise<void> {
    clearInterval(session.timer);
    const leaseUntil = Math.min(session.leaseUntil, serverNow());
    start(Object.assign(session, { readOnly: false, error: null, leaseUntil }));
    await takeLeaseAgain(session);
  }

  /** Acquires an expired lease again, for example after the computer was asleep. */
  async function requireLease(session: VrSourceSession): Promise<void> {
    if (!session.readOnly && isReadOnly(session)) await noteFailureOf(session, () => takeLeaseAgain(session));
    requireWritable(session, client.family);
  }

  async function noteFailureOf(session: VrSourceSession, work: () => Promise<void>): Promise<void> {
    try {
      await work();
    } catch (error) {
      recordFailure(session, error);
      throw error;
    }
  }

  async function releaseLease({ target, sessionId, leaseUntil }: VrSourceSession): Promise<void> {
    if (leaseUntil <= serverNow()) return;
    await client.release({ ...target, sessionId }).catch(() => {}); // A lease that can't be released expires.
  }

  /** Ends the session. Edits that are not in the cloud yet stay on this computer, and the next session sends them. */
  async function end(session: VrSourceSession): Promise<void> {
    makeReadOnly(session);
    await session.saving?.catch(() => {}); // The session has already recorded the error.
    await releaseLease(session);
    sessions.delete(keyOf(session.localId));
  }

  async function leave(localId: string): Promise<void> {
    const session = find(localId);
    if (!session) return;
    session.leaving = true;
    if (!isReadOnly(session)) await save(session).catch(() => {}); // The session records the error.
    await endIfLeft(session);
  }

  /** Does nothing if a task still needs the tour, or if the user has opened it again in the meantime. */
  async function endIfLeft(session: VrSourceSession): Promise<void> {
    const key = keyOf(session.localId);
    await queue.run(key, async () => {
      if (session.leaving && !tasks.has(key) && find(session.localId) === session) await end(session);
    });
  }

  return {
    open,
    leave,
    has: (localId: string) => find(localId) !== undefined,
    whenOpened,
    status: (localId: string) => statusOf(requireSession(localId)),

    /** Call this before every save in the builder. */
    async ensureWritable(localId: string): Promise<void> {
      const session = requireSession(localId);
      if (session.opening === 'discard-edits') throw codedError(conflict);
      if (session.opening) return; // Afterwards, the edits are compared with the cloud copy.
      await requireLease(session).catch((error) => {
        // Save edits from the first moments after the computer was asleep or offline. They are sent later.
        if (!isUnreachable(error)) throw error;
      });
    },

    async create(owner: Omit<SourceTarget, 'projectId'>, title: unknown, language?: unknown): Promise<OpenedSource> {
      const project = createVrProjectIn(language, title);
      const target = { ...owner, projectId: project.id };
      await client.create({ ...target, project });
      return open(target);
    },

    /** Call this after every local save. New files are uploaded immediately, other edits with the next heartbeat. */
    noteDirty(project: VrProject): void {
      const session = requireSession(project.id);
      session.dirty = contentHash(project) !== session.savedContentHash;
      const hasNewFiles = assetIdsOf(project).some((id) => !session.originals.has(id));
      if (session.dirty && hasNewFiles) void save(session).catch(() => {}); // The session records the error.
    },

    async flush(localId: string): Promise<VrTeamSourceStatus> {
      const session = requireSession(localId);
      await save(session);
      return statusOf(session);
    },

    /**
     * Call this before the user signs out or quits. Sends the edits of all open tours, which otherwise wait for the next
     * heartbeat, and releases the tours for other computers. Returns false if some edits are not sent.
     */
    async flushAll(): Promise<boolean> {
      const deadline = { ms: FLUSH_LIMIT_MS, code: SOURCE_UNREACHABLE };
      const endings = [...sessions.values()].map((session) => {
        const hasUnsynced = () => session.dirty || session.saving !== null;
        // Until the tour is open, nobody knows whether the cloud copy lacks edits.
        let isUnsynced = session.opening !== null || hasUnsynced();
        const flushed = runWithVrAccountContext(session.context, async () => {
          try {
            if (session.opening) await withDeadline(() => whenOpened(session.localId), deadline);
            isUnsynced = hasUnsynced();
            if (!isUnsynced) return;
            // While the program was offline, the lease may have expired.
            await requireLease(session);
            await withDeadline(() => save(session), deadline);
          } finally {
            await releaseLease(session);
            // If the user stays signed in after all, the next save or heartbeat acquires the lease again.
            session.leaseUntil = Math.min(session.leaseUntil, serverNow());
          }
        });
        return flushed.then(
          () => true,
          () => !isUnsynced, // The session records the error.
        );
      });
      return !(await Promise.all(endings)).includes(false);
    },

    async heartbeat(localId: string): Promise<VrTeamSourceStatus> {
      const session = requireSession(localId);
      await noteFailureOf(session, () => (session.error === forbidden ? rejoin(session) : keepLease(session)));
      return statusOf(session);
    },

    /**
     * Throws while some edits are not in the cloud yet. The session then ends after a later attempt has sent them, or now
     * if there will be none, for example because the user was removed from the team.
     */
    async release(localId: string): Promise<{ released: true }> {
      const session = find(localId);
      if (!session) return { released: true };
      session.leaving = true;
      try {
        await save(session);
      } catch (error) {
        if (session.readOnly) await endIfLeft(session);
        throw error;
      }
      // The user may have opened the tour again meanwhile.
      if (session.leaving) await leave(localId);
      return { released: true };
    },

    /** Deletes the cloud copy, but not the local one. */
    async remove(target: SourceTarget): Promise<void> {
      const localId = family.localProjectId(target);
      await queue.run(keyOf(localId), async () => {
        const session = find(localId);
        const local = await readLocalCopy(localId);
        // After a crash, the lease still belongs to the previous session, whose id is in the binding.
        const { sessionId = randomUUID() } = session ?? (local && family.bindingOf(local, target)) ?? {};
        await client.delete({ ...target, sessionId });
        if (session) await end(Object.assign(session, { leaseUntil: 0 }));
      });
    },

    async list(owner: Omit<SourceTarget, 'projectId'>) {
      const projects = [];
      const cursors = new Set<string | null | undefined>();
      for (let cursor: string | null | undefined; !cursors.has(cursor); ) {
        cursors.add(cursor);
        const page = await client.list({ ...owner, ...(cursor && { cursor }) });
        projects.push(...page.projects);
        cursor = page.nextCursor;
        if (!cursor) return projects;
      }
      // The server keeps returning further pages, so its answers must be wrong.
      throw codedError(`${prefix}_receipt_invalid`);
    },

    /**
     * Saves the local tour to the cloud, and creates the cloud copy if there is none. Publishing needs this, because
     * the published tour must match the local one.
     */
    async synchronize(target: SourceTarget, options: SaveOptions): Promise<{ revision: number }> {
      const localId = family.localProjectId(target);
      if (find(localId)?.opening) await whenOpened(localId);
      const running = find(localId);
      if (running) {
        await requireLease(running);
        await save(running, options);
        return { revision: running.revision };
      }
      const session = await queue.run(keyOf(localId), async () => {
        await createIfMissing(target, await loadStoredProject(localId));
        return beginSynchronizing(target);
      });
      // Don't send the files inside the queue: the user could not open the tour before all of them are sent.
      try {
        await save(session, options);
        return { revision: session.revision };
      } finally {
        await endIfLeft(session);
      }
    },

    /** Saves the edits of a closed tour to its cloud copy. Throws if the copy was deleted, or is newer than the edits. */
    async sendEdits(target: SourceTarget): Promise<void> {
      const localId = family.localProjectId(target);
      const session = await queue.run(keyOf(localId), () => (find(localId) ? null : beginSynchronizing(target)));
      // The user has opened the tour in the meantime, which sends its edits.
      if (!session) return;
      try {
        await save(session);
      } finally {
        await endIfLeft(session);
      }
    },

    /**
     * Keeps the edit lease from the first synchronization until the task has ended. A publication synchronizes the tour
     * several times, and edits from another computer in between would be a conflict.
     */
    async keepSession<Result>(target: SourceTarget, task: () => Promise<Result>): Promise<Result> {
      const localId = family.localProjectId(target);
      const key = keyOf(localId);
      tasks.set(key, (tasks.get(key) ?? 0) + 1);
      try {
        return await task();
      } finally {
        const left = (tasks.get(key) ?? 1) - 1;
        if (left > 0) tasks.set(key, left);
        else tasks.delete(key);
        const session = sessions.get(key);
        if (session) await endIfLeft(session);
      }
    },

    /** Call this when the builder window has closed. The last edits are sent to the cloud, and then others can edit. */
    async dispose(): Promise<void> {
      closedWindows += 1;
      const ending = [...sessions].map(async ([key, session]) => {
        session.leaving = true;
        await runWithVrAccountContext(session.context, () => leave(session.localId)).catch(() => {}); // This fails if another account has signed in.
        // While the last edits were being sent, the user may have opened the tour again in a new window.
        if (!session.leaving || tasks.has(key)) return;
        clearInterval(session.timer);
        if (sessions.get(key) === session) sessions.delete(key);
      });
      await Promise.all(ending);
    },
  };

  /** Opens the tour for the synchronization only. Its session ends afterwards, unless the user opens the tour. */
  async function beginSynchronizing(target: SourceTarget): Promise<VrSourceSession> {
    const local = await loadStoredProject(family.localProjectId(target));
    const session = begin(target, local);
    try {
      // Store a new session id first. After a crash, the program could otherwise not use its own lease. A known one is
      // already stored, with the ids of the files, which this session has not read yet.
      if (family.bindingOf(local, target)?.sessionId !== session.sessionId) await writeBinding(family, session);
      await acquireLease(session);
      requireWritable(session, client.family);
      await adoptSource(session, local, { keepLocal: true });
      return Object.assign(session, { opening: null, leaving: true });
    } catch (error) {
      await end(session);
      throw error;
    }
  }

  async function createIfMissing(target: SourceTarget, local: VrProject): Promise<void> {
    await client.read(target).catch(async (error) => {
      // A tour that was deleted on another computer must not come back and replace its published page.
      if (codeOf(error) !== notFound || family.bindingOf(local, target)) throw error;
      const seed = {
        id: target.projectId,
        schemaVersion: SCHEMA_VERSION,
        title: local.title,
        scenes: {},
        sceneOrder: [],
      };
      await client.create({ ...target, project: seed });
    });
  }
}
