/*
 * Tests the editing session against an in-memory server with one file, and a working copy that is
 * just a buffer and a time. `openFile` wires both into a real session, opens it and returns
 * handles to change either side, make requests fail and move the clock. Time advances only through
 * `pass`, which fires the session's poll and renewal intervals and lets their asynchronous work
 * settle. A typical test saves to the copy, passes two polls, then compares the server's version
 * and bytes with the last reported state. The session module keeps its map of savers across tests,
 * so a later `openFile` replaces the entry of the same file.
 */
import { createHash } from 'node:crypto';
import { setImmediate as nextTurn } from 'node:timers/promises';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { OfficeFileState } from '../../../shared/channels/officeFiles.ts';
import { codedError } from '../../../shared/errors/codedError.ts';
import { MAX_OFFICE_FILE_BYTES } from '../../../shared/limits.ts';
import { sha256Of } from '../../utils/contentHash.ts';
import { createOfficeFileSession, POLL_MS, RENEW_MS, uploadOfficeSaves } from './officeFileSession.ts';

/**
 * The record that the simulated server returns must carry the same id as the session, because
 * `downloadCurrent` rejects a record with another id.
 */
const FILE_ID = `office_${'a'.repeat(24)}`;

// Hashing runs on another thread, for which `pass` doesn't wait.
vi.mock('../../utils/contentHash.ts', () => ({
  // It must remain a real SHA-256 of the content: the session recognizes unchanged copies and its
  // own uploads by comparing fingerprints.
  sha256Of: async (bytes: Uint8Array) => createHash('sha256').update(bytes).digest('hex'),
}));

// `uploadLastSave` pauses for one poll between its two attempts. Without the wait,
// `uploadOfficeSaves` can be awaited directly, with no need to advance the clock.
vi.mock('../../../shared/async/pause.ts', () => ({ pause: async () => {} }));

// Polls and renewals run on intervals, so they stand still until a test advances them. Other
// timers stay real, because `pass` and the session's preview handling both depend on
// `setImmediate`.
beforeEach(() => vi.useFakeTimers({ toFake: ['setInterval', 'clearInterval'] }));
afterEach(() => vi.useRealTimers());

/** Simulates a server with one file, and opens a copy of it on this computer. */
async function openFile({
  lease = true,
  quitsMeanwhile = false,
  drawsForever = false,
  colleagueFinishes = false,
  hasLinks = false,
} = {}) {
  // `version` goes up by one with each accepted commit. `releases` counts calls, so releasing the
  // same lease twice gives 2.
  const server = { bytes: Buffer.from('first'), version: 1, renewals: 0, releases: 0, isLeased: false };
  // `bytes` is null once the copy has been removed. `time` stands in for the modification time,
  // which together with the size tells the session whether the copy has changed.
  const copy = { bytes: server.bytes as Buffer | null, time: 1, isReadOnly: undefined as boolean | undefined };
  const states: OfficeFileState[] = [];
  const failures: { commit?: (commit: () => object) => object; renew?: () => boolean | Promise<boolean> } = {};
  const exited = Promise.withResolvers<void>();
  const account = { current: true };
  let isTaken = false;
  let uploaded = server.bytes;

  const record = async () => ({
    id: FILE_ID,
    boardId: 'board_1',
    kind: 'docx',
    title: 'Contract',
    version: server.version,
    sizeBytes: server.bytes.length,
    sha256: await sha256Of(server.bytes),
  });
  const session = createOfficeFileSession({
    fileId: FILE_ID,
    api: {
      // Answers by the end of the path: a download, then an upload URL; anything else counts as a
      // commit.
      async post(path, body) {
        if (path.endsWith('download')) return { file: await record(), download: { url: 'https://store/current' } };
        if (path.endsWith('upload-url')) return { puts: { file: { url: 'https://store/new', headers: {} } } };
        // Like a real server with optimistic locking, it accepts a commit only if the expected
        // version is the current one. With version 1 on the server, expecting 1 produces version
        // 2, and repeating that request is a conflict.
        const commit = () => {
          const { expectedVersion } = body as { expectedVersion: number };
          if (expectedVersion !== server.version) throw codedError('office_file_version_conflict');
          Object.assign(server, { bytes: uploaded, version: server.version + 1 });
          return {};
        };
        // A test's `failures.commit` decides whether the commit runs at all. Throwing without
        // calling it simulates a request that never arrived; calling it and then throwing
        // simulates a lost answer.
        await (failures.commit ?? ((run) => run()))(commit);
        return { file: await record() };
      },
    },
    leases: {
      // Everything in here happens while `open` still waits for the lease, thus before the
      // download. That is the moment in which a quit or a colleague's last save can interfere.
      acquire: async () => {
        if (quitsMeanwhile) await session.closeForQuit();
        // The last save before a lease is released.
        if (colleagueFinishes) Object.assign(server, { bytes: Buffer.from('theirs'), version: 2 });
        server.isLeased = lease && !isTaken;
        return server.isLeased
          ? { leaseToken: 't', expiresAt: '' }
          : { leaseToken: null, error: 'office_file_edit_locked', holderDisplayName: 'Mina' };
      },
      renew: async () => {
        server.renewals += 1;
        return { ok: (await failures.renew?.()) ?? true };
      },
      release: async () => {
        server.releases += 1;
        server.isLeased = false;
        return { ok: true };
      },
    },
    files: {
      copyPath: '/copy/Contract.docx',
      // A removed copy yields null, which the session treats as nothing left to save.
      stat: async () => copy.bytes && { size: copy.bytes.length, mtimeMs: copy.time },
      readFile: async () => copy.bytes ?? Buffer.alloc(0),
      isEditable: (bytes) => !String(bytes).startsWith('truncated'),
      async writeCopy(_bytes, options) {
        copy.isReadOnly = options?.isReadOnly;
        if (hasLinks) copy.bytes = Buffer.from('first without links');
        return { hasMissingLinks: hasLinks };
      },
      async removeCopy() {
        copy.bytes = null;
        return null;
      },
      noteSynced: async () => {},
    },
    editor: { open: async () => ({ exited: exited.promise }) },
    fetchImpl: async (url, init) => {
      // A PUT only sets the bytes aside. The server's file changes when the commit follows, so an
      // upload without a commit leaves the version as it was.
      if (init?.method === 'PUT') uploaded = Buffer.from(await new Response(init.body).arrayBuffer());
      return new Response(String(url).endsWith('current') ? new Uint8Array(server.bytes) : null);
    },
    onState: (state) => states.push(state),
    // The promise never settles, so a save that waits for this preview can continue only when the
    // session skips it.
    readPreview: async () => (drawsForever ? new Promise<null>(() => {}) : null),
    isAccountCurrent: () => account.current,
  });
  await session.open();
  return {
    server,
    copy,
    failures,
    account,
    session,
    states,
    last: () => states.at(-1),
    // Both parts are needed: if only the renewal were refused, the session would simply acquire
    // the lease again and go on.
    loseLease() {
      isTaken = true;
      failures.renew = () => false;
    },
    // The time changes even if the text is the same, so the session has to read the copy again and
    // compare fingerprints.
    save: (text: string) => Object.assign(copy, { bytes: Buffer.from(text), time: copy.time + 1 }),
    // Advances one poll at a time and yields 100 turns after each. Advancing the whole span at
    // once would fire all the intervals before any of their promises could continue. For
    // `RENEW_MS`, 10,000 ms, this makes five rounds.
    async pass(ms: number) {
      for (let left = ms; left > 0; left -= POLL_MS) {
        vi.advanceTimersByTime(POLL_MS);
        for (let turn = 0; turn < 100; turn += 1) await nextTurn();
      }
    },
    // Closing runs the last saves before it reports, so wait for the closed state instead of a
    // fixed time.
    async exit() {
      exited.resolve();
      await vi.waitFor(() => expect(states.at(-1)).toMatchObject({ closed: true }));
    },
  };
}

test('uploads a save once the copy stops changing, and removes the copy at the end', async () => {
  const file = await openFile();
  file.save('second');
  await file.pass(POLL_MS);
  file.save('second, longer');
  await file.pass(POLL_MS);
  // Both polls found a new size and time and merely noted them. The next poll sees the copy
  // unchanged and uploads it.
  expect(file.server.version).toBe(1);
  await file.pass(2 * POLL_MS);
  expect([file.server.version, String(file.server.bytes)]).toEqual([2, 'second, longer']);
  file.save('second, longer');
  await file.pass(2 * POLL_MS);
  expect(file.server.version, 'the same content').toBe(2);
  await file.exit();
  expect(file.last()).toMatchObject({ keptCopy: null, version: 2 });
  expect(file.copy.bytes).toBeNull();
});

test('uploads a save immediately if the server is about to copy the file', async () => {
  const file = await openFile();
  file.save('second');
  // The first attempt only notes the changed copy, and the second one uploads it. An id without an
  // open session counts as uploaded, so `office_other` doesn't turn the result into false.
  expect(await uploadOfficeSaves([FILE_ID, 'office_other'])).toBe(true);
  expect(String(file.server.bytes)).toBe('second');
  file.save('third');
  file.failures.commit = () => Promise.reject(codedError('office_file_transport_failed'));
  expect(await uploadOfficeSaves([FILE_ID]), 'the copy would lack the last save').toBe(false);
  // Closing also takes this session's saver out of the shared map.
  await file.exit();
});

test('uploads nothing if only the links to other files were removed', async () => {
  const file = await openFile({ hasLinks: true });
  await file.pass(3 * POLL_MS);
  await file.exit();
  expect(file.last()).toMatchObject({ keptCopy: null, version: 1 });
  expect([file.server.version, file.copy.bytes]).toEqual([1, null]);
});

test('edits the version of a colleague who finishes while the file is being opened', async () => {
  // The session downloads after it has the lease, so it starts from version 2 and its save becomes
  // version 3. Had it downloaded first, it would expect version 1 and be refused.
  const file = await openFile({ colleagueFinishes: true });
  file.save('theirs and mine');
  await file.pass(2 * POLL_MS);
  expect(file.last()).toMatchObject({ saved: true, version: 3, stopped: null });
  expect(String(file.server.bytes)).toBe('theirs and mine');
});

test('recognizes its own version when the answer to a save was lost', async () => {
  const file = await openFile();
  // The server now has version 2 while the session still expects 1. The next commit therefore
  // conflicts, the session finds the fingerprint of "second" among its sent ones, adopts version 2
  // and uploads "third" as version 3.
  file.failures.commit = (commit) => {
    commit();
    delete file.failures.commit;
    throw codedError('office_file_timeout');
  };
  file.save('second');
  await file.pass(2 * POLL_MS);
  expect(file.last()).toMatchObject({ error: 'office_file_timeout', stopped: null });
  file.save('third');
  await file.pass(2 * POLL_MS);
  expect([file.server.version, String(file.server.bytes)]).toEqual([3, 'third']);
  expect(file.last()).toMatchObject({ saved: true, version: 3 });
});

test('recognizes its own version after further saves failed without a connection', async () => {
  const file = await openFile();
  let isSent = false;
  // Only "second" reaches the server, but "third" is sent after it. The session must remember both
  // fingerprints, since the one on the server isn't the latest.
  file.failures.commit = (commit) => {
    if (!isSent) commit();
    isSent = true;
    throw codedError('office_file_transport_failed');
  };
  for (const text of ['second', 'third']) {
    file.save(text);
    await file.pass(2 * POLL_MS);
  }
  delete file.failures.commit;
  // One poll is enough: a failed save clears `lookedAt`, so the unchanged copy is tried again.
  await file.pass(POLL_MS);
  expect([file.server.version, String(file.server.bytes)]).toEqual([3, 'third']);
  expect(file.last()).toMatchObject({ saved: true, stopped: null });
});

test('renews the lease during a long upload', async () => {
  const file = await openFile();
  const connection = Promise.withResolvers<void>();
  file.failures.commit = async (commit) => {
    await connection.promise;
    return commit();
  };
  file.save('a large presentation');
  await file.pass(3 * RENEW_MS);
  // The save blocks its own queue for the whole 30 seconds. Renewals have a separate chain, so all
  // three still go out.
  expect(file.server.renewals).toBe(3);
  connection.resolve();
  await file.pass(POLL_MS);
  expect(file.last()).toMatchObject({ saved: true, version: 2 });
});

test('continues to upload after a moment without a connection, and after standby', async () => {
  const file = await openFile();
  file.failures.renew = () => {
    throw codedError('office_file_lease_failed');
  };
  await file.pass(RENEW_MS);
  // The lease has expired during the standby.
  file.failures.renew = () => false;
  // Refuses the first commit only. The session then takes the lease again and repeats the commit
  // with the new token within the same save.
  file.failures.commit = () => {
    delete file.failures.commit;
    throw codedError('office_file_edit_lease_lost');
  };
  file.save('after lunch');
  await file.pass(RENEW_MS);
  expect(String(file.server.bytes)).toBe('after lunch');
  expect(file.last()).toMatchObject({ saved: true, stopped: null });
});

test('stops after standby if a colleague has saved meanwhile, and lets the colleague edit', async () => {
  const file = await openFile();
  Object.assign(file.server, { version: 2, bytes: Buffer.from('theirs') });
  // The lease itself can be taken again here. What stops the session is the version check after
  // that, though the user hasn't saved anything.
  file.failures.renew = () => false;
  await file.pass(RENEW_MS);
  expect(file.last()).toMatchObject({ stopped: 'office_file_version_conflict' });
  expect(file.server.releases).toBe(1);
});

// The lost lease and the changed account are noticed at the renewal. The newer version is noticed
// only at the save, because the renewals still succeed.
test.for([
  ['somebody else has taken the lease', 'office_file_edit_lease_lost', (file) => file.loseLease()],
  [
    'somebody else has saved',
    'office_file_version_conflict',
    (file) => Object.assign(file.server, { version: 5, bytes: Buffer.from('theirs') }),
  ],
  [
    'somebody else has signed in',
    'project_write_account_changed',
    (file) => Object.assign(file.account, { current: false }),
  ],
] as [string, string, (file: Awaited<ReturnType<typeof openFile>>) => unknown][])(
  'uploads nothing after %s, and keeps the copy',
  async ([, code, happen]) => {
    const file = await openFile();
    happen(file);
    await file.pass(RENEW_MS);
    // Read after the event, because the colleague's save sets it to 5. From here on it must not
    // change.
    const { version } = file.server;
    file.save('mine');
    await file.pass(2 * POLL_MS);
    expect(file.last()).toMatchObject({ error: code, stopped: code });
    expect(file.session.canSave()).toBe(false);
    // Colleagues can edit the file at once.
    expect(file.server.releases).toBe(1);
    await file.exit();
    expect(file.last()).toMatchObject({ keptCopy: '/copy/Contract.docx' });
    expect([String(file.copy.bytes), file.server.version]).toEqual(['mine', version]);
  },
);

test('does not take the lease again if the session stops during a renewal', async () => {
  const file = await openFile();
  const renewal = Promise.withResolvers<boolean>();
  file.failures.renew = () => renewal.promise;
  await file.pass(RENEW_MS);
  Object.assign(file.server, { version: 5, bytes: Buffer.from('theirs') });
  file.save('mine');
  await file.pass(2 * POLL_MS);
  expect(file.last()).toMatchObject({ stopped: 'office_file_version_conflict' });
  // The late refusal arrives after the session has stopped. Acquiring now would succeed in this
  // simulation and lock colleagues out again.
  renewal.resolve(false);
  await file.pass(POLL_MS);
  expect(file.server.isLeased).toBe(false);
});

test('never uploads a read-only copy, and keeps it only if it was changed', async () => {
  const [untouched, changed] = [await openFile({ lease: false }), await openFile({ lease: false })];
  expect(changed.session.canSave()).toBe(false);
  changed.save('notes of my own');
  await changed.pass(2 * POLL_MS);
  await Promise.all([untouched.exit(), changed.exit()]);
  expect(untouched.last()).toMatchObject({ readOnly: true, keptCopy: null });
  expect([changed.copy.isReadOnly, (await openFile()).copy.isReadOnly]).toEqual([true, false]);
  expect(changed.last()).toMatchObject({ keptCopy: '/copy/Contract.docx' });
  expect(changed.server.version).toBe(1);
});

test('reports a version that is too large once, and uploads the next smaller one', async () => {
  const file = await openFile();
  file.save('x'.repeat(MAX_OFFICE_FILE_BYTES + 1));
  // The second poll reports the error and remembers the size and time, so the third and fourth
  // skip the copy.
  await file.pass(4 * POLL_MS);
  expect(file.states.filter((state) => 'error' in state)).toMatchObject([
    { error: 'office_file_too_large', stopped: null },
  ]);
  file.save('smaller');
  await file.pass(2 * POLL_MS);
  expect(file.last()).toMatchObject({ saved: true, version: 2 });
});

test('never uploads a damaged copy, and keeps it when the editor has crashed', async () => {
  const file = await openFile();
  file.save('truncated');
  // No poll has run, so the damaged content is first examined by the two saves that closing
  // performs.
  await file.exit();
  expect(file.states).toContainEqual(expect.objectContaining({ error: 'office_file_damaged', stopped: null }));
  expect(file.last()).toMatchObject({ keptCopy: '/copy/Contract.docx' });
  expect([String(file.copy.bytes), file.server.version]).toEqual(['truncated', 1]);
});

test('uploads a save on quit even if the copy was still changing, and keeps the copy for the editor', async () => {
  const file = await openFile();
  file.save('second');
  // Quitting saves twice without a pause: the first save notes the change and the second uploads
  // it. The copy stays although the server has the same bytes, since the editor may keep running.
  expect(await file.session.closeForQuit()).toBe(true);
  expect(file.server.version).toBe(2);
  expect(file.last()).toMatchObject({ closed: true, appQuit: true, keptCopy: '/copy/Contract.docx' });
});

test('uploads on quit without the preview of the card, even while it is being rendered', async () => {
  const file = await openFile({ drawsForever: true });
  file.save('a large sheet');
  await file.pass(2 * POLL_MS);
  expect(file.last()).toMatchObject({ saving: true });
  file.save('a larger sheet');
  // The quit queues behind the save that is still waiting for its preview, so it could never
  // finish if that preview weren't skipped.
  expect(await file.session.closeForQuit()).toBe(true);
  expect(String(file.server.bytes)).toBe('a larger sheet');
});

test('removes the uploaded copy of a closed editor on quit, even if its process is still running', async () => {
  const file = await openFile({ drawsForever: true });
  file.save('second');
  // The editor's `exited` promise is still pending here. The flag alone makes the session treat
  // the copy as no longer in use, so it is removed once its fingerprint matches the uploaded one.
  expect(await file.session.closeForQuit({ isEditorClosed: true })).toBe(true);
  expect([String(file.server.bytes), file.copy.bytes]).toEqual(['second', null]);
  expect(file.last()).toMatchObject({ closed: true, keptCopy: null });
});

test('starts no editor when the program quits while a file opens', async () => {
  // The quit marks the session as finished during `acquire`. `open` then throws after the
  // download, before it writes a copy or starts the editor, and releases the lease it has just
  // received.
  await expect(openFile({ quitsMeanwhile: true })).rejects.toMatchObject({ code: 'office_file_not_open' });
});
