/**
 * Creates what the soak run works with: for every account boards and one document of each kind, and boards that both
 * accounts edit.
 */
import { randomUUID } from 'node:crypto';
import { writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import type { Page } from 'playwright-core';
import sharp from 'sharp';
import { createTeamBoard } from '../aiResults.ts';
import { inviteToBoard, signOut } from '../pageActions.ts';
import { signUp } from '../program.ts';
import { shareUnchangedBoard } from '../sharedBoard.ts';
import { type SecondAccount, secondAccountWork, signOutWork } from './accounts.ts';
import {
  carryWork,
  duplicatedBoardWork,
  duplicatedProjectWork,
  keptVersionWork,
  restoredProjectWork,
} from './carrying.ts';
import { ACCOUNT_PASSWORD, openAddress, type SoakComputer, startComputer } from './computer.ts';
import { generatedImageWork } from './generating.ts';
import { invitedAgainWork, sharingSwitchWork, undoneTextWork } from './sharing.ts';
import type { SoakCloud } from './soakCloud.ts';
import * as works from './works.ts';

const ACCOUNTS = ['mina', 'jun'] as const;
const TEAM_BOARD = 'teamboard_soak';
/**
 * These names are also the keys of the record that createDocuments returns; its return type
 * enforces that. They are the values by which `kinds` selects documents.
 */
const DOCUMENTS = ['upload', 'page', 'sheet', 'slides', 'image document', 'tour'] as const;
/**
 * Has to match the keys that prepareDesks adds when there is a second account. A name that is only
 * there, and not here, would be missing without an error if it were the only one in `kinds`.
 */
const ACCOUNT_CHANGES = [
  'signed out and in',
  'signed out of the shared board',
  'signed out of the team board',
  'second account',
];

/** How a user edits each kind of board or document, by its name in the log. */
type Works = Readonly<Record<string, works.Work>>;

/**
 * What one computer needs for its steps. The keys of `works` are the kinds from which the plan
 * picks, and each value knows how to add an entry and read it back.
 */
export interface Desk {
  computer: SoakComputer;
  userId: string;
  works: Works;
  /** Boards that both accounts edit. */
  commonBoards: readonly string[];
}

/** Documents and second accounts are only created if `kinds` contains work with them, because that takes long. */
export async function prepareDesks(
  cloud: SoakCloud,
  folder: string,
  { kinds }: { kinds?: readonly string[] | undefined },
): Promise<Desk[]> {
  // Without `kinds`, everything is wanted. With `kinds: ['board']`, neither a second account nor
  // documents are created; with `['board', 'sheet']`, the documents are, and all six of them,
  // because they are created together.
  const isWanted = (names: readonly string[]) => !kinds || names.some((name) => kinds.includes(name));
  const [mina, jun] = await Promise.all(
    ACCOUNTS.map(async (account) => {
      // Both computers are prepared at the same time, but the steps on one computer have to stay
      // in order because they share its signed-in account.
      const computer = await startComputer(cloud, account);
      // Comes before the main account, because createSecondAccount ends signed out. The sign-up in
      // createAccount then leaves the computer with its main account, which the rest of the
      // preparation needs.
      const second = isWanted(ACCOUNT_CHANGES) ? await createSecondAccount(computer) : null;
      const userId = await createAccount(computer, account);
      const boardId = `board_${account}`;
      const documents: Works = isWanted(DOCUMENTS)
        ? await createDocuments(cloud, computer, { boardId, userId, folder })
        : {};
      return { computer, second, userId, boardId, documents };
    }),
  );
  // Tells the compiler that both desks exist. ACCOUNTS has two entries, so this doesn't happen
  // unless that list is shortened.
  if (!mina || !jun) return [];
  // Both accounts have a board with this ending, but only that of mina is shared:
  // `board_mina_together`. Both desks use this one id, so that their edits meet on the same board.
  const togetherId = `${mina.boardId}_together`;
  const [board, other] = await Promise.all([mina.computer.page(), jun.computer.page()]);
  // The boards were created through the server, so the window has to reload to show them.
  await board.reload();
  await works.openBoard(board, togetherId);
  await other.evaluate(() => location.assign('#/home'));
  await inviteToBoard(board, other, { account: 'jun' });
  await createTeamBoard(cloud, { userId: mina.userId, boardId: TEAM_BOARD, name: TEAM_BOARD });
  // Makes jun an editor of the team, so that both accounts can work on the team board. The team
  // board and its owner have to be set up first.
  await cloud.sql("insert into organization_members values ('org_1', $1, 'editor')", [jun.userId]);

  // After each round, the run compares what both screens show of these boards. A board that only
  // one account can open doesn't belong here.
  const commonBoards = [togetherId, TEAM_BOARD];
  return Promise.all(
    [
      { ...mina, colleague: jun },
      { ...jun, colleague: mina },
    ].map(async ({ computer, userId, boardId, second, documents, colleague }) => {
      // The desks lend to each other: mina works on `board_jun_lent` and jun on `board_mina_lent`.
      // The user of a desk is therefore the guest on its lent board, and the colleague is the
      // owner.
      const lentId = `${colleague.boardId}_lent`;
      // The session comes from the colleague's program, because the board is shared in the name of
      // its owner.
      const { session } = await colleague.computer.program.invoke('auth:get-session');
      // The project id follows the pattern that createAccount uses, `proj_` and the account. Both
      // places have to change together.
      const lent = { boardId: lentId, projectId: `proj_${colleague.computer.account}` };
      await shareUnchangedBoard(cloud, session?.access_token, lent);
      // Text is moved from the drafts to the copies, on separate boards. Entries of the carrying
      // kinds thus don't mix with those that are typed on the main board.
      const [draftId, copiesId] = [`${boardId}_drafts`, `${boardId}_copies`];
      const template = { boardId: `${boardId}_template`, userId };
      const boards: Works = {
        board: works.boardWork(boardId),
        'shared board': works.boardWork(togetherId),
        'team board': works.boardWork(TEAM_BOARD),
        'copied text': carryWork('c', { from: draftId, to: copiesId }),
        'cut text': carryWork('x', { from: draftId, to: copiesId }),
        'text cut to the shared board': carryWork('x', { from: draftId, to: togetherId }),
        'text copied to the team board': carryWork('c', { from: draftId, to: TEAM_BOARD }),
        'text cut from the team board': carryWork('x', { from: TEAM_BOARD, to: copiesId }),
        'restored project': restoredProjectWork(template.boardId, userId),
        'duplicated project': duplicatedProjectWork(template),
        'duplicated shared project': duplicatedProjectWork(template, { isShared: true }),
        'duplicated board': duplicatedBoardWork(template),
        'version kept as a new project': keptVersionWork(template),
        'sharing switched': sharingSwitchWork(`${boardId}_switched`),
        'removed and invited again': invitedAgainWork(cloud, { boardId: lentId, userId }),
        'undo on the shared board': undoneTextWork(togetherId),
        'undo on the team board': undoneTextWork(TEAM_BOARD),
        'generated image': generatedImageWork(cloud, `${boardId}_images`),
        'generated image on the shared board': generatedImageWork(cloud, togetherId),
        'generated image on the team board': generatedImageWork(cloud, TEAM_BOARD),
        'upload on the shared board': works.uploadWork(togetherId, folder),
        'upload on the team board': works.uploadWork(TEAM_BOARD, folder),
        ...(second && {
          'signed out and in': signOutWork(boardId, second),
          'signed out of the shared board': signOutWork(togetherId, second),
          'signed out of the team board': signOutWork(TEAM_BOARD, second),
          'second account': secondAccountWork(second),
        }),
      };
      // Only here are single kinds selected. Earlier, `isWanted` only decided about whole groups,
      // so documents that were created along with a wanted one are dropped again. An unknown name
      // in `kinds` is ignored, and the plan then has fewer kinds to pick from.
      const chosen = Object.entries({ ...boards, ...documents }).filter(([kind]) => !kinds || kinds.includes(kind));
      return { computer, userId, commonBoards, works: Object.fromEntries(chosen) };
    }),
  );
}

/** Another person who uses the same computer. */
async function createSecondAccount({ account, program }: SoakComputer): Promise<SecondAccount> {
  // For the account mina this gives the name `mina-guest` and the board `board_mina_guest`. The
  // account in the name keeps the guests of the two computers apart.
  const second = { name: `${account}-guest`, boardId: `board_${account}_guest` };
  const { userId } = await signUp(program, { email: `${second.name}@example.com`, password: ACCOUNT_PASSWORD });
  await createBoards(program, { userId, projectId: `proj_${second.name}`, ids: [second.boardId] });
  // The guest has to be signed out, so that the main account can sign up in the same program.
  await signOut(program);
  return second;
}

/**
 * Signs up and stays signed in. The account must not exist yet, and its boards are created by the
 * program itself, through the session of this sign-up.
 */
async function createAccount({ program }: SoakComputer, account: string): Promise<string> {
  const { userId } = await signUp(program, { email: `${account}@example.com`, password: ACCOUNT_PASSWORD });
  // prepareDesks and createDocuments build the same ids from these endings, for example
  // `board_mina_pictures` for uploads. An ending that is removed here leaves the work that uses it
  // without its board.
  const names = ['pictures', 'together', 'drafts', 'copies', 'template', 'switched', 'lent', 'images'];
  const ids = [`board_${account}`, ...names.map((name) => `board_${account}_${name}`)];
  await createBoards(program, { userId, projectId: `proj_${account}`, ids });
  return userId;
}

/**
 * Creates the project first, because each board names it as its place. The boards follow one after
 * the other, and the first one that is refused stops the preparation.
 */
async function createBoards(
  program: SoakComputer['program'],
  { userId: expectedUserId, projectId, ids }: { userId: string; projectId: string; ids: readonly string[] },
): Promise<void> {
  await program.invoke('project:create-catalog', { expectedUserId, projectId, name: projectId });
  for (const id of ids) {
    const text = { id: 'text', type: 'textNode', position: { x: 0, y: 0 }, data: { textHtml: '<p>Oak floor</p>' } };
    // Only the template starts with a text, so that its duplicates and kept versions have
    // something to carry over. The other boards start empty.
    const board = { id, name: id, nodes: id.endsWith('_template') ? [text] : [] };
    expectSuccess(await program.invoke('board:create', { expectedUserId, projectId, board }));
  }
}

/**
 * The channels answer in two forms, with `success` or with `ok`, and either counts if it is true.
 * The answer is returned unchanged, so a call can be wrapped where its result is used. Otherwise
 * the whole answer goes into the error, which ends the preparation.
 */
function expectSuccess<Answer extends object>(answer: Answer): Answer {
  if (('success' in answer && answer.success) || ('ok' in answer && answer.ok)) return answer;
  throw new Error(`The soak run can't be prepared: ${JSON.stringify(answer)}`);
}

/** Creates one document of each kind. */
async function createDocuments(
  cloud: SoakCloud,
  computer: SoakComputer,
  { boardId, userId, folder }: { boardId: string; userId: string; folder: string },
): Promise<Record<(typeof DOCUMENTS)[number], works.Work>> {
  const { account, program } = computer;
  const page = expectSuccess(await program.invoke('pages:create', { boardId, title: 'Notes' }));
  const pageId = 'page' in page ? (page.page?.id ?? '') : '';
  // Editing is released right after creation, so that the work that opens the page later starts
  // without an edit that is still held from here. The same is done for the sheet below.
  await program.invoke('pages:release-edit', { pageId });
  // The caller chooses the id of a sheet, while the id of a page comes from the answer. The random
  // part keeps the sheets of both accounts apart.
  const sheetId = `sheet_${randomUUID()}`;
  expectSuccess(await program.invoke('sheets:create', { sheetId, boardId, snapshot: works.firstWorkbook() }));
  await program.invoke('sheets:release-edit', { sheetId });
  const slides = await program.invoke('drawing-document:create', {
    documentSpace: { kind: 'personal' },
    expectedAccountUserId: userId,
    title: 'Plan',
    boardId,
    overlayJson: { schemaVersion: 1, objects: [] },
  });
  // This answer is checked by hand and not with expectSuccess, because the check on `ok` also
  // tells the compiler that `document` exists further down.
  if (!slides.ok) throw new Error(`There are no slides: ${slides.error}`);
  // This works in the main window and the tour opens a page of its own, so they follow one after
  // the other.
  const documentId = await createImageDocument(cloud, await computer.page(), boardId, userId, folder);
  const tour = await createTour(computer, `tour-${account}`);
  return {
    upload: works.uploadWork(`${boardId}_pictures`, folder),
    page: works.pageWork(boardId, pageId),
    sheet: works.sheetWork(boardId, sheetId),
    slides: works.slideWork(boardId, slides.document.id),
    'image document': works.imageDocumentWork(boardId, documentId, userId),
    tour: works.tourWork(tour.title, tour.id),
  };
}

async function createImageDocument(
  cloud: SoakCloud,
  page: Page,
  boardId: string,
  userId: string,
  folder: string,
): Promise<string> {
  const file = join(folder, 'wall.png');
  await writeFile(
    file,
    await sharp({ create: { width: 1200, height: 900, channels: 3, background: '#d8cfc0' } })
      .png()
      .toBuffer(),
  );
  // The image editor only creates a document from a file that a user chooses. That is why this
  // goes through the window, unlike the other documents, which are created with direct calls.
  const start = page.locator('#project-home-imageEditor-start-file');
  await openAddress(page, `#/imageEditor?id=${boardId}`, start);
  // Waiting for the file chooser begins before the click. If it began afterwards, the event could
  // already be over and the wait would run into its timeout.
  const [chooser] = await Promise.all([page.waitForEvent('filechooser'), start.click()]);
  await chooser.setFiles(file);
  // The save state appears once the editor has opened the picture. Pressing the keys earlier could
  // reach a window that has nothing to save yet.
  await page.locator('[data-save-state]').waitFor();
  await page.keyboard.press('Control+s');
  // The query below needs the row on the server, so the editor first has to show that it has
  // saved.
  await page.locator('[data-save-state="saved"]').waitFor();
  // The window doesn't tell the id, so it is looked up by user. This takes the first row without
  // an order and relies on the account having no other image document at this point.
  const [document] = await cloud.sql<{ id: string }>('select id from api.image_documents where user_id = $1', [userId]);
  if (!document) throw new Error('There is no image document.');
  return document.id;
}

/** The tour is published, because only published tours have a copy in the cloud. */
async function createTour({ program }: SoakComputer, title: string): Promise<{ id: string; title: string }> {
  const page = await works.openTours(program);
  const picture = await sharp({ create: { width: 256, height: 128, channels: 3, background: '#804020' } })
    .png()
    .toBuffer();
  // This function runs inside the page, where nothing from this module can be reached. Title and
  // picture are therefore passed as arguments, the picture as base64 text that is turned back into
  // bytes there.
  const id = await page.evaluate(
    async ([title, bytes]) => {
      // Throws on a refused call and names the channel, because the error otherwise wouldn't tell
      // which of the four calls failed. The result has the type `never`, which fits any type, so
      // each caller states the shape that it expects.
      const call = async (channel: string, argument: object) => {
        const answer = (await globalThis.tarvexbrdBridge?.invoke(channel, argument)) as { success: boolean };
        if (!answer.success) throw new Error(`${channel}: ${JSON.stringify(answer)}`);
        return answer as never;
      };
      const { project }: { project: { id: string } } = await call('vr-builder:create-project', {
        title,
        persist: true,
      });
      const fileBytesOrPath = Uint8Array.from(atob(bytes), (letter) => letter.charCodeAt(0));
      const imported = { projectId: project.id, fileBytesOrPath, fileName: 'Hall.png' };
      const { scene }: { scene: { id: string } } = await call('vr-builder:import-panorama', imported);
      // The import returns the scene, and this adds it to the project under its id and to the
      // order of scenes. The configuration is saved before publishing, so that the published tour
      // contains the scene.
      const tour = { ...project, scenes: { [scene.id]: scene }, sceneOrder: [scene.id] };
      await call('vr-builder:save-config', { project: tour });
      // The title also serves as the address of the tour. It contains the account, as in
      // `tour-mina`, so the two tours don't claim the same one.
      await call('vr-builder:publish-v2-start', { projectId: project.id, slug: title, months: 1, mode: 'new' });
      return project.id;
    },
    [title, picture.toString('base64')] as const,
  );
  // The tour appears when the list is opened the next time.
  await page.close({ runBeforeUnload: true });
  return { id, title };
}
