/** One item of each kind that a board can show, with everything that belongs to it, and the check that it is complete. */
import { createHash, randomUUID } from 'node:crypto';
import { writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import sharp from 'sharp';
import { writeDocx } from '../../../server/shared/officeFormats/docxWrite.ts';
import type { ImageDocument } from '../../../src/shared/imageEditor/imageDocument.ts';
import { newWorkbook } from '../../../src/shared/office/newWorkbook.ts';
import { button, dropFiles } from '../pageActions.ts';
import type { LocalCloud, Program } from '../program.ts';

/**
 * This text goes into the documents and cards that are created here. `problemOf` looks for it in
 * the text, page, sheet, slides and image document to tell that their content is still there.
 */
const WORDS = 'Oak floor';
const LIMIT_MS = 120_000;
/** The kinds of nodes, by the names that the report uses. */
export const ITEM_KINDS: Readonly<Record<string, string>> = {
  textNode: 'text',
  referenceNode: 'image',
  documentFileNode: 'PDF',
  imageDocNode: 'image document',
  noteNode: 'page',
  sheetNode: 'sheet',
  slideDocumentNode: 'slides',
  officeFileNode: 'office file',
  fileLinkNode: 'library file',
};

/**
 * A node as it is saved in the canvas. `type` is a key of `ITEM_KINDS`, and it decides which
 * fields `data` has, such as the ID of the document that the card shows.
 */
export interface BoardItem {
  id: string;
  type: string;
  position: { x: number; y: number };
  data: Record<string, unknown>;
}

/**
 * The signed-in program through which items are created and read. `userId` has to be the account
 * of that program, because it is sent along as the expected user.
 */
export interface Reader {
  program: Program;
  userId: string;
}

const PDF = `%PDF-1.4
1 0 obj<</Type/Catalog/Pages 2 0 R>>endobj
2 0 obj<</Type/Pages/Kids[3 0 R]/Count 1>>endobj
3 0 obj<</Type/Page/Parent 2 0 R/MediaBox[0 0 400 300]>>endobj
trailer<</Root 1 0 R>>
%%EOF`;

/** Repeats the check until it finds no problem or the time is over. */
export async function untilComplete(find: () => Promise<string[]>, limitMs = LIMIT_MS): Promise<string[]> {
  // The limit decides only whether another check starts. A check that is already running is not
  // cut off, and `find` runs at least once.
  const endAt = Date.now() + limitMs;
  for (;;) {
    // An error counts as a problem like any other, so a request that fails for a moment is tried
    // again. If it still fails at the end, its message is returned and not thrown.
    const problems = await find().catch((error: Error) => [error.message]);
    if (!problems.length || Date.now() > endAt) return problems;
    await wait(500);
  }
}

/**
 * Reads the database and not the window, so a node appears here only after it has been saved. A
 * board without a canvas gives an empty list.
 */
export async function nodesOn({ sql }: Pick<LocalCloud, 'sql'>, boardId: string): Promise<BoardItem[]> {
  const canvases = await sql<{ nodes: BoardItem[] }>(
    'select nodes_json as nodes from board_canvases where board_id = $1 and deleted_at is null',
    [boardId],
  );
  return canvases.flatMap(({ nodes }) => nodes);
}

/** Adds an item of each kind to an empty board, which must be open in the main window. */
export async function addAllItems({ program, userId }: Reader, boardId: string, folder: string): Promise<void> {
  const page = await program.page('main');
  const name = `${boardId}-photo`;
  // `map` loses the number of entries. The cast restores it, so that each of the four names below
  // is a string.
  const files = ['png', 'pdf', 'docx', 'skp'].map((extension) => join(folder, `${name}.${extension}`)) as [
    string,
    string,
    string,
    string,
  ];
  const [photo, plan, offer, model] = files;
  // The first six hex digits of the hash are the colour. The same board gets the same picture each
  // time, while another board gets different pixels unless these digits happen to agree.
  const background = `#${createHash('sha256').update(boardId).digest('hex').slice(0, 6)}`;
  await sharp({ create: { width: 300, height: 200, channels: 3, background } })
    .png()
    .toFile(photo);
  // The board ID follows as a PDF comment, which makes the bytes of the file differ between boards
  // without changing the page.
  await writeFile(plan, `${PDF}\n%${boardId}`);
  await writeFile(offer, writeDocx({ title: WORDS, blocks: [] }));
  // The file holds only the board ID as text and is no real model. It is uploaded to the library
  // below and not dropped on the board with the others.
  await writeFile(model, boardId);
  await dropFiles(page, [photo, plan, offer], { x: 600, y: 450 });
  const kindsOn = async () => (await nodesOn(program.cloud, boardId)).map(({ type }) => type);
  // The steps below read these nodes from the database, so it is not enough that the window shows
  // them. If only the image has been saved, this returns the PDF and the office file as missing.
  await expectNone(async () => {
    const kinds = await kindsOn();
    return ['referenceNode', 'documentFileNode', 'officeFileNode'].filter((kind) => !kinds.includes(kind));
  });

  await button(page, '라이브러리').first().click();
  await page.getByRole('menuitem', { name: '파일' }).click();
  // The answer has to be ready before the click on the upload button, which asks for the file.
  program.dialogs.answer('open', model);
  await button(page, '파일 업로드').first().click();
  const libraryFile = async () => {
    const [file] = await program.cloud.sql<{ id: string }>(
      'select id from api.file_library_files where board_id = $1',
      [boardId],
    );
    // An empty string means that the upload has no row yet, and the wait below goes on.
    return file?.id ?? '';
  };
  await expectNone(async () => ((await libraryFile()) ? [] : ['library file']));
  // A late save would overwrite the nodes that are added below.
  await page.getByText('저장됨', { exact: true }).first().waitFor();
  // Leaving the board ends its editing in the window. The button of the home page shows that the
  // change of page is complete.
  await page.evaluate(() => location.assign('#/home'));
  await button(page, '새 프로젝트').first().waitFor();

  // The list is written back as a whole below, so it must contain the dropped files as they were
  // last saved. Otherwise they would disappear from the board.
  const nodes = await nodesOn(program.cloud, boardId);
  // The dropped photo is used again as the picture of the page and of the image document.
  const assetId = String(nodes.find(({ type }) => type === 'referenceNode')?.data.assetId);
  const cards = await createDocuments({ program, userId }, { boardId, assetId, libraryItemId: await libraryFile() });
  // With a new revision, a late save of the window is merged instead of replacing this.
  await program.cloud.sql('update board_canvases set nodes_json = $2 where board_id = $1', [
    boardId,
    JSON.stringify([...nodes, ...cards]),
  ]);
  await program.cloud.sql('update boards set revision = revision + 1 where id = $1', [boardId]);
}

/**
 * Turns a wait that ran out of time into an error, because the steps that follow use what was
 * waited for. `find` returns the names of what is still missing.
 */
async function expectNone(find: () => Promise<string[]>): Promise<void> {
  const missing = await untilComplete(find);
  if (missing.length) throw new Error(`The items could not be created: ${missing.join(', ')}`);
}

/** Creates a document of each kind on the server, and returns the cards that show them on the board. */
export async function createDocuments(
  { program, userId: expectedUserId }: Reader,
  { boardId, assetId, libraryItemId }: { boardId: string; assetId: string; libraryItemId: string },
): Promise<BoardItem[]> {
  const image = { type: 'image', props: { url: `tarvexbrd-asset:${assetId}` } };
  const initialContent = [{ type: 'paragraph', content: [{ type: 'text', text: WORDS, styles: {} }] }, image];
  const page = accepted(await program.invoke('pages:create', { boardId, title: WORDS, initialContent })).page;
  // The prefix of the ID tells team boards from personal ones. It decides in which space the
  // slides and the image document are created. `problemOf` uses the same test, and both must
  // agree, or it would look for them in the wrong space.
  const isOfTeam = boardId.startsWith('teamboard_');
  if (isOfTeam) {
    // The colour comes from the page ID, so the uploaded picture differs from page to page, even
    // on the same board.
    const background = `#${createHash('sha256').update(page.id).digest('hex').slice(0, 6)}`;
    const photo = await sharp({ create: { width: 30, height: 20, channels: 3, background } })
      .png()
      .toBuffer();
    const upload = { pageId: page.id, bytes: new Uint8Array(photo), mimeType: 'image/png', expectedUserId };
    accepted(await program.invoke('pages:upload-image', upload));
  }
  await program.invoke('pages:release-edit', { pageId: page.id });
  // The sheet ID is chosen here and sent with the request, while the IDs of the page and the
  // slides come from the answers.
  const sheetId = `sheet_${randomUUID()}`;
  accepted(await program.invoke('sheets:create', { sheetId, boardId, snapshot: newWorkbook(WORDS, [[WORDS]]) }));
  await program.invoke('sheets:release-edit', { sheetId });
  const slides = accepted(
    await program.invoke('drawing-document:create', {
      documentSpace: isOfTeam ? { kind: 'team', boardId } : { kind: 'personal' },
      expectedAccountUserId: expectedUserId,
      title: WORDS,
      boardId,
      overlayJson: { schemaVersion: 1, objects: [] },
    }),
  ).document;
  // The same object goes into the request and into the card, so the card refers to exactly this
  // save of this document.
  const imageDocRef = { docId: randomUUID(), saveId: randomUUID() };
  accepted(
    await program.invoke('image-doc:request', {
      operation: 'create',
      expectedUserId,
      ...imageDocRef,
      ...(isOfTeam && { boardId }),
      doc: imageDocument(imageDocRef.docId, assetId),
      preview: { assetId, mimeType: 'image/png' },
    }),
  );
  const size = { width: 300, height: 200 };
  const data = { boardId, title: WORDS, label: WORDS };
  // Six of the nine kinds. The image, the PDF and the office file are already on the board,
  // because the program made their nodes from the dropped files.
  const cards: [type: string, data: object][] = [
    ['textNode', { textHtml: `<p>${WORDS}</p>` }],
    ['noteNode', { ...data, pageId: page.id }],
    ['sheetNode', { ...data, sheetId }],
    ['slideDocumentNode', { ...data, documentId: slides.id }],
    ['fileLinkNode', { v: 1, libraryItemId, libraryBoardId: boardId, fileName: 'model.skp', label: 'model.skp' }],
    ['imageDocNode', { assetId, mimeType: 'image/png', ...size, imageDocRef }],
  ];
  // Places the cards in rows of three, 360 apart, from y 500 down. Index 4 gets x 360 and y 860.
  // As each card is 300 by 200, none overlaps another.
  return cards.map(([type, fields], index) => ({
    id: `${type}_${randomUUID()}`,
    type,
    position: { x: (index % 3) * 360, y: 500 + Math.floor(index / 3) * 360 },
    style: size,
    data: { ...fields, locked: false },
  }));
}

/**
 * Requests answer with either `success` or `ok`, depending on the channel. This accepts both and
 * narrows the type to the successful answer, so callers can read `page` or `document` directly. A
 * refusal stops the setup with the whole answer in the message.
 */
function accepted<Answer extends { success: boolean } | { ok: boolean }>(
  answer: Answer,
): Extract<Answer, { success: true } | { ok: true }> {
  if ('success' in answer ? answer.success : answer.ok) return answer as never;
  throw new Error(`The items could not be created: ${JSON.stringify(answer)}`);
}

function imageDocument(docId: string, assetId: string): ImageDocument {
  const size = { width: 300, height: 200 };
  // At 300 by 200, the picture fits into a single tile of 512, so column 0 and row 0 are enough.
  // The tile takes its pixels from the photo that is already on the board.
  const tiles = [{ col: 0, row: 0, assetId, sha256: 'c'.repeat(43) }];
  // The name of the layer carries the text that `problemOf` looks for. The ID must be the same as
  // `activeLayerId` below.
  const layer = { id: 'wall', name: WORDS, visible: true, opacity: 1, blend: 'normal' } as const;
  const pixels = { ...size, tile: 512, tiles };
  return {
    docId,
    ...size,
    activeLayerId: 'wall',
    foreground: '#000000',
    background: '#ffffff',
    layers: [{ ...layer, type: 'raster', x: 0, y: 0, ...size, pixels }],
  };
}

/** Describes each item that is missing, duplicated or incomplete for the account. */
export async function findProblems(reader: Reader, boardId: string): Promise<string[]> {
  // All kinds are checked against the same reading of the board, and at the same time. An empty
  // list means that each kind is there once and passed its check.
  const nodes = await nodesOn(reader.program.cloud, boardId);
  const problems = Object.entries(ITEM_KINDS).map(async ([type, name]) => {
    // With three pages on the board, `others` has two entries and the report says "page: there 3
    // times". The content is checked only when there is exactly one.
    const [node, ...others] = nodes.filter((one) => one.type === type);
    if (!node || others.length) return `${name}: ${node ? `there ${others.length + 1} times` : 'missing'}`;
    // An error in one kind becomes its problem and does not hide the results of the others. Only
    // its first line is kept, so that a problem stays on one line.
    const problem = await problemOf(reader, boardId, node).catch((error: Error) => error.message.split('\n')[0]);
    // The empty array disappears in `flat` below, so a complete item adds nothing to the report.
    return problem ? `${name}: ${problem}` : [];
  });
  return (await Promise.all(problems)).flat();
}

/** Returns null if the account can open the item with its pictures. */
export async function problemOf(reader: Reader, boardId: string, { type, data }: BoardItem): Promise<string | null> {
  const { program, userId: expectedUserId } = reader;
  // The start of the answer is enough to tell what went wrong, and a whole document would flood
  // the report.
  const refusal = (answer: object) => JSON.stringify(answer).slice(0, 200);
  const isOfTeam = boardId.startsWith('teamboard_');
  // A card has the ID of the one document that it shows, under a name that depends on its type.
  // The text and image document cards made above have none of these.
  const documentId = [data.pageId, data.sheetId, data.documentId, data.officeFileId, data.libraryItemId].find(Boolean);
  const [document] = await program.cloud.sql('select board_id from internal.documents() where id = $1', [documentId]);
  // This comes before the document is opened, because the account may be able to open a document
  // that belongs to another board. Without a row, the check for the type decides.
  if (document && document.board_id !== boardId) return 'of another project';
  switch (type) {
    case 'textNode':
      return String(data.textHtml).includes(WORDS) ? null : 'changed';
    case 'noteNode': {
      const answer = await program.invoke('pages:get', { pageId: String(data.pageId) });
      // A successful answer is not enough: the page must also belong to this board and still
      // contain the text.
      return answer.success && answer.page?.boardId === boardId && JSON.stringify(answer.page.content).includes(WORDS)
        ? null
        : refusal(answer);
    }
    case 'sheetNode': {
      const answer = await program.invoke('sheets:get', { sheetId: String(data.sheetId) });
      return answer.success && JSON.stringify(answer.sheet).includes(WORDS) ? null : refusal(answer);
    }
    case 'slideDocumentNode': {
      const documentSpace = isOfTeam ? { kind: 'team', boardId } : { kind: 'personal' };
      const answer = await program.invoke('drawing-document:load', { documentSpace, id: String(data.documentId) });
      return answer.ok && answer.document.title.includes(WORDS) ? null : refusal(answer);
    }
    case 'officeFileNode': {
      // Being readable is enough here, and the text of the file is not compared.
      const request = { fileId: String(data.officeFileId), boardId, target: 'page' };
      const answer = await program.invoke('office-files:read', request);
      return answer.success ? null : refusal(answer);
    }
    case 'fileLinkNode': {
      // Only the number of rows matters, so the query selects no columns. A file that was removed
      // from the library counts as absent.
      const found = await program.cloud.sql(
        'select from api.file_library_files where id = $1 and board_id = $2 and removed_at is null',
        [data.libraryItemId, boardId],
      );
      return found.length ? null : 'not in the library of the project';
    }
    case 'imageDocNode': {
      // Image documents are found by the ID in the card. The board is named only for team boards,
      // as when the document was created.
      const { docId } = data.imageDocRef as { docId: string };
      const request = { operation: 'get', docId, expectedUserId, ...(isOfTeam && { boardId }) };
      const answer = await program.invoke('image-doc:request', request);
      return answer.ok && JSON.stringify(answer.result).includes(WORDS) ? null : refusal(answer);
    }
    default:
      // Image and PDF nodes end here, after the count in `findProblems` and the project check
      // above.
      return null;
  }
}
