/**
 * A designer drops a floor plan onto a board. A server response is lost, and then the program is killed. The next day
 * the plan is on the board once, on both computers. It can be opened, and one of its pages can be added as an image.
 */
import { writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { beforeAll, expect, test, vi } from 'vitest';
import { type LocalCloud, signIn, signUp } from './support/program.ts';
import { dropFiles, makeSharedFolder, openCloud, openProgram, switchToEnglish } from './support/screens.ts';

const ACCOUNT = { email: 'mina@example.com', password: 'correct horse 1' };
const PATIENCE = { timeout: 240_000, interval: 250 };
const NAME = 'Plan 한남동.pdf';

let cloud: LocalCloud;
let folder: string;
beforeAll(async () => {
  folder = await makeSharedFolder();
  cloud = await openCloud();
});

/** Creates a PDF without a cross-reference table, which PDF readers can rebuild. */
function pdfOf(titles: readonly string[]): string {
  const pages = titles.map((title, index) => {
    const content = `BT /F 48 Tf 60 300 Td (${title}) Tj ET`;
    const page = `<</Type/Page/Parent 2 0 R/MediaBox[0 0 800 400]/Contents ${5 + 2 * index} 0 R/Resources<</Font<</F 3 0 R>>>>>>`;
    return `${4 + 2 * index} 0 obj${page}endobj\n${5 + 2 * index} 0 obj<</Length ${content.length}>>stream\n${content}\nendstream endobj\n`;
  });
  const kids = titles.map((_, index) => `${4 + 2 * index} 0 R`).join(' ');
  return `%PDF-1.4
1 0 obj<</Type/Catalog/Pages 2 0 R>>endobj
2 0 obj<</Type/Pages/Kids[${kids}]/Count ${titles.length}>>endobj
3 0 obj<</Type/Font/Subtype/Type1/BaseFont/Helvetica>>endobj
${pages.join('')}trailer<</Root 1 0 R>>
%%EOF`;
}

interface SavedNode {
  type: string;
  data: { fileName?: string; previewAssetId?: string; pageCount?: number };
}

async function savedNodes(): Promise<SavedNode[]> {
  const rows = await cloud.sql<{ nodes_json: SavedNode[] }>('select nodes_json from board_canvases');
  return rows.flatMap(({ nodes_json }) => nodes_json);
}

test('adds a dropped plan exactly once despite a lost response and a crash', async () => {
  const [laptop, page] = await openProgram({ cloud });
  await signUp(laptop, ACCOUNT);
  await switchToEnglish(page);
  await page.getByRole('button', { name: 'New project' }).first().click();
  await page.locator('[data-board-canvas]').waitFor();
  await page.getByText('Saved').waitFor();

  const plan = join(folder, NAME);
  await writeFile(plan, pdfOf(['Ground floor', 'First floor']));
  await cloud.fault({ path: '/api/board-documents/upload/finalize', effect: 'drop-answer', times: 1 });
  await cloud.fault({ path: '/api/board-documents/upload/cancel', effect: 'refuse', times: 100 });
  await dropFiles(page, [plan], { x: 600, y: 450 });
  await page.getByText('Waiting for a connection').waitFor();
  await laptop.kill();
  await cloud.clearFaults();

  const [nextDay] = await openProgram({ cloud, profile: laptop.profile });
  const board = await nextDay.page('main');
  await board.getByRole('tab', { name: 'New project' }).click();
  const documents = async () => (await savedNodes()).filter(({ type }) => type === 'documentFileNode');
  const arrived = { data: { fileName: NAME, pageCount: 2, previewAssetId: expect.any(String) } };
  await vi.waitFor(async () => expect(await documents()).toMatchObject([arrived]), PATIENCE);
  expect(await cloud.sql("select 1 from api.asset_objects where file_ext = 'pdf'")).toHaveLength(1);

  const [otherComputer, elsewhere] = await openProgram({ cloud });
  await signIn(otherComputer, ACCOUNT);
  await switchToEnglish(elsewhere);
  await elsewhere.getByRole('link', { name: 'New project', exact: true }).click();
  await elsewhere.getByRole('link', { name: 'Board 1' }).click();
  const card = elsewhere.locator('.react-flow__node').filter({ hasText: NAME });
  await card.locator('img').waitFor();
  const { x = 0, y = 0 } = (await card.boundingBox()) ?? {};
  await elsewhere.mouse.dblclick(x + 30, y + 30);
  await elsewhere.getByText('1 / 2').waitFor();
  // On the last page, the button is disabled. The keys must still go to the viewer, and not to the board behind it.
  await elsewhere.getByRole('button', { name: 'Next page' }).click();
  await elsewhere.getByText('2 / 2').waitFor();
  await elsewhere.keyboard.press('ArrowLeft');
  await elsewhere.getByText('1 / 2').waitFor();
  await elsewhere.keyboard.press('ArrowRight');
  await elsewhere.getByText('2 / 2').waitFor();
  await elsewhere.getByRole('button', { name: 'Add this page to the board' }).click();
  const picture = { type: 'referenceNode', data: { fileName: 'Plan 한남동 2.png' } };
  await vi.waitFor(
    async () => expect(await savedNodes()).toContainEqual(expect.objectContaining({ type: picture.type })),
    PATIENCE,
  );
  expect((await savedNodes()).find(({ type }) => type === picture.type)).toMatchObject(picture);
});
