/** Creates the documents for the soak run: one of each kind for every account, and a board that all accounts share. */
import { writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import type { Page } from 'playwright-core';
import sharp from 'sharp';
import { signUp } from '../program.ts';
import { carryWork, restoredProjectWork } from './carrying.ts';
import type { SoakComputer } from './computer.ts';
import { openAddress } from './computer.ts';
import type { SoakCloud } from './soakCloud.ts';
import * as works from './works.ts';

const ACCOUNT_PASSWORD = 'correct horse 1';

/** The documents by kind. */
export type Works = Readonly<Record<string, works.Work>>;

function expectSuccess<Answer extends object>(answer: Answer): Answer {
  if (('success' in answer && answer.success) || ('ok' in answer && answer.ok)) return answer;
  throw new Error(`The soak run can't be prepared: ${JSON.stringify(answer)}`);
}

export async function prepareWorks(
  cloud: SoakCloud,
  computer: SoakComputer,
  folder: string,
): Promise<{ userId: string; togetherId: string; draftId: string; works: Works }> {
  const { account, program } = computer;
  const { userId } = await signUp(program, { email: `${account}@example.com`, password: ACCOUNT_PASSWORD });
  const [projectId, boardId] = [`proj_${account}`, `board_${account}`];
  const [pictureBoardId, togetherId] = [`${boardId}_pictures`, `${boardId}_together`];
  const [draftId, copiesId, templateId] = [`${boardId}_drafts`, `${boardId}_copies`, `${boardId}_template`];
  await program.invoke('project:create-catalog', { expectedUserId: userId, projectId, name: account });
  for (const id of [boardId, pictureBoardId, togetherId, draftId, copiesId, templateId]) {
    const text = { id: 'text', type: 'textNode', position: { x: 0, y: 0 }, data: { textHtml: '<p>Oak floor</p>' } };
    const board = { id, name: id, nodes: id === templateId ? [text] : [] };
    expectSuccess(await program.invoke('board:create', { expectedUserId: userId, projectId, board }));
  }

  const page = expectSuccess(await program.invoke('pages:create', { boardId, title: 'Notes' }));
  const pageId = 'page' in page ? (page.page?.id ?? '') : '';
  await program.invoke('pages:release-edit', { pageId });
  const sheetId = crypto.randomUUID();
  expectSuccess(await program.invoke('sheets:create', { sheetId, boardId, snapshot: works.firstWorkbook() }));
  await program.invoke('sheets:release-edit', { sheetId });
  const slides = await program.invoke('drawing-document:create', {
    documentSpace: { kind: 'personal' },
    expectedAccountUserId: userId,
    title: 'Plan',
    boardId,
    overlayJson: { schemaVersion: 1, objects: [] },
  });
  if (!slides.ok) throw new Error(`There are no slides: ${slides.error}`);

  const main = await computer.page();
  const documentId = await createImageDocument(cloud, main, boardId, userId, folder);
  const tour = await createTour(computer, `tour-${account}`);
  return {
    userId,
    togetherId,
    draftId,
    works: {
      board: works.boardWork(boardId),
      upload: works.uploadWork(pictureBoardId, folder),
      page: works.pageWork(boardId, pageId),
      sheet: works.sheetWork(boardId, sheetId),
      slides: works.slideWork(boardId, slides.document.id),
      'image document': works.imageDocumentWork(boardId, documentId, userId),
      tour: works.tourWork(tour.title, tour.id),
      'copied text': carryWork('c', { from: draftId, to: copiesId }),
      'cut text': carryWork('x', { from: draftId, to: copiesId }),
      'restored project': restoredProjectWork(templateId, userId),
    },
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
  const start = page.locator('#project-home-imageEditor-start-file');
  await openAddress(page, `#/imageEditor?id=${boardId}`, start);
  const [chooser] = await Promise.all([page.waitForEvent('filechooser'), start.click()]);
  await chooser.setFiles(file);
  await page.locator('[data-save-state]').waitFor();
  await page.keyboard.press('Control+s');
  await page.locator('[data-save-state="saved"]').waitFor();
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
  const id = await page.evaluate(
    async ([title, bytes]) => {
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
      const tour = { ...project, scenes: { [scene.id]: scene }, sceneOrder: [scene.id] };
      await call('vr-builder:save-config', { project: tour });
      await call('vr-builder:publish-v2-start', { projectId: project.id, slug: title, months: 1, mode: 'new' });
      return project.id;
    },
    [title, picture.toString('base64')] as const,
  );
  // The tour appears when the list is opened the next time.
  await page.close({ runBeforeUnload: true });
  return { id, title };
}
