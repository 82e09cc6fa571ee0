/**
 * Simulates one of a user's computers: a process that changes boards at random until it is killed or finished. It
 * prints every change as a line of JSON before it starts, and again with the outcome. It waits for a message before it
 * begins, and for another one before it reads the server's state at the end.
 */
import { once } from 'node:events';
import { writeSync } from 'node:fs';
import { getDb, initDb } from '../../src/main/db/index.ts';
import { projectLocalCacheRepository as copy } from '../../src/main/services/project/local/projectLocalCacheRepository.ts';
import { projectAccount } from '../../src/main/services/project/projectAccount.ts';
import { createProjectReadRepository } from '../../src/main/services/project/projectReadRepository.ts';
import { createBoardCommands } from '../../src/main/services/project/writes/boardCommands.ts';
import { createBoardCreation } from '../../src/main/services/project/writes/boardCreation.ts';
import { authRepository } from '../../src/main/supabase/auth/authRepository.ts';
import { authSessionProvider } from '../../src/main/supabase/auth/authSessionProvider.ts';
import { bindAppPaths } from '../../src/main/utils/appPaths.ts';
import type { BoardRecord } from '../../src/shared/board/records.ts';
import { boardToSupabaseRow } from '../../src/shared/board/rows/boardRemoteRow.ts';
import { saveBoardRowWithCas } from '../../src/shared/board/saving/boardSaveCas.ts';
import { codeOf } from '../../src/shared/errors/codedError.ts';
import { type Change, FOLDERS, type Work } from './boardChanges.ts';
import { pickFrom, seededRandom } from './seededRandom.ts';
import { TEST_PASSWORD } from './signedInAccount.ts';

/**
 * The name separates this computer from others on the same account: it goes into each marker and
 * into the random seed.
 */
const [userDataFolder = '', email = '', name = ''] = process.argv.slice(2);
const LANES = 4;
/**
 * Creation stops at this many boards besides the first: with 12 known boards `others` has 11 and a
 * new one is possible, with 13 it has 12 and no more are added.
 */
const WANTED_BOARDS = 12;
/**
 * Repeated entries are weights: of ten picks, about three rename, two move and five save.
 */
const KINDS = ['rename', 'rename', 'rename', 'move', 'move', 'save', 'save', 'save', 'save', 'save'] as const;

/**
 * Written synchronously to standard output, so the line is out before the next statement runs,
 * even if the process is killed right after it.
 */
const report = (change: Change) => writeSync(1, `${JSON.stringify(change)}\n`);
// Standard output carries one JSON change per line, and log messages of the services would end up
// between them.
console.log = console.warn = console.error = () => {};

const [{ first, count }]: [Work] = (await once(process, 'message')) as [Work];
/**
 * The seed contains `first`, so a computer that is started again at a later number makes other
 * choices than before.
 */
const random = seededRandom(`${name} ${first}`);
bindAppPaths({ userDataFolder, packaged: false, platform: process.platform });
await initDb();
getDb().init();
const { data, error } = await authRepository.signInWithPassword({ email, password: TEST_PASSWORD });
if (!data.session) throw error;
/**
 * Kept for the whole run, because the simulated offline periods end by setting this session again.
 */
const session = authSessionProvider.beginSessionIncarnation(data.session);

const reads = createProjectReadRepository();
const boards = createBoardCommands();
const { createBoard } = createBoardCreation();

/**
 * All lanes take their numbers from here. There is no `await` between the check against `end` and
 * the increment, so no number is used twice or skipped.
 */
let next = first;
/**
 * Exclusive: `first` 10 and `count` 5 give the markers 10 to 14.
 */
const end = first + count;
await Promise.all(Array.from({ length: LANES }, work));
// Every change has its outcome by now. The process then stays idle until the other side asks for
// the final read.
process.send?.('done');
await once(process, 'message');
// The last lane may have stopped during an offline period, and the forced read needs the session.
authSessionProvider.setCurrentSession(session);
await reads.readAllProjects({ forceRemote: true });
await getDb().save();
process.exit(0);

/**
 * One lane. A step ends an offline period with a chance of 0.97 × 0.2, about 19 percent, so a
 * period lasts around five steps, counted over all lanes.
 */
async function work(): Promise<void> {
  while (next < end) {
    const marker = `${name}-${next++}`;
    // Simulate the start or the end of an offline period.
    if (random() < 0.03) authSessionProvider.markSessionUnavailable();
    else if (random() < 0.2) authSessionProvider.setCurrentSession(session);
    // Refresh only sometimes, because a screen that has been open for a while also has outdated data.
    if (random() < 0.15) await reads.readAllProjects();
    // Comes from the local copy, so the revisions in it can be older than those on the server.
    const known = (await copy.readAllProjectsFromSqlite()).flatMap((project) => project.boards);
    await changeSomething(marker, known);
  }
}

async function changeSomething(marker: string, [board, ...others]: readonly BoardRecord[]): Promise<void> {
  if (!board || (others.length < WANTED_BOARDS && random() < 0.2)) {
    // The id follows from the marker, so it is already in the first report, even if the creation
    // never gets an answer.
    const change: Change = { marker, kind: 'create', boardId: `board_${marker}` };
    report(change);
    const record = { id: change.boardId, name: marker, nodes: [nodeOf(marker)] };
    const answer = await createBoard({ projectId: pickFrom(FOLDERS, random), board: record });
    report({ ...change, outcome: outcomeOf(answer) });
    return;
  }
  const target = pickFrom([board, ...others], random);
  // Deletions take 5 percent. The rest is split by weight, so saves make up 0.95 × 0.5, or 47.5
  // percent.
  const kind = random() < 0.05 ? 'delete' : pickFrom(KINDS, random);
  const change: Change = { marker, kind, boardId: target.id };
  report(change);
  report({ ...change, outcome: await carryOut(change, target) });
}

async function carryOut({ marker, kind, boardId }: Change, { projectId, revision }: BoardRecord) {
  // The revision that this computer last saw, not the server's current one. Only renaming and
  // moving send it.
  const seen = { boardId, expectedRevision: revision };
  if (kind === 'save') return saveBody(marker, boardId);
  if (kind === 'delete') return outcomeOf(await boards.removeBoard({ boardId }));
  const change =
    kind === 'move'
      ? { fromProjectId: projectId, toProjectId: pickFrom(FOLDERS, random) }
      : { projectId, name: marker };
  return outcomeOf(await boards.updateBoardMetadata({ ...seen, ...change }));
}

/** Saves like the renderer: based on the server's version, never on the local copy. */
async function saveBody(marker: string, boardId: string): Promise<Change['outcome']> {
  const context = projectAccount.getUserReadContext();
  const held = await reads.readBoardDetail({ boardId, forceRemote: true }).catch(() => null);
  // Nothing has been sent to save the board yet, so this change certainly didn't happen.
  if (!context || !held || 'success' in held) return 'refused';
  const { client, userId } = context;
  const { projectId = '', revision, lifecycleVersion } = held;
  // The existing nodes stay, so a saved board still carries the markers of the saves it was based
  // on.
  const nodes = [...(held.nodes as object[]), nodeOf(marker)];
  try {
    await saveBoardRowWithCas(client, {
      userId,
      boardId,
      projectId,
      expectedRevision: Number(revision),
      expectedLifecycleVersion: lifecycleVersion,
      lifecycleFenceEnabled: true,
      row: boardToSupabaseRow({ ...held, nodes }, projectId, userId),
    });
    return 'done';
  } catch (failure) {
    // An error without a code, such as a lost connection, doesn't tell whether the save arrived.
    return codeOf(failure) ? 'refused' : 'unknown';
  }
}

/**
 * Separates a change that is only in the local database (`local`) from one that the server has
 * (`done`), and a clear refusal from a failure that leaves the result open (`unknown`).
 */
function outcomeOf(answer: { success: boolean; source?: string; code?: string | null }): Change['outcome'] {
  if (answer.success) return answer.source?.startsWith('sqlite') ? 'local' : 'done';
  return answer.source === 'supabase-error' && !answer.code ? 'unknown' : 'refused';
}

function nodeOf(marker: string) {
  return { id: marker, type: 'noteNode', position: { x: 0, y: 0 }, data: {} };
}
