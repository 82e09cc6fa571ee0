/**
 * Two people use the same slides at random: they write, undo, rename, reload, lose the connection, kill the program, and
 * read the slides in the background, as thumbnails and exports do. Returns what went wrong.
 */
import { createTestServer } from '../../../src/main/services/drawing/sync/testServer.ts';
import { recordOf } from '../../../src/shared/records/looseValues.ts';
import { pickFrom, seededRandom } from '../seededRandom.ts';
import type { DocumentRun } from './documentRun.ts';
import { overlayOf, type SlideComputer, SPACE, startSlideComputer, textsOf, waitForFiles } from './slideComputer.ts';

/** The server's leases expire after this time without a renewal. */
const LEASE_MS = 30_000;
/** The time in which a save must be shown as waiting or arrive. */
const SEND_MS = 1_000;
/** The time in which a window that can't edit must show a newer version. */
const FOLLOW_MS = 15_000;
const SLICE_MS = 100;
const PATIENCE_MS = 120_000;
/**
 * Typed loosely so that the state of a missing window, which is undefined, can be looked up as
 * well. It is never found.
 */
const SAVED: readonly unknown[] = ['saved', 'recovered'];
/**
 * Repeated names act as weights: four of the 22 entries write and four read a page in the
 * background.
 */
const ACTIONS = [
  ...['write', 'write', 'write', 'write', 'undo', 'rename', 'rename', 'turn page', 'add page', 'reload', 'save'],
  ...[
    'read page',
    'read page',
    'read page',
    'read page',
    'list',
    'close',
    'disconnect',
    'connect',
    'connect',
    'kill',
    'trash',
  ],
] as const;

export async function runSlides({ seed, steps, editors, advance }: DocumentRun): Promise<string[]> {
  const random = seededRandom(seed);
  const server = createTestServer();
  // With a single editor, ben is in about half of the runs a guest whose window is read-only from
  // the start. With two editors, this draws no random number.
  const isBenGuest = editors === 'one' && random() < 0.5;
  // A restart passes the folder of the killed program, so the new one finds its files. Without a
  // folder, the computer gets a new one.
  const start = (name: string, rootDir?: string) =>
    startSlideComputer(server, name, { isReadOnly: isBenGuest && name === 'ben', ...(rootDir && { rootDir }) });
  const computers = [start('ann'), start('ben')];
  const log: string[] = [];
  // The key is the computer's name, which is also the email in the leases of the test server.
  const offlineSince = new Map<string, number>();
  /** Texts that somebody has seen as saved, and that nobody has removed. */
  const saved = new Set<string>();
  const removed = new Set<string>();
  // A set, because the same outdated view is found again at each check but should be reported
  // once.
  const outdated = new Set<string>();
  /** What each window shows although the server has a newer version, and since when. */
  const outdatedSince = new Map<string, { time: number; shown: string }>();
  let time = 0;
  let count = 0;

  const [ann] = computers as [SlideComputer, SlideComputer];
  const made = await ann.coordinator.createDocument({
    documentSpace: SPACE,
    title: 'Plan',
    overlayJson: overlayOf(['start']),
  });
  // Without the document, no step makes sense, so this ends the run instead of being listed as a
  // problem.
  if (!made.ok) throw new Error(made.error);
  const { id } = made.document;
  // Gives the new document time to reach the server before ben's computer, which has none of ann's
  // files, opens it.
  await pass(5_000);
  for (const computer of computers) await open(computer);

  // Leases are checked once, before the clock moves, and windows once, after it has moved. A
  // computer that is offline since 10 s loses its lease at the first call that begins after 40 s.
  async function pass(ms: number): Promise<void> {
    for (const { lease } of server.documents.values()) {
      const since = lease && offlineSince.get(lease.email);
      if (lease && since !== undefined && since !== null && time - since > LEASE_MS) expireLease(lease.email);
    }
    for (let left = ms; left > 0; left -= SLICE_MS) {
      await advance(Math.min(left, SLICE_MS));
      // The simulated clock must not run ahead of real file operations, otherwise deadlines would
      // pass while the disk is still working.
      await waitForFiles();
    }
    time += ms;
    for (const computer of computers) noteSaved(computer);
  }

  // Goes through all documents, because besides the original there may be copies with leases of
  // their own.
  function expireLease(email: string): void {
    for (const document of server.documents.values()) if (document.lease?.email === email) document.lease = null;
  }

  /** Everything on a canvas that is shown as saved must never get lost. */
  function noteSaved(computer: SlideComputer): void {
    const state = computer.state();
    const shown = computer.shownTexts();
    if (!state) outdatedSince.delete(computer.name);
    // While a save is running or a page is loading, nothing can be judged. The start of an
    // outdated view is kept, so a short save doesn't reset it.
    if (!state || !SAVED.includes(state.saveState) || !shown) return;
    for (const text of shown) if (!removed.has(text)) saved.add(text);
    const stored = server.documents.get(id);
    const isInCharge = stored?.lease?.email === computer.name;
    const isEditor = state.access === 'editing' && state.server?.state === 'synced';
    const isSynced = isEditor && isInCharge;
    // A window that still believes it is editing, although the server's lease isn't its own, has
    // to follow the server like a reader.
    const isReader = state.access === 'readonly' || (isEditor && !isInCharge);
    const isFollowing = isReader && !computer.connection.isOffline && !stored?.deleted;
    // An offline window, or one with changes that still wait, isn't expected to match the server,
    // so its delay is forgotten.
    if (!stored || !(isSynced || isFollowing)) return void outdatedSince.delete(computer.name);
    const expected = storedTexts(stored, state.document?.activePageId);
    // A save is on its way for a moment before the status says so.
    const isCurrent = shown.join() === expected.join();
    const before = outdatedSince.get(computer.name);
    // The delay goes on only while the window shows the same outdated texts. If it moves on to
    // other texts, even outdated ones, the time starts again.
    const since = !isCurrent && before?.shown === shown.join() ? before.time : time;
    outdatedSince.set(computer.name, { time: since, shown: shown.join() });
    // A reader may lag behind for 15 s, an editor that calls itself synced for only 1 s. A reader
    // outdated since 20 s is thus reported at the first check after 35 s.
    if (time - since <= (isFollowing ? FOLLOW_MS : SEND_MS)) return;
    const problem = `${computer.name} sees [${shown}] instead of [${expected}]`;
    if (!outdated.has(problem)) log.push(`  ${(time / 1000).toFixed(1)} s: ${problem}`);
    outdated.add(problem);
  }

  async function open(computer: SlideComputer): Promise<void> {
    // Not awaited, because loading needs the clock. The window has its session at once, so
    // session() is set even while the document is still missing.
    void computer.openWindow(id).catch(() => {});
    await pass(500);
  }

  async function act(index: number): Promise<void> {
    const computer = computers[index] as SlideComputer;
    const mayEdit = editors === 'both' || index === 0;
    const action = pickFrom(ACTIONS as unknown as ['write'], random) as (typeof ACTIONS)[number];
    const session = computer.session();
    const payload = { documentSpace: SPACE, id };
    const document = session?.store.getState().document;
    const pages = document?.pages ?? [];
    // Drawn for every action, even if it needs no page, and undefined while no pages are known.
    const page = pages[Math.floor(random() * pages.length)]?.id;
    log.push(`${(time / 1000).toFixed(1)} s ${computer.name}: ${action}`);
    // Without a window, any action is replaced by opening one. Without a loaded document, the
    // action is skipped.
    if (!session) return open(computer);
    if (!document) return;
    if (action === 'write' && mayEdit) {
      count += 1;
      const text = `${computer.name} ${count}`;
      // The canvas refuses changes while it is loading or the window isn't editing. Only a text
      // that was accepted appears in the log.
      if (computer.change((texts) => [...texts, text])) log.push(`  "${text}"`);
    } else if (action === 'undo' && mayEdit) {
      const own = computer.shownTexts()?.findLast((text) => text.startsWith(computer.name));
      // The text counts as removed only if the window accepted the change. Otherwise it is still
      // on the canvas and must survive.
      if (own && computer.change((texts) => texts.filter((text) => text !== own))) {
        removed.add(own);
        saved.delete(own);
      }
    } else if (action === 'rename' && mayEdit && session.store.getState().access === 'editing') {
      // The clock has to move before this ends, so it isn't awaited. A refusal is allowed here,
      // for example if the connection is gone.
      void session.updateDocument({ title: `Plan ${count}` }).catch(() => {});
    } else if (action === 'add page' && mayEdit && pages.length < 4 && session.store.getState().access === 'editing') {
      void session.changePages({ operation: 'create-page' } as never).catch(() => {});
    } else if (action === 'turn page' && page) void session.openPage(page);
    else if (action === 'reload') void session.reload();
    else if (action === 'save') void session.flush();
    else if (action === 'read page') void computer.coordinator.loadDocument({ ...payload, pageId: page }, 1);
    else if (action === 'list') void computer.coordinator.listDocuments({ documentSpace: SPACE });
    else if (action === 'close') void computer.closeWindow();
    else if (action === 'disconnect' && random() < 0.5) {
      computer.connection.isOffline = true;
      offlineSince.set(computer.name, time);
    } else if (action === 'connect') connect(computer);
    else if (action === 'kill' && random() < 0.3) {
      // The lease is ended at once, as if it had expired, so the new program doesn't have to wait
      // for it. The new computer takes the same place in the list, keeps name and folder, and
      // starts online, which is why its offline time is deleted.
      computer.kill();
      expireLease(computer.name);
      computers[index] = start(computer.name, computer.rootDir);
      offlineSince.delete(computer.name);
    } else if (action === 'trash' && random() < 0.3) await trashAndRestore(index);
  }

  function connect(computer: SlideComputer): void {
    // Both have to change together. With an old entry in offlineSince, pass() would take the lease
    // away from a computer that is online.
    computer.connection.isOffline = false;
    offlineSince.delete(computer.name);
  }

  /** Somebody moves the slides to the trash and restores them a little later. */
  async function trashAndRestore(index: number): Promise<void> {
    const computer = computers[index] as SlideComputer;
    await computer.closeWindow();
    const answer = await settled(
      computer.coordinator.deleteDocument({ documentSpace: SPACE, id, trash: true }, 1) as Promise<{ ok: boolean }>,
    );
    if (!answer.ok) return;
    log.push('  is in the trash');
    // Up to 40 s, so the time in the trash can be longer than a lease.
    await pass(random() * 40_000);
    // Restoring needs the server, and the computer may have been offline since before the
    // deletion.
    connect(computer);
    const restored = await settled(
      computer.coordinator.restoreFromTrash({ documentSpace: SPACE, id }) as Promise<{ ok: boolean; error?: string }>,
    );
    if (!restored.ok) log.push(`  not restored: ${restored.error}`);
  }

  // Moves the clock until the work has ended, and then passes on its result or its error. After
  // 120 s without an end it throws with the whole log, because the following steps rely on the
  // result.
  async function settled<Answer>(work: Promise<Answer>): Promise<Answer> {
    let isDone = false;
    const done = work.finally(() => {
      isDone = true;
    });
    const end = time + PATIENCE_MS;
    while (!isDone && time < end) await pass(100);
    if (!isDone) throw new Error([...log, 'It never ended.'].join('\n'));
    return done;
  }

  for (let step = 0; step < steps; step += 1) {
    await act(random() < 0.5 ? 0 : 1);
    // Half of the pauses are shorter than 0.4 s, so that actions hit saves and loads that are
    // still running. The others last up to 6 s.
    await pass(random() < 0.5 ? random() * 400 : random() * 6_000);
  }

  // Everybody comes back and looks at the slides.
  for (const computer of computers) {
    connect(computer);
    if (!computer.session()) await open(computer);
  }
  // Twice as long as a lease and four times as long as a reader may lag behind, so both windows
  // should have settled.
  await pass(60_000);
  const problems = [...outdated];
  // Collects the texts of all pages in all documents that aren't in the trash. A text that was
  // saved into a copy therefore isn't lost. It is a function because the server still changes
  // after the first use.
  const textsAtServer = () =>
    new Set(
      [...server.documents.values()].flatMap(({ pages, deleted }) =>
        deleted ? [] : [...pages.values()].flatMap(({ body }) => textsOf(recordOf(body).overlayJson)),
      ),
    );
  for (const computer of computers) {
    // A computer without a window has no state. Its save state is then undefined and is reported
    // as a problem below.
    const { server: status, saveState, document, access } = computer.state() ?? {};
    const expected = storedTexts(server.documents.get(id), document?.activePageId);
    const shown = computer.shownTexts() ?? [];
    // Edits from an offline period wait until the other window saves or closes.
    const isWaiting = access === 'locked' && shown.some((text) => !textsAtServer().has(text));
    // For a window that is editing, "saved" isn't enough: the server must have the changes too.
    if (!SAVED.includes(saveState) || (access === 'editing' && status?.state !== 'synced')) {
      problems.push(`${computer.name} ends with "${saveState}", "${access}", "${status?.state}", "${status?.error}"`);
    } else if (shown.join() !== expected.join() && !isWaiting) {
      problems.push(`${computer.name} sees [${shown}] as saved, but the server has [${expected}]`);
    }
  }
  // The first round closes both windows. In the second there is nothing left to close, so it only
  // gives the computers 20 s more to send what they have.
  for (const computer of [...computers, ...computers]) {
    await settled(computer.closeWindow());
    await pass(10_000);
  }
  // Each computer opens the slides once more while the other one is closed, so edits that waited
  // for the other window can now be sent.
  for (const computer of computers) {
    await open(computer);
    await pass(15_000);
    await settled(computer.closeWindow());
    await pass(10_000);
  }
  const atServer = textsAtServer();
  for (const text of saved) if (!atServer.has(text)) problems.push(`"${text}" was shown as saved and is lost`);
  const titles = [...server.documents.values()].map(({ manifest }) => String(manifest.title));
  // With a single editor there is nobody to conflict with, so a second document at the server is
  // wrong even if no text is lost.
  if (editors === 'one' && titles.length > 1) problems.push(`copies although only one person edited: ${titles}`);
  return problems.length > 0 ? [...log, ...problems] : [];
}

type StoredDocument = ReturnType<ReturnType<typeof createTestServer>['documents']['get']>;

/**
 * An unknown document or page gives an empty list, so callers can pass on what a closed window
 * returns.
 */
function storedTexts(document: StoredDocument, pageId: string | undefined): string[] {
  return textsOf(recordOf(document?.pages.get(String(pageId))?.body).overlayJson);
}
