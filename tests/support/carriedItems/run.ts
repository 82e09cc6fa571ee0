/**
 * Carries all kinds of items from one board to another in every possible way, deletes or closes the source, and checks
 * that another computer finds everything on the target exactly once.
 */
import { randomUUID } from 'node:crypto';
import { chmod, mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { Locator, Page } from 'playwright-core';
import { ACCOUNT_SELF_DELETE_CONFIRMATION } from '../../../src/shared/constants/accountSelfDelete.ts';
import { button } from '../pageActions.ts';
import { type LocalCloud, signIn, signUp, startLocalCloud, startProgram } from '../program.ts';
import { seededRandom } from '../seededRandom.ts';
import { shareUnchangedBoard } from '../sharedBoard.ts';
import { addAllItems, findProblems, ITEM_KINDS, nodesOn, type Reader, untilComplete } from './items.ts';

const PASSWORD = 'correct horse 1';
const TEAM = 'teamproj_studio';
/**
 * addAllItems puts one item of each kind on a board, so this is also the number of nodes that
 * hasCount waits for before anything is selected and after a paste.
 */
const KIND_COUNT = Object.keys(ITEM_KINDS).length;
/** Image, PDF and image document. */
const CARDS_WITH_IMAGE = 3;

/** Mina carries the items. Jun owns the shared project, and has added everything on it and on the team's boards. */
type Place = 'own' | 'shared' | 'team';
/** In a conflict, the last one keeps her version. */
type Action = 'copy' | 'cut' | 'duplicate' | 'copy board' | 'save as new project';
/**
 * carryOut applies 'is purged', 'is closed to her' and 'gets its items back' once the items have
 * arrived, and 'stays' needs no step. The other three take effect inside carry: TRASHED_FIRST acts
 * between the copy and the paste, and the last two make carry use the source's id as the target's
 * id too.
 */
type Afterwards =
  | 'stays'
  | 'is purged'
  | 'is closed to her'
  | typeof TRASHED_FIRST
  | 'gets its items back'
  | 'is the same board'
  | 'is a deleted board of the same project';
/**
 * Rows in which she leaves or deletes her account have a shared or team target, because Jun must
 * still be able to read the result afterwards.
 */
type Mina = 'stays' | 'leaves the target' | 'deletes her account';

interface Row {
  source: Place;
  action: Action;
  target: Place;
  /** What happens to the source. */
  afterwards: Afterwards;
  /** What Mina does last. */
  mina: Mina;
}

const TRASHED_FIRST = 'was moved to the trash before the paste';
const PLACES: readonly Place[] = ['own', 'shared', 'team'];

/**
 * Builds the 95 combinations: 32 with her own project as the source, 30 with a shared one, 32 with
 * a team one, and the one that saves a new project. Copying from own to team, for example, gives
 * five rows: trashed first, stays, purged, purged and she leaves the target, stays and she deletes
 * her account.
 */
function allRows(): Row[] {
  const rows: Row[] = [];
  for (const source of PLACES) {
    const afterwards: Afterwards[] = ['stays', 'is purged', ...(source === 'own' ? [] : ['is closed to her' as const])];
    // Spread into the rows whose target is the same kind of place as the source. Whether it is
    // also the same project depends on afterwards: 'duplicate' and 'copy board' still get a
    // project of their own.
    const within = { source, target: source, mina: 'stays' } as const;
    rows.push({ ...within, action: 'cut', afterwards: 'is the same board' });
    for (const action of ['copy', 'cut'] as const) {
      rows.push({ ...within, action, afterwards: 'is a deleted board of the same project' });
      for (const target of PLACES) {
        // Only owners can copy from the trash.
        if (source === 'own') {
          rows.push({ source, action, target, afterwards: TRASHED_FIRST, mina: 'stays' });
        }
        // Only a cut takes items away from the source, so only a cut has something that an undo
        // can bring back.
        for (const one of action === 'cut' ? [...afterwards, 'gets its items back' as const] : afterwards) {
          rows.push({ source, action, target, afterwards: one, mina: 'stays' });
        }
        if (target === 'own') continue;
        rows.push({ source, action, target, afterwards: 'is purged', mina: 'leaves the target' });
        if (action === 'copy') rows.push({ source, action, target, afterwards: 'stays', mina: 'deletes her account' });
      }
    }
    if (source === 'shared') continue; // Only owners can copy a project or a board.
    rows.push({ ...within, action: 'duplicate', afterwards: 'is purged' });
    rows.push({ ...within, action: 'copy board', afterwards: 'is purged' });
  }
  rows.push({ source: 'own', action: 'save as new project', target: 'own', afterwards: 'is purged', mina: 'stays' });
  return rows;
}

/**
 * The filter of planRows is tested against this text, and the log shows the same text, so a logged
 * name can be used to pick a row. Example: "cut from own to team, the source is purged, she leaves
 * the target".
 */
function nameOfRow({ source, action, target, afterwards, mina }: Row): string {
  const end = mina === 'stays' ? '' : `, she ${mina}`;
  return `${action} from ${source} to ${target}, the source ${afterwards}${end}`;
}

/** Returns the rows in the order of the seed. */
export function planRows(seed: string, filter: RegExp): Row[] {
  // Each row draws its number before the filter is applied. A filter therefore leaves the
  // remaining rows in the same relative order as in the full run with that seed. The filter must
  // not have the g flag, because test would then continue from the previous match.
  const random = seededRandom(seed);
  const ordered = allRows().map((row) => ({ row, place: random() }));
  return ordered.sort((a, b) => a.place - b.place).flatMap(({ row }) => (filter.test(nameOfRow(row)) ? row : []));
}

interface CarriedItemsOptions {
  rows: readonly Row[];
  /** No row starts after this time. */
  endAt?: number;
  log?: (line: string) => void;
}

/**
 * Shared by all rows of a run. Items are read through laptop or jun rather than through the window
 * that carried them, so something that exists only in Mina's window does not count as arrived.
 */
interface Desks {
  cloud: LocalCloud;
  mina: Reader;
  /** Another computer of Mina. */
  laptop: Reader;
  jun: Reader;
  /** Projects with one item of each kind. Rows that need them use copies. */
  templates: Map<Place, Promise<string>>;
  folder: string;
}

/** Returns a description of each row in which items were lost or duplicated. */
export async function runCarriedItems({ rows, endAt = Infinity, log = () => {} }: CarriedItemsOptions) {
  const cloud = await startLocalCloud();
  const folder = await mkdtemp(join(tmpdir(), 'tarvexbrd-carried-'));
  // If the run was started as root, the browser runs as another user, who must be able to read the files.
  await chmod(folder, 0o755);
  const problems: string[] = [];
  const desks = await prepareDesks(cloud, folder, log);
  log('prepared');
  for (const row of rows) {
    // A row that has already started is not interrupted, so the run can end later than endAt.
    if (Date.now() > endAt) break;
    const start = Date.now();
    const task = row.mina === 'deletes her account' ? carryOutAndDeleteAccount : carryOut;
    // An exception becomes a problem of this row, so that the remaining rows still run.
    // Screenshots are taken right afterwards, before the next row changes what the windows show.
    const found = await task(desks, row).catch((error: Error) => [error.stack ?? error.message]);
    const result = found.length ? `${found.join('; ')} (${await takeScreenshots(desks)})` : 'complete';
    const name = nameOfRow(row);
    log(`${name}: ${result}, ${Math.round((Date.now() - start) / 1000)} s`);
    if (found.length) problems.push(`${name}: ${result}`);
  }
  await Promise.all([desks.mina, desks.laptop, desks.jun].map(({ program }) => program.kill()));
  await cloud.stop();
  await rm(folder, { recursive: true });
  return problems;
}

/**
 * Starts a separate program and signs it in. The address is built from the account name, so a
 * second desk for an existing account must use the same name with isNew set to false, as the
 * laptop does.
 */
async function startDesk(
  cloud: LocalCloud,
  account: string,
  { isNew, log }: { isNew: boolean; log: (line: string) => void },
): Promise<Reader> {
  const program = await startProgram({ cloud });
  const page = await program.page('main');
  page.on('console', (message) => {
    if (message.text().startsWith('[')) log(`${account}: ${message.text()}`);
  });
  await page.setViewportSize({ width: 1400, height: 900 });
  await page.emulateMedia({ reducedMotion: 'reduce' });
  const { userId } = await (isNew ? signUp : signIn)(program, {
    email: `${account}@example.com`,
    password: PASSWORD,
  });
  if (isNew) {
    // createBoard and share build the same project id from the user id, so the three places must
    // agree.
    const folder = { expectedUserId: userId, projectId: `proj_${userId}`, name: 'Work' };
    await program.invoke('project:create-catalog', folder);
  }
  return { program, userId };
}

async function prepareDesks(cloud: LocalCloud, folder: string, log: (line: string) => void): Promise<Desks> {
  const start = (account: string, isNew: boolean) => startDesk(cloud, account, { isNew, log });
  const [mina, jun] = await Promise.all([start('mina', true), start('jun', true)]);
  // This has to wait for Mina's sign-up, because the laptop signs in to the account that it
  // creates.
  const laptop = await start('mina', false);
  await cloud.sql("insert into organizations (id, name) values ('org_1', 'Studio')");
  await cloud.sql("insert into organization_members values ('org_1', $1, 'owner'), ('org_1', $2, 'editor')", [
    jun.userId,
    mina.userId,
  ]);
  await cloud.sql("insert into projects_v2 (id, org_id, scope_type, name) values ($1, 'org_1', 'team', 'Work')", [
    TEAM,
  ]);
  // createBoard refers to this folder by its fixed id when it inserts a team board.
  await cloud.sql("insert into board_folders (id, project_id, name) values ('teamfolder_1', $1, 'Main')", [TEAM]);
  return { cloud, mina, laptop, jun, templates: new Map(), folder };
}

/**
 * Fills one board per place with all items, the first time a row needs it. The template for
 * 'shared' is an ordinary project of Jun: makeSource shares the duplicate, never the template.
 */
function templateOf({ cloud, mina, jun, templates, folder }: Desks, place: Place): Promise<string> {
  const fill = async () => {
    const owner = place === 'own' ? mina : jun;
    const boardId = await createBoard(cloud, owner, place === 'team' ? 'team' : 'own');
    await openBoard(owner, boardId, { isNew: true });
    await addAllItems(owner, boardId, folder);
    return boardId;
  };
  const template = templates.get(place) ?? fill();
  // The promise is stored, not its result, and nothing is awaited between get and set. Two calls
  // for the same place therefore share one filling.
  templates.set(place, template);
  return template;
}

/**
 * The prefix of the id carries meaning: duplicate and removeMina recognize team boards by
 * 'teamboard_'. Team boards are inserted straight into the database, while others are created
 * through the signed-in program. With 'shared' it creates a plain project, which the caller has to
 * share.
 */
async function createBoard(cloud: LocalCloud, { program, userId }: Reader, place: Place): Promise<string> {
  const id = `${place === 'team' ? 'teamboard' : 'board'}_${randomUUID()}`;
  if (place === 'team') {
    await cloud.sql(
      `insert into boards (id, project_id, board_folder_id, real_project_id, name)
       values ($1, 'teamfolder_1', 'teamfolder_1', $2, $1)`,
      [id, TEAM],
    );
    // carry expects the first canvas of a project to be called cv1_ followed by the project's id
    // when it copies or deletes that canvas. An existing canvas with this id is kept.
    await cloud.sql(
      "insert into board_canvases (id, board_id, name, position) values ('cv1_' || $1, $1, '보드 1', 0) on conflict do nothing",
      [id],
    );
    return id;
  }
  const board = { id, name: id, nodes: [] } as never;
  const created = await program.invoke('board:create', { expectedUserId: userId, projectId: `proj_${userId}`, board });
  if (!created.success) throw new Error(`The board could not be created: ${JSON.stringify(created)}`);
  return id;
}

/** Shares a project of Jun with Mina. */
async function share({ cloud, jun, mina }: Desks, boardId: string): Promise<void> {
  // Sharing uses Jun's own session, so he must be signed in and own the project. Mina is then
  // joined directly in the database, without opening an invitation in her window.
  const { session } = await jun.program.invoke('auth:get-session');
  await shareUnchangedBoard(cloud, session?.access_token, { boardId, projectId: `proj_${jun.userId}` });
  await cloud.sql("select internal.join_board($1, $2, 'reviewer', $3)", [boardId, mina.userId, randomUUID()]);
}

/**
 * Gives each row a source of its own, so that purging or closing it leaves the template and the
 * other rows alone. An account that will be deleted can't duplicate Mina's template. For it, a
 * shared project is made from Jun's items and carried into its own project first; this inner call
 * asks for 'shared', so the recursion ends after one level.
 */
async function makeSource(desks: Desks, { source: place, mina }: Pick<Row, 'source' | 'mina'>): Promise<string> {
  const owner = place === 'own' ? desks.mina : desks.jun;
  if (place === 'own' && mina === 'deletes her account') {
    // The new account has no items yet.
    const shared = await makeSource(desks, { source: 'shared', mina });
    return carry(desks, { source: 'shared', action: 'copy', target: 'own', afterwards: 'stays' }, shared);
  }
  const boardId = await duplicate(owner, await templateOf(desks, place));
  if (place === 'shared') await share(desks, boardId);
  return boardId;
}

async function makeTarget(desks: Desks, place: Place): Promise<string> {
  const boardId = await createBoard(desks.cloud, place === 'shared' ? desks.jun : desks.mina, place);
  if (place === 'shared') await share(desks, boardId);
  return boardId;
}

/**
 * One random id serves as request id, title and part of the proposed board id. Callers continue
 * with the id from the answer, not with the proposed one.
 */
async function duplicate({ program, userId: expectedUserId }: Reader, sourceBoardId: string): Promise<string> {
  const requestId = randomUUID();
  const answer = await program.invoke('project:duplicate', {
    expectedUserId,
    sourceBoardId,
    requestId,
    title: requestId,
    newBoardId: `board_${requestId}`,
    team: sourceBoardId.startsWith('teamboard_'),
  });
  if (!answer.success) throw new Error(`The project could not be duplicated: ${JSON.stringify(answer)}`);
  return answer.boardId;
}

/** Opens the board of the project that contains items. */
async function openBoard(
  { program }: Reader,
  boardId: string,
  { isNew = false, canvasId }: { isNew?: boolean; canvasId?: string } = {},
): Promise<Page> {
  const page = await program.page('main');
  // Without a canvasId, the canvas with the most nodes is opened, and the lower position decides a
  // tie. If the first canvas is empty and the second has nine nodes, the second is opened. This is
  // how the reader finds items that were pasted on an added board.
  const [canvas] = await program.cloud.sql<{ id: string }>(
    'select id from board_canvases where board_id = $1 and deleted_at is null order by json_array_length(nodes_json) desc, position',
    [boardId],
  );
  const address = `#/board?id=${boardId}&canvas=${canvasId ?? canvas?.id}`;
  await page.evaluate((next) => location.assign(next), address);
  // The window has not listed a new board yet.
  if (isNew) await page.reload();
  // Callers press keys right after this, so both the canvas and its text tool must be there.
  await page.locator(`[data-board-canvas]`).waitFor();
  await button(page, '텍스트').waitFor();
  return page;
}

/** A colleague takes Mina's place, because the other rows need her. */
async function carryOutAndDeleteAccount(desks: Desks, row: Row): Promise<string[]> {
  const { cloud } = desks;
  // The random part gives each of these rows an unused address. The finally block ends the extra
  // program even if the row fails, since runCarriedItems only kills the three permanent ones.
  const mina = await startDesk(cloud, `kim-${randomUUID()}`, { isNew: true, log: () => {} });
  try {
    // The same program also plays the laptop. The result is still read elsewhere, because rows
    // with a deleted account have a shared or team target, which Jun reads.
    return await carryOut({ ...desks, mina, laptop: mina }, row);
  } finally {
    await mina.program.kill();
  }
}

async function deleteAccount({ program: { cloud, invoke }, userId }: Reader): Promise<void> {
  const request = { confirmation: ACCOUNT_SELF_DELETE_CONFIRMATION, idempotencyKey: randomUUID() };
  const answer = await invoke('auth:request-self-delete', request);
  if (!answer.ok) throw new Error(`The account could not be deleted: ${JSON.stringify(answer)}`);
  // The server waits for a minute.
  await cloud.sql("update api.account_deletions set requested_at = requested_at - interval '1 hour'");
  // The remaining rows of the user are treated like a list of problems: an empty list means that
  // the account is gone.
  const left = await untilComplete(() => cloud.sql('select id::text from auth.users where id = $1', [userId]));
  if (left.length) throw new Error('The account was not deleted.');
}

async function carryOut(desks: Desks, row: Row): Promise<string[]> {
  const { cloud, mina, jun, laptop } = desks;
  const { source, action, target, afterwards } = row;
  // An earlier row may have removed her.
  await cloud.sql("insert into organization_members values ('org_1', $1, 'editor') on conflict do nothing", [
    mina.userId,
  ]);
  const sourceId = await makeSource(desks, row);
  // Checking the source first keeps a failed preparation apart from a loss while carrying. It also
  // makes sure that the items have reached the server before they are cut or copied.
  const before = await untilComplete(() => findProblems(source === 'own' ? laptop : jun, sourceId));
  if (before.length) return before.map((problem) => `in the source, before anything was carried: ${problem}`);

  const targetId = await carry(desks, row, sourceId);
  const reader = target === 'own' ? laptop : jun;
  // One stored node is enough here. This only shows that the paste has reached the server;
  // findProblems compares the items in detail at the end.
  const isWholeOn = async (boardId: string) => (await nodesOn(cloud, boardId)).length > 0;
  const arrived = await untilComplete(async () => ((await isWholeOn(targetId)) ? [] : ['nothing arrived']));
  if (arrived.length) return arrived;

  // The cut may not have been saved before the source was deleted.
  if (action === 'cut' && targetId !== sourceId && afterwards !== TRASHED_FIRST) {
    // Waits until the server's source is empty. Rows that paste on the same board or within the
    // same project are left out because the items stay under that id, and so are rows whose source
    // is already in the trash.
    const left = await untilComplete(async () => {
      const nodes = await nodesOn(cloud, sourceId);
      return nodes.map(({ type }) => `${type} was not cut`);
    });
    if (left.length) return left;
  }
  if (afterwards === 'gets its items back') {
    // isNew is left out on purpose: a reload would clear what the window holds in memory, and the
    // undo needs the cut from this same window.
    const page = await openBoard(mina, sourceId);
    await page.keyboard.press('Control+z');
    const problems = await untilComplete(() => findProblems(source === 'own' ? laptop : jun, sourceId));
    if (problems.length) return problems.map((problem) => `in the source, after the cut was undone: ${problem}`);
  }
  // From here on the source or Mina's access goes away. These steps must follow the checks above,
  // and the target is examined only after them, so an item that still depends on the source shows
  // up as a problem.
  if (afterwards === 'is purged') await cloud.sql('delete from boards where id = $1', [sourceId]);
  if (afterwards === 'is closed to her') await removeMina(desks, sourceId);
  if (row.mina === 'leaves the target') await removeMina(desks, targetId);
  if (row.mina === 'deletes her account') await deleteAccount(mina);
  const problems = await untilComplete(() => findProblems(reader, targetId));
  if (problems.length) return problems;
  return findProblemsOnScreen(reader, targetId);
}

/** Returns the id of the project that now contains the items. */
async function carry(
  desks: Desks,
  { source, action, target, afterwards }: Omit<Row, 'mina'>,
  sourceId: string,
): Promise<string> {
  const { cloud, mina, jun } = desks;
  const owner = source === 'own' ? mina : jun;
  if (action === 'duplicate') return duplicate(owner, sourceId);
  if (action === 'save as new project') return saveAsNewProject(desks, sourceId);
  const isWithin = afterwards === 'is a deleted board of the same project';
  // Only these two cases stay in the source project. All other rows that reach this line get a
  // new, empty target.
  const targetId = isWithin || afterwards === 'is the same board' ? sourceId : await makeTarget(desks, target);
  if (action === 'copy board') {
    const { program, userId: expectedUserId } = owner;
    const answer = await program.invoke('project:copy-board-canvas', {
      expectedUserId,
      sourceBoardId: sourceId,
      canvasId: `cv1_${sourceId}`,
      targetBoardId: targetId,
      name: 'Copy',
      newCanvasId: `cv_${randomUUID()}`,
      team: source === 'team',
    });
    if (!answer.success) throw new Error(`The board could not be copied: ${JSON.stringify(answer)}`);
    return targetId;
  }
  const page = await openBoard(mina, sourceId, { isNew: true });
  const nodes = page.locator('.react-flow__node');
  // Selecting everything too early would carry only the nodes that are already drawn.
  await hasCount(nodes, KIND_COUNT);
  await page.keyboard.press('Control+a');
  await page.keyboard.press(action === 'cut' ? 'Control+x' : 'Control+c');
  if (action === 'cut') await hasCount(nodes, 0);
  // The items have left the board or been copied at this point, but are not pasted yet, so the
  // paste has to work with a source in the trash.
  if (afterwards === TRASHED_FIRST) await moveToTrash(mina, sourceId);
  if (targetId !== sourceId || isWithin) {
    await openBoard(mina, targetId, isWithin ? { canvasId: await addBoard(mina, targetId) } : {});
    // The nodes of the source must be gone from the window first. Otherwise the count after the
    // paste could be met by the old nodes, although nothing was pasted.
    await hasCount(nodes, 0);
  }
  await page.keyboard.press('Control+v');
  await hasCount(nodes, KIND_COUNT);
  await page.getByText('저장됨', { exact: true }).first().waitFor();
  // The original canvas is deleted only after the window reports the paste as saved, which leaves
  // the pasted items on the added canvas as the ones to find.
  if (isWithin) await cloud.sql('delete from board_canvases where id = $1', [`cv1_${sourceId}`]);
  return targetId;
}

async function moveToTrash({ program, userId: expectedUserId }: Reader, boardId: string): Promise<void> {
  const answer = await program.invoke('project:delete-board', { expectedUserId, boardId });
  if (!answer.success) throw new Error(`The project could not be deleted: ${JSON.stringify(answer)}`);
}

/** Adds a board to the project. */
async function addBoard({ program, userId: expectedUserId }: Reader, boardId: string): Promise<string> {
  const canvasId = `cv_${randomUUID()}`;
  const answer = await program.invoke('project:create-board-canvas', {
    expectedUserId,
    boardId,
    name: 'Next',
    canvasId,
  });
  if (!answer.success) throw new Error(`The board could not be added: ${JSON.stringify(answer)}`);
  return canvasId;
}

/** Changes the same items in two places, and keeps both versions. */
async function saveAsNewProject({ cloud, mina }: Desks, boardId: string): Promise<string> {
  const page = await openBoard(mina, boardId, { isNew: true });
  await hasCount(page.locator('.react-flow__node'), KIND_COUNT);
  // Plays the other side of the conflict: the server's copy gets all nodes at 0, 0, while the open
  // window still holds the old positions.
  const moved = (await nodesOn(cloud, boardId)).map((node) => ({ ...node, position: { x: 0, y: 0 } }));
  await cloud.sql('update board_canvases set nodes_json = $2 where board_id = $1', [boardId, JSON.stringify(moved)]);
  // The higher revision tells the window that its version is outdated. The arrow key then makes a
  // change of its own, and the button for saving as a new project is offered for the two versions.
  await cloud.sql('update boards set revision = revision + 1 where id = $1', [boardId]);
  await page.keyboard.press('Control+a');
  await page.keyboard.press('ArrowRight');
  await button(page, '새 프로젝트로 저장').click();
  // The address must name a project other than the old one; without the second condition, the
  // current address would already match.
  await page.waitForURL((url) => url.hash.includes('id=board_') && !url.hash.includes(boardId));
  // The query is inside the hash, so it is cut out by hand: '#/board?id=board_x&canvas=y' gives
  // 'id=board_x&canvas=y', and from that 'board_x'.
  return new URLSearchParams(new URL(page.url()).hash.split('?')[1]).get('id') ?? '';
}

/**
 * Waits for exactly this number, so a duplicated item fails as well as a missing one. Throwing
 * ends the row, and runCarriedItems reports the message.
 */
async function hasCount(nodes: Locator, count: number): Promise<void> {
  const problems = await untilComplete(async () => {
    const found = await nodes.count();
    return found === count ? [] : [`The board shows ${found} instead of ${count} items.`];
  });
  if (problems[0]) throw new Error(problems[0]);
}

/** Returns the messages of cards that can't show their document, and the images that can't be loaded. */
async function findProblemsOnScreen(reader: Reader, boardId: string): Promise<string[]> {
  const page = await openBoard(reader, boardId, { isNew: true });
  const nodes = page.locator('.react-flow__node');
  await hasCount(nodes, KIND_COUNT);
  return untilComplete(async () => {
    // The Korean fragments mean "delete", "is not there" and "could not", and pick out the cards
    // that show such a message.
    const texts = (await nodes.allInnerTexts()).filter((text) => /삭제|없어요|못했어요/.test(text));
    // An image that failed to load, or has not loaded yet, has a natural width of 0 and is not
    // counted. With two loaded images and no messages, the result is "the board shows 2 images".
    const images = await nodes
      .locator('img')
      .evaluateAll((all) => all.filter((image) => (image as HTMLImageElement).naturalWidth > 0).length);
    return images < CARDS_WITH_IMAGE ? [...texts, `the board shows ${images} images`] : texts;
  }, 30_000);
}

async function removeMina({ cloud, mina }: Desks, boardId: string): Promise<void> {
  const isOfTeam = boardId.startsWith('teamboard_');
  // This takes away the whole organization, not just one board, which is why carryOut adds her
  // again at the start of each row. For other projects, the memberships of this one board are
  // revoked.
  if (isOfTeam) await cloud.sql('delete from organization_members where user_id = $1', [mina.userId]);
  else await cloud.sql("update board_memberships set status = 'revoked' where board_id = $1", [boardId]);
}

async function takeScreenshots({ mina, laptop, jun }: Desks): Promise<string> {
  const paths = Object.entries({ mina, laptop, jun }).map(async ([name, { program }]) => {
    const path = join(tmpdir(), `carried-${Date.now()}-${name}.png`);
    const page = await program.page('main');
    // A window that can't be captured must not hide the problem that is being reported, so the
    // error is dropped and the path is returned anyway.
    await page.screenshot({ path, timeout: 10_000 }).catch(() => {});
    return path;
  });
  return (await Promise.all(paths)).join(', ');
}
