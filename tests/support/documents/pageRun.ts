/**
 * Two people write on the same page or sheet at random, in windows that lose the connection, are closed, or are killed. Returns
 * what went wrong.
 */
import {
  createPageServer,
  type TestPageServer,
  text,
} from '../../../src/renderer/documents/pages/state/testPageServer.ts';
import { pickFrom, seededRandom } from '../seededRandom.ts';
import type { DocumentRun } from './documentRun.ts';
import { openSheetWindow, textsOf } from './sheetWindow.ts';

const LEASE_MS = 60_000;
const SLICE_MS = 1_000;
const PATIENCE_MS = 120_000;
/**
 * A window may show an old text for this long before it counts as a problem.
 */
const NOTICE_MS = 25_000;
const ACTIONS = ['write', 'write', 'write', 'undo', 'finish', 'rename', 'close', 'reload', 'list', 'offline', 'online'];

type Window = ReturnType<typeof openSheetWindow>;
type OpenWindow = (server: TestPageServer, name: string) => Window;

export const runPages = (run: DocumentRun) => runTexts(run, (server, name) => server.openWindow(name));
export const runSheets = (run: DocumentRun) => runTexts(run, openSheetWindow);

/**
 * Pages and sheets run exactly the same steps. Only openWindow differs, so both kinds of window
 * must offer the same functions.
 */
async function runTexts({ seed, steps, editors, advance }: DocumentRun, openWindow: OpenWindow): Promise<string[]> {
  const random = seededRandom(seed);
  const server = createPageServer();
  const log: string[] = [];
  const problems = new Set<string>();
  /** Texts that a window has shown as saved, except those that somebody has removed or decided against. */
  const saved = new Set<string>();
  // Kept for the whole run, because a window that hasn't caught up may still show a removed text,
  // and look() would otherwise add it to the saved ones again.
  const removed = new Set<string>();
  // The key is the window and not the person, so a reloaded window starts without the delay of the
  // one before it.
  const staleSince = new Map<Window, number>();
  let time = 0;
  let heldSince = 0;
  let holder: string | null = null;
  let count = 0;
  // Name and number of restarts form the window's name at the server: "a0" first, "a1" after a
  // reload.
  const people = ['a', 'b'].map((name) => ({ name, window: openWindow(server, `${name}0`), restarts: 0 }));
  type Person = (typeof people)[number];

  async function pass(ms: number): Promise<void> {
    for (let left = ms; left > 0; left -= SLICE_MS) {
      await advance(Math.min(left, SLICE_MS));
      time += Math.min(left, SLICE_MS);
      // Leases expire before the windows are looked at, so each look sees the server as it is at
      // the end of the slice.
      expireLease();
      people.forEach(look);
    }
  }

  // Imitates renewals: the time starts again when the holder changes or while the holding window
  // is online. It runs on if that window is offline or was replaced. If "a0" holds the lease and
  // is reloaded as "a1", nobody matches "a0" any more, and the lease ends after 60 s.
  function expireLease(): void {
    const person = people.find(({ name, restarts }) => `${name}${restarts}` === server.holder);
    if (server.holder !== holder || (person && !person.window.connection.isOffline)) heldSince = time;
    holder = server.holder;
    if (time - heldSince > LEASE_MS) server.holder = null;
  }

  function look({ name, window }: Person): void {
    const { contentSaveStatus, selectedPageId } = window.state();
    const shown = textsOf(window.detail.blocks());
    const isSaved = contentSaveStatus === 'saved' || contentSaveStatus === 'idle';
    // Without an open page, with unsaved changes or with an empty document, nothing is promised to
    // the user, so a measured delay is dropped.
    if (!selectedPageId || !isSaved || shown.length === 0) return void staleSince.delete(window);
    for (const words of shown) if (!removed.has(words)) saved.add(words);
    // The order of the texts counts too. An offline window can't know better and is treated as
    // current, so its delay begins only when it is back.
    const isCurrent = shown.join() === textsOf(server.page.content).join() || window.connection.isOffline;
    // Keeps the start of an ongoing delay. A window that is outdated from 40 s on is reported at
    // 66 s, the first full second after more than 25 s.
    const since = isCurrent ? time : (staleSince.get(window) ?? time);
    staleSince.set(window, since);
    // A window that was offline learns with its next renewal that its lease has expired.
    if (time - since > NOTICE_MS) problems.add(`${name} sees [${shown}] instead of [${textsOf(server.page.content)}]`);
  }

  /** A choice between two versions removes what only the other one contains. */
  async function decide({ name, window }: Person): Promise<void> {
    // An offline window keeps its conflict. It is asked again after a later step.
    if (window.state().contentSaveStatus !== 'conflict' || window.connection.isOffline) return;
    if (editors === 'one') problems.add(`${name} has a conflict, although nobody else edits`);
    const choice = random() < 0.5 ? 'mine' : 'theirs';
    log.push(`  ${name} keeps "${choice}"`);
    // Both versions must be read before the conflict is resolved, because resolving changes what
    // window and server contain.
    const versions = { mine: textsOf(window.detail.blocks()), theirs: textsOf(server.page.content) };
    const lost = choice === 'mine' ? versions.theirs : versions.mine;
    for (const words of lost) {
      // Texts in both versions survive either choice. With mine [x, a1] and theirs [x, b2],
      // choosing "mine" gives up only b2.
      if (versions[choice].includes(words)) continue;
      removed.add(words);
      saved.delete(words);
    }
    await settled(window.detail.resolveConflict(choice).catch(() => {}));
  }

  // Waits by moving the clock, since work that depends on timers would never end if it were simply
  // awaited. After 120 s it notes a problem and lets the run continue.
  async function settled(work: Promise<unknown>): Promise<void> {
    let isDone = false;
    void work.finally(() => {
      isDone = true;
    });
    const end = time + PATIENCE_MS;
    while (!isDone && time < end) await pass(SLICE_MS);
    if (!isDone) problems.add(`something never ended after "${log.at(-1)}"`);
  }

  async function act(index: number): Promise<void> {
    const person = people[index] as Person;
    const { window, name } = person;
    const action = pickFrom(ACTIONS as [string, ...string[]], random);
    const mayEdit = editors === 'both' || index === 0;
    log.push(`${time / 1000} s ${name}: ${action}`);
    const shown = window.detail.blocks();
    // Without an open page, every action is replaced by opening it. This isn't awaited, because
    // the next pass() has to move the clock for it.
    if (!window.state().selectedPageId) void window.detail.openPage('p');
    else if (action === 'write' && mayEdit && shown.length > 0) {
      count += 1;
      const next = [...shown, ...text(`${name}${count}`)];
      window.detail.change(() => next);
    } else if (action === 'undo' && mayEdit) {
      // People only take back their own latest text, which is recognized by the name at its start.
      const own = textsOf(shown).findLast((words) => words.startsWith(name));
      if (!own) return;
      const next = shown.filter((block) => textsOf([block])[0] !== own);
      // Has to be noted before the change, so that no later look treats the text as one that must
      // survive.
      removed.add(own);
      saved.delete(own);
      window.detail.change(() => next);
    } else if (action === 'rename' && mayEdit) window.detail.changeTitle(`Title ${count}`);
    else if (action === 'finish') void window.detail.finishEditing();
    else if (action === 'close') void window.detail.closePage();
    else if (action === 'list') void window.lists.loadPages('b');
    else if (action === 'offline') window.connection.isOffline = random() < 0.5;
    else if (action === 'online') window.connection.isOffline = false;
    else if (action === 'reload') {
      // The draft must be stored before the window is killed. The new window gets a new name, so
      // it doesn't own the lease of the old one.
      await settled(window.detail.persistDraft());
      window.kill();
      person.restarts += 1;
      person.window = openWindow(server, `${name}${person.restarts}`);
    }
  }

  for (let step = 0; step < steps; step += 1) {
    await act(random() < 0.5 ? 0 : 1);
    await pass(random() < 0.6 ? random() * 900 : random() * 15_000);
    for (const person of people) await decide(person);
  }
  // Everybody comes back, one after the other.
  for (const person of [...people, ...people]) {
    person.window.connection.isOffline = false;
    if (!person.window.state().selectedPageId) void person.window.detail.openPage('p');
    // Longer than a lease, so one that a lost window still holds has expired before this person
    // finishes. The second round lets each person meet what the other one has saved in the first.
    await pass(LEASE_MS + 10_000);
    await decide(person);
    await settled(person.window.detail.finishEditing());
    await settled(person.window.detail.closePage());
  }
  const atServer = textsOf(server.page.content);
  // The reverse isn't checked: a text at the server that no window has shown as saved is fine.
  for (const words of saved) if (!atServer.includes(words)) problems.add(`"${words}" was shown as saved and is lost`);
  return problems.size > 0 ? [...log, ...problems] : [];
}
