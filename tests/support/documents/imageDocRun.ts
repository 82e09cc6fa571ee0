/**
 * Two computers of one account edit the same image document at random, lose the connection and are killed. The sessions
 * are the program's own; the names of the layers are the content. Returns what went wrong.
 */
import { setImmediate as nextTurn } from 'node:timers/promises';
import { vi } from 'vitest';
import { sha256Of } from '../../../src/main/utils/contentHash.ts';
import {
  createNewImageDocument,
  createRasterLayer,
} from '../../../src/renderer/imageEditor/document/documentActions.ts';
import type { ImageDocSession, SessionOptions } from '../../../src/renderer/imageEditor/document/session.ts';
import type { ImageDocument } from '../../../src/shared/imageEditor/imageDocument.ts';
import { listOf, recordOf } from '../../../src/shared/records/looseValues.ts';
import { pickFrom, seededRandom } from '../seededRandom.ts';
import type { DocumentRun } from './documentRun.ts';

/** How often a window looks for newer versions. */
const FOLLOW_MS = 15_000;
/**
 * Time moves in steps of at most this length, so that both computers are looked at in between and
 * not only after a long pause.
 */
const SLICE_MS = 500;
/**
 * Measured in the simulated time of the run, not in real time.
 */
const PATIENCE_MS = 120_000;
const PREVIEW = 'a'.repeat(64);
/**
 * Repeated entries raise the chance of an action: with an even pick, 'write' comes up in 3 of 12
 * turns.
 */
const ACTIONS = [
  ...['write', 'write', 'write', 'undo', 'save', 'save', 'close', 'reload'],
  ...['offline', 'online', 'online', 'lose an answer'],
];

interface Saved {
  doc: ImageDocument;
  saveId: string;
}
type Server = Map<string, Saved>;
type Sent = Record<string, unknown>;

/** The pages have one bridge to the main process, so each computer needs its own copy of the modules. */
async function startComputer(server: Server, name: string) {
  // The drafts belong to the computer, not to a session, so they outlive a session that is closed
  // or dropped and can be picked up by the next one.
  const drafts = new Map<string, { draft: Sent; files: Map<string, unknown> }>();
  const connection = { isOffline: false, losesAnswer: false };

  function request({ operation, docId, doc, saveId, baseSaveId }: Sent): object {
    const failure = { ok: false, code: 'image_doc_unavailable', status: 503, details: null };
    if (connection.isOffline) return failure;
    const known = server.get(String(docId));
    // Values are cloned on the way in and out. Otherwise an edit in a session could change the
    // server's document without being saved.
    if (operation === 'get') return { ok: true, result: known ? structuredClone(known) : null };
    // A create succeeds if the document is new or if the same save is repeated, as happens after a
    // lost answer. Another save must name the version it is based on: if the server has B, a save
    // based on A is refused with a conflict.
    const isBased = operation === 'create' ? !known || known.saveId === saveId : known?.saveId === baseSaveId;
    if (!isBased)
      return { ...failure, code: 'image_doc_save_conflict', status: 409, details: { saveId: known?.saveId } };
    server.set(String(docId), structuredClone({ doc, saveId }) as Saved);
    // The document is already stored when the answer is dropped, so the computer sees a failure
    // for a save that succeeded. Only a successful write uses up the flag; reads and conflicts
    // leave it set.
    const isLost = connection.losesAnswer;
    connection.losesAnswer = false;
    return isLost ? failure : { ok: true, result: {} };
  }

  const channels: Record<string, (sent: Sent) => object> = {
    'image-doc:request': request,
    'image-editor-draft:write'({ files, ...draft }) {
      const id = String(draft.docId);
      // Files add up over several writes, so a draft may refer to files that were sent earlier.
      // One that names a file never received is refused, and the previous draft stays.
      const kept = drafts.get(id)?.files ?? new Map<string, unknown>();
      for (const file of listOf(files).map(recordOf)) kept.set(String(file.name), file.bytes);
      const needed = Object.values(recordOf(draft.originals));
      if (needed.some((file) => !kept.has(String(file))))
        return { ok: false, error: 'image_editor_draft_file_missing' };
      drafts.set(id, { draft: structuredClone(draft), files: kept });
      return { ok: true };
    },
    'image-editor-draft:read'({ docId }) {
      const draft = drafts.get(String(docId))?.draft;
      return draft ? { ok: true, draft: structuredClone(draft) } : { ok: false, error: 'image_editor_draft_missing' };
    },
    'image-editor-draft:read-file': ({ docId, name: file }) => ({
      ok: true,
      bytes: drafts.get(String(docId))?.files.get(String(file)),
    }),
    'image-editor-draft:discard'({ docId, upToSeq = Infinity }) {
      // A newer draft survives: with draftSeq 7 and upToSeq 5, nothing is deleted. Without a draft
      // the comparison is with NaN, which is false.
      if (Number(drafts.get(String(docId))?.draft.draftSeq) <= Number(upToSeq)) drafts.delete(String(docId));
      return { ok: true };
    },
  };
  // Waiting a turn makes each answer asynchronous, so other work can run between a request and its
  // result. Channels that are not listed above get an empty success.
  const invokeMain = async (channel: string, sent: Sent) => {
    await nextTurn();
    return channels[channel]?.(sent) ?? { ok: true, assets: [] };
  };

  const modules = await importFor({ invokeMain, currentExpectedUserId: () => 'mina' });
  const options: SessionOptions = {
    boardId: null,
    nodeId: 'photo',
    fileName: 'Living room',
    readPicture: async () => new Blob(),
    upload: async () => {
      if (connection.isOffline) throw new Error('no connection');
      return { assetId: PREVIEW } as never;
    },
    showOnBoard: async () => true,
  };
  return {
    name,
    connection,
    session: null as ImageDocSession | null,
    since: 0,
    open: (docId: string) => modules.openSavedDocument(docId, options),
    create: (doc: ImageDocument) => modules.openNewDocument(doc, [], { ...options, isStoredPicture: false }),
    /** The working copies, which the start screen of the editor offers. */
    keptTexts: () =>
      [...drafts.values()].flatMap(({ files }) =>
        [...files.values()].flatMap((bytes) => (bytes instanceof Uint8Array ? new TextDecoder().decode(bytes) : [])),
      ),
  };
}

/** Imports the session with a bridge of its own, and without the parts that need a browser. */
async function importFor(bridge: object) {
  // The order matters. The reset makes the import load fresh modules, and doMock affects only
  // imports that come after it. The mocks are registered globally, so computers must be started
  // one after the other, as runImageDocuments does.
  vi.resetModules();
  vi.doMock('../../../src/renderer/bridge/index.ts', async (original) => ({
    ...(await original<object>()),
    ...bridge,
  }));
  vi.doMock('../../../src/renderer/imageEditor/document/saving/tilePacks.ts', async (original) => ({
    ...(await original<object>()),
    digestOf: sha256Of,
  }));
  vi.doMock('../../../src/renderer/imageEditor/document/compositing/composeDocument.ts', () => ({
    composeDocument: () => ({ convertToBlob: async () => new Blob(['preview']) }),
  }));
  const session = await import('../../../src/renderer/imageEditor/document/session.ts');
  // The imported session keeps the replacements it was loaded with; this only stops them from
  // reaching later imports.
  vi.doUnmock('../../../src/renderer/bridge/index.ts');
  vi.doUnmock('../../../src/renderer/imageEditor/document/saving/tilePacks.ts');
  vi.doUnmock('../../../src/renderer/imageEditor/document/compositing/composeDocument.ts');
  return session;
}

export async function runImageDocuments({ seed, steps, editors, advance }: DocumentRun): Promise<string[]> {
  const random = seededRandom(seed);
  const server: Server = new Map();
  const log: string[] = [];
  const problems = new Set<string>();
  const saved = new Set<string>();
  const removed = new Set<string>();
  let [time, count, copies, nextCheck] = [0, 0, 0, 0];
  const computers = [await startComputer(server, 'desk'), await startComputer(server, 'laptop')] as const;
  type Computer = (typeof computers)[number];

  const { doc } = createNewImageDocument({ width: 100, height: 50 }, 'transparent');
  const { docId } = doc;
  // The first version is saved and closed before the random part, so both computers begin without
  // a session but with a document to open.
  const created = await computers[0].create({ ...doc, layers: [createRasterLayer('start')] });
  if (!(await settled(created.save())))
    throw new Error(`The document was not saved: ${created.state.getState().errorCode}`);
  await settled(created.close());

  async function pass(ms: number): Promise<void> {
    for (let left = ms; left > 0; left -= SLICE_MS) {
      await advance(Math.min(left, SLICE_MS));
      time += Math.min(left, SLICE_MS);
      // Working copies are hashed on another thread.
      for (let turn = 0; turn < 10; turn += 1) {
        // Advancing the timers does not wait for real work on another thread. Ten rounds of
        // hashing and yielding give such work a chance to finish within the slice.
        await sha256Of(new Uint8Array(1));
        await nextTurn();
      }
      if (time >= nextCheck) {
        nextCheck = time + FOLLOW_MS;
        // Both computers look for newer versions at the same moment. Failures are ignored, because
        // being offline is a normal part of the run.
        for (const { session } of computers) void session?.loadNewerVersion(() => false).catch(() => {});
      }
      computers.forEach(look);
    }
  }

  // Session work can depend on timers that move only through pass, so awaiting it directly could
  // hang. This keeps time moving until the work ends, and fails with the whole log after 120
  // simulated seconds.
  async function settled<Result>(work: Promise<Result>): Promise<Result> {
    let isDone = false;
    const done = work.finally(() => {
      isDone = true;
    });
    for (const end = time + PATIENCE_MS; !isDone && time < end; ) await pass(SLICE_MS);
    if (!isDone) throw new Error([...log, 'It never ended.'].join('\n'));
    return done;
  }

  /** Everything that is shown as saved must stay, and must be the server's version soon. */
  function look(computer: Computer): void {
    const { session, connection, name } = computer;
    const isSaved = session?.state.getState().status === 'saved';
    const shown = session ? namesIn(session.editor.state.getState().doc) : [];
    const stored = namesIn(server.get(session?.docId ?? '')?.doc);
    // Remembers what the user was told is saved. Layers taken away by an undo are left out, since
    // they may rightly disappear.
    if (isSaved) for (const text of shown) if (!removed.has(text)) saved.add(text);
    if (!isSaved || connection.isOffline || shown.join() === stored.join()) computer.since = time;
    // The clock restarts while the computer is offline, not saved or equal to the server. A
    // difference that begins at 40 s is reported once more than 30 s have passed, after 70 s,
    // which leaves room for two looks at the server.
    if (time - computer.since > 2 * FOLLOW_MS) problems.add(`${name} sees [${shown}] instead of [${stored}]`);
  }

  async function open(computer: Computer, id = docId): Promise<void> {
    // If opening fails, for example offline, the session stays null and the next action of this
    // computer tries again.
    computer.session = await settled(computer.open(id).catch(() => null));
  }

  async function decide(computer: Computer): Promise<void> {
    const { session, connection, name } = computer;
    if (session?.state.getState().status !== 'conflict' || connection.isOffline) return;
    if (editors === 'one') problems.add(`${name} has a conflict, although nobody else edits`);
    const isCopy = random() < 0.5;
    log.push(`  ${name}: ${isCopy ? 'saves a copy' : 'takes the other version'}`);
    let done = await settled<unknown>(isCopy ? session.saveAsCopy() : session.setAside());
    // The answer was lost, so the user saves the copy again.
    if (!done && isCopy) done = await settled(session.saveAsCopy());
    // The conflict stays open if neither attempt succeeded, and a later call decides again. Only a
    // confirmed copy raises the number that limits the documents at the end.
    if (!done) return;
    if (isCopy) copies += 1;
    await settled(session.close());
    await open(computer);
  }

  async function act(index: 0 | 1): Promise<void> {
    const computer = computers[index];
    const { session, connection, name } = computer;
    const action = pickFrom(ACTIONS as [string, ...string[]], random);
    const mayEdit = editors === 'both' || index === 0;
    log.push(`${time / 1_000} s ${name}: ${action}`);
    if (!session) await open(computer);
    else if (action === 'write' && mayEdit) {
      count += 1;
      // The counter is shared by both computers, so no two layers get the same name and each can
      // be followed through the run.
      const layer = createRasterLayer(`${name}${count}`);
      session.editor.change((each) => ({ ...each, layers: [...each.layers, layer] }));
    } else if (action === 'undo' && mayEdit) {
      // The names before and after show which layers the undo removed, whatever kind of step it
      // took back.
      const before = namesIn(session.editor.state.getState().doc);
      session.editor.undo();
      const after = namesIn(session.editor.state.getState().doc);
      for (const text of before) if (!after.includes(text)) forget(text);
    } else if (action === 'save' && mayEdit) void session.save();
    else if (action === 'close') {
      computer.session = null;
      await settled(session.close());
    } else if (action === 'reload') {
      // Changes of the last seconds are lost, but they were never shown as saved.
      await settled(session.keep());
      computer.session = null;
    } else if (action === 'offline') connection.isOffline = random() < 0.5;
    else if (action === 'online') connection.isOffline = false;
    else if (action === 'lose an answer') connection.losesAnswer = true;
    await decide(computer);
  }

  function forget(text: string): void {
    removed.add(text);
    saved.delete(text);
  }

  for (let step = 0; step < steps; step += 1) {
    await act(random() < 0.5 ? 0 : 1);
    // Half of the pauses are below one second, so actions overlap with saves that are still
    // running. The others last up to 20 s, which can be longer than the interval for looking at
    // the server.
    await pass(random() < 0.5 ? random() * 1_000 : random() * 20_000);
  }
  for (const { connection } of computers) Object.assign(connection, { isOffline: false, losesAnswer: false });
  // Goes through both computers twice, because the first may have to take over what the second
  // saved in its turn. The second decide is needed since the save just before it can itself end in
  // a conflict.
  for (const computer of [...computers, ...computers]) {
    if (!computer.session) await open(computer);
    await pass(2 * FOLLOW_MS);
    await decide(computer);
    const { session } = computer;
    if (session?.state.getState().status === 'unsaved') await settled(session.save());
    await decide(computer);
  }
  // A text also counts as kept if it is only in a working copy on one of the computers, because
  // the user can still get it back from there.
  const stored = [
    ...[...server.values()].flatMap((each) => namesIn(each.doc)),
    ...computers.flatMap((each) => each.keptTexts()),
  ];
  for (const text of saved) {
    if (!stored.some((each) => each.includes(text))) problems.add(`"${text}" was shown as saved and is lost`);
  }
  if (editors === 'one' && server.size > 1) problems.add('There is a copy, although only one computer edits.');
  // With two confirmed copies, at most three documents may exist: the original and the copies.
  // More would mean that a repeated save created another one.
  if (server.size > 1 + copies)
    problems.add(`There are ${server.size} documents, although ${copies} copies were saved`);
  for (const { session } of computers) await settled(session?.close() ?? Promise.resolve());
  // The log of actions comes along only when something went wrong, so an empty list means success.
  return problems.size > 0 ? [...log, ...problems] : [];
}

function namesIn(doc: ImageDocument | undefined): string[] {
  return (doc?.layers ?? []).map(({ name }) => name);
}
