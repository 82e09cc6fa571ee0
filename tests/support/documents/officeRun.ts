/**
 * Two people open the same office file at random, while the connection gets lost and leases expire. The editor only
 * changes the working copy. Returns what went wrong.
 */
import { setImmediate as nextTurn } from 'node:timers/promises';
import {
  createOfficeFileSession,
  type OfficeFileSession,
} from '../../../src/main/services/office/officeFileSession.ts';
import { sha256Of } from '../../../src/main/utils/contentHash.ts';
import { codedError } from '../../../src/shared/errors/codedError.ts';
import { recordOf } from '../../../src/shared/records/looseValues.ts';
import { pickFrom, seededRandom } from '../seededRandom.ts';
import type { DocumentRun } from './documentRun.ts';

const FILE_ID = `office_${'a'.repeat(24)}`;
const LEASE_MS = 60_000;
const SLICE_MS = 1_000;
/**
 * Repeated names act as weights: with an even pick, four of nine actions are writes and two are
 * attempts to open.
 */
const ACTIONS = ['open', 'open', 'write', 'write', 'write', 'write', 'close', 'offline', 'online'];

interface Person {
  name: string;
  isOffline: boolean;
  session: OfficeFileSession | null;
  isReadOnly: boolean;
  /** The text in the working copy, with the time of its last change. */
  copy: { text: string; time: number } | null;
  closeEditor: () => void;
}

export async function runOfficeFiles({ seed, steps, editors, advance }: DocumentRun): Promise<string[]> {
  // Every random decision below draws from this one generator, so adding, removing or reordering a
  // call to random() changes the whole course of a given seed.
  const random = seededRandom(seed);
  // The holder is the lease token of one session, not the name of a person, and renewedAt is in
  // the simulated time of this run.
  const server = { text: 'start', version: 1, holder: null as string | null, renewedAt: 0 };
  // The file store. Downloads are read from the key "current", and each session uploads under its
  // own token.
  const objects = new Map<string, string>();
  const log: string[] = [];
  const problems = new Set<string>();
  const written = new Set<string>();
  /** Copies that the program keeps, and shows to their author. */
  const kept: string[] = [];
  // The count is shared by sessions and written marks, so no token and no mark occurs twice in a
  // run.
  let [time, count] = [0, 0];
  const people = ['ann', 'ben'].map((name): Person => {
    return { name, isOffline: false, session: null, isReadOnly: false, copy: null, closeEditor: () => {} };
  });

  // Moves the clock in slices of at most one second, so 2,500 ms become 1,000, 1,000 and 500.
  // Between the slices, pending promises get real turns of the event loop. One big jump would let
  // timers fire before the work that they depend on has finished.
  async function pass(ms: number): Promise<void> {
    for (let left = ms; left > 0; left -= SLICE_MS) {
      await advance(Math.min(left, SLICE_MS));
      time += Math.min(left, SLICE_MS);
      // Hashes are calculated on another thread.
      await sha256Of(Buffer.from(server.text));
      for (let turn = 0; turn < 20; turn += 1) await nextTurn();
      // The lease ends only when more than 60 s have passed: after exactly 60,000 ms it still
      // holds, one slice later it is gone.
      if (server.holder && time - server.renewedAt > LEASE_MS) server.holder = null;
    }
  }

  // While the person is offline, the callback isn't run at all, so a failed request leaves the
  // server unchanged.
  function connected<Answer>(person: Person, answer: () => Answer): Answer {
    if (person.isOffline) throw codedError('office_file_transport_failed');
    return answer();
  }

  async function open(person: Person): Promise<void> {
    // The session gets "exited" from its editor, and closeEditor resolves it. That is how the
    // action "close" ends an editing session.
    const { promise: exited, resolve: closeEditor } = Promise.withResolvers<void>();
    count += 1;
    // A new token for each session, such as "ann 3". A later session of the same person therefore
    // can't use the lease or the upload of an earlier one.
    const me = `${person.name} ${count}`;
    const record = async () => {
      // Text and version are read together before the hash is awaited. Otherwise a save in between
      // could pair the hash of one version with the number of another.
      const bytes = Buffer.from(server.text);
      const { version } = server;
      const file = { id: FILE_ID, boardId: 'b', kind: 'docx', title: 'T', version, sizeBytes: bytes.length };
      return { ...file, sha256: await sha256Of(bytes) };
    };
    // Takes a free lease or renews the session's own one. A lease of any other token is refused,
    // even if it belongs to the same person.
    const hold = () => {
      if (server.holder !== null && server.holder !== me) return false;
      Object.assign(server, { holder: me, renewedAt: time });
      return true;
    };
    const session = createOfficeFileSession({
      fileId: FILE_ID,
      api: {
        post: async (path, body) => {
          connected(person, () => {});
          if (path.endsWith('download')) {
            objects.set('current', server.text);
            return { file: await record(), download: { url: 'https://store/current' } };
          }
          if (path.endsWith('upload-url')) return { puts: { file: { url: `https://store/${me}`, headers: {} } } };
          // A save needs both the lease and the current version. Checking the lease first means
          // that a version conflict is only reported to a session that really holds the lease.
          if (server.holder !== me) throw codedError('office_file_edit_lease_lost');
          if (recordOf(body).expectedVersion !== server.version) throw codedError('office_file_version_conflict');
          // Takes over what this session has uploaded under its token, so the upload must have
          // happened before. The version grows by one with each save.
          Object.assign(server, { text: objects.get(me), version: server.version + 1 });
          return { file: await record() };
        },
      },
      leases: {
        acquire: async () => connected(person, () => (hold() ? { leaseToken: me, expiresAt: '' } : refused)),
        // The holder is compared before hold() is called, because hold() alone would also take a
        // free lease. An expired lease thus can't come back through a renewal.
        renew: async () => connected(person, () => ({ ok: server.holder === me && hold() })),
        release: async () =>
          connected(person, () => {
            // A late release must not end the lease that somebody else has taken in the meantime.
            if (server.holder === me) server.holder = null;
            return { ok: true };
          }),
      },
      files: {
        copyPath: '/copy/T.docx',
        // Size and time are what a change of the copy can be recognized by. The texts are plain
        // ASCII, so their length equals the number of bytes.
        stat: async () => person.copy && { size: person.copy.text.length, mtimeMs: person.copy.time },
        readFile: async () => Buffer.from(person.copy?.text ?? ''),
        isEditable: () => true,
        async writeCopy(bytes) {
          person.copy = { text: Buffer.from(bytes).toString(), time };
          return { hasMissingLinks: false };
        },
        async removeCopy() {
          person.copy = null;
          return null;
        },
        noteSynced: async () => {},
      },
      editor: { open: async () => ({ exited }) },
      fetchImpl: async (url, init) => {
        // Tokens contain a space, which may arrive encoded in the address, while the keys of the
        // store are not encoded.
        const name = decodeURIComponent(String(url).replace('https://store/', ''));
        if (init?.method === 'PUT') objects.set(name, Buffer.from(init.body as unknown as Uint8Array).toString());
        return new Response(init?.method === 'PUT' ? null : (objects.get(name) ?? ''));
      },
      readPreview: async () => null,
      onState(state) {
        // Only the holder of the lease reaches the version check, so a conflict means that a
        // session edits with the lease but without the latest text.
        if ('error' in state && state.error === 'office_file_version_conflict') {
          problems.add(`${person.name} edits an outdated version`);
        }
        if (!('closed' in state)) return;
        // The text must be collected before the next statement clears the copy. Marks in it count
        // as kept, not as lost.
        if (state.keptCopy && person.copy) kept.push(person.copy.text);
        Object.assign(person, { session: null, copy: null });
      },
    });
    // The session is set before it has opened, so that a second "open" during the loading doesn't
    // start another one.
    Object.assign(person, { session, closeEditor });
    // A failed opening becomes null. The person's session is then cleared only if it is still this
    // one, because the state callback may have cleared it already and a newer one may have
    // followed.
    const opened = await session.open().catch(() => null);
    if (opened) person.isReadOnly = opened.readOnly;
    else if (person.session === session) person.session = null;
  }

  async function act(index: number): Promise<void> {
    const person = people[index] as Person;
    const action = pickFrom(ACTIONS as [string, ...string[]], random);
    log.push(`${time / 1_000} s ${person.name}: ${action}`);
    // Not awaited, because opening may need the clock to move, and only pass() moves it after this
    // action has returned.
    if (action === 'open' && !person.session) void open(person);
    else if (action === 'write' && person.session && person.copy && (editors === 'both' || index === 0)) {
      // Text typed into a read-only copy is never expected at the server, so no mark is recorded
      // for it.
      if (person.isReadOnly) return;
      count += 1;
      // The closing bracket keeps marks apart: "[ann1]" is not found inside "[ann12]".
      const mark = `[${person.name}${count}]`;
      written.add(mark);
      person.copy = { text: person.copy.text + mark, time };
    } else if (action === 'close') person.closeEditor();
    else if (action === 'offline') person.isOffline = random() < 0.5;
    else if (action === 'online') person.isOffline = false;
  }

  for (let step = 0; step < steps; step += 1) {
    await act(random() < 0.5 ? 0 : 1);
    // Six of ten pauses are shorter than 3 s, so that actions overlap. The others last up to 30 s,
    // so a few of them offline in a row outlast a lease.
    await pass(random() < 0.6 ? random() * 3_000 : random() * 30_000);
  }
  for (const person of people) {
    // At the end, each person goes online, gets 10 s to catch up, closes the editor and gets
    // another 10 s to finish. A session that is still set then counts as stuck.
    person.isOffline = false;
    await pass(10_000);
    person.closeEditor();
    await pass(10_000);
    if (person.session) problems.add(`the file of ${person.name} is still open`);
  }
  // A mark may survive in the server's text or in a copy that was kept for its author. It is lost
  // only if it is in neither.
  const found = [server.text, ...kept].join();
  for (const mark of written) if (!found.includes(mark)) problems.add(`"${mark}" is lost`);
  return problems.size > 0 ? [...log, ...problems] : [];
}

const refused = { leaseToken: null, error: 'office_file_edit_locked', holderDisplayName: null };
