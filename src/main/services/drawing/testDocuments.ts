/** For tests: documents with every kind of content, and all operations that change them. */
import { mkdirSync, mkdtempSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import sharp from 'sharp';
import type { PublicDrawingDocument } from '../../../shared/drawing/drawingDocument.ts';
import type { DrawingRepository } from './repositoryContract.ts';
import { type CrashScenario, openForTest } from './testCrashes.ts';

export const BATCH = `pdfbatch_${'a'.repeat(16)}`;

export function testPicture(background: string, { width = 60, height = 40 } = {}): Promise<Buffer> {
  return sharp({ create: { width, height, channels: 3, background } })
    .png()
    .toBuffer();
}

export function textOverlay(text: string, ...others: object[]) {
  return { schemaVersion: 1, objects: [{ type: 'i-text', text, left: 10, top: 20 }, ...others], background: null };
}

export function newRoot(): string {
  return mkdtempSync(join(tmpdir(), 'drawings-'));
}

/** Returns the revisions that the next change of a document must contain. */
export function latest({ id, revision, pageRevision, masterPage }: PublicDrawingDocument) {
  return {
    id,
    expectedRevision: revision,
    expectedPageRevision: pageRevision,
    expectedMasterRevision: masterPage.revision,
  };
}

/** Creates three pages with a placed image, one page in the trash, and two imported pages. */
export async function createRichDocument(rootDir: string) {
  const repository = openForTest(rootDir);
  let document = await repository.create({ title: 'Plan', overlayJson: textOverlay('ground floor') });
  const { document: listed, media } = await repository.importOverlayMedia(latest(document), await testPicture('#345'));
  const image = { type: 'sorn-drawing-image', sornDrawingMediaId: media.id, left: 5, top: 5 };
  document = await repository.createPage({ ...latest(listed), title: 'Picture' });
  document = await repository.save({
    ...latest(document),
    pageId: document.activePageId,
    overlayJson: textOverlay('with a picture', image),
  });
  document = await repository.createPage({ ...latest(document), title: 'Deleted' });
  const deleted = await repository.deletePage({ ...latest(document), pageId: document.activePageId });
  document = await repository.createPage({ ...latest(deleted.document), title: 'Last' });
  for (const color of ['#a11', '#1a1']) {
    const page = { sourceBuffer: await testPicture(color), importBatchId: BATCH };
    document = await repository.importRenderedPage({ ...latest(document), ...page });
  }
  return { id: document.id, deletedPageId: deleted.deletedPageId };
}

/** Writes a single-page document with an image in the format of older releases. */
export async function writeOldDocument(rootDir: string, id = 'drawing_old'): Promise<void> {
  const folder = join(rootDir, id);
  mkdirSync(folder, { recursive: true });
  writeFileSync(join(folder, 'source.png'), await testPicture('#654', { width: 192, height: 108 }));
  const document = {
    schemaVersion: 2,
    id,
    title: 'Old plan',
    kind: 'image-overlay',
    sourceFile: 'source.png',
    revision: 7,
    canvasWidth: 1920,
    canvasHeight: 1080,
    overlayJson: textOverlay('old mark'),
    createdAt: '2024-01-01T00:00:00.000Z',
    updatedAt: '2024-01-02T00:00:00.000Z',
  };
  writeFileSync(join(folder, 'document.json'), JSON.stringify(document));
}

export async function crashScenarios(rootDir: string): Promise<CrashScenario[]> {
  const template = join(rootDir, 'new');
  const oldTemplate = join(rootDir, 'old');
  const { id, deletedPageId } = await createRichDocument(template);
  await writeOldDocument(oldTemplate);
  const picture = await testPicture('#77a');
  const change = (
    name: string,
    run: (repository: DrawingRepository, document: PublicDrawingDocument) => Promise<unknown>,
  ): CrashScenario => ({
    name,
    template,
    mayMix: name === 'save',
    operate: async (repository) => run(repository, await repository.load(id)),
  });
  const on = (document: PublicDrawingDocument, page: number) => ({ pageId: document.pages[page]?.id });
  return [
    change('save', (repository, document) =>
      repository.save({ ...latest(document), title: 'New title', overlayJson: textOverlay('saved') }),
    ),
    change('save page', (repository, document) =>
      repository.savePage({ ...latest(document), ...on(document, 0), overlayJson: textOverlay('saved') }),
    ),
    change('save master', (repository, document) =>
      repository.saveMaster({ ...latest(document), title: 'New title', overlayJson: textOverlay('company') }),
    ),
    change('update document', (repository, document) =>
      repository.updateDocument({ ...latest(document), title: 'New' }),
    ),
    change('create page', (repository, document) => repository.createPage({ ...latest(document), title: 'New' })),
    change('duplicate page', (repository, document) =>
      repository.createPage({ ...latest(document), sourcePageId: document.pages[1]?.id }),
    ),
    change('reorder pages', (repository, document) =>
      repository.reorderPages({ ...latest(document), pageIds: document.pages.map((page) => page.id).reverse() }),
    ),
    change('delete page', (repository, document) => repository.deletePage({ ...latest(document), ...on(document, 1) })),
    change('restore page', (repository, document) =>
      repository.restorePage({ ...latest(document), pageId: deletedPageId }),
    ),
    change('change page size', (repository, document) =>
      repository.changePageSetup({ ...latest(document), pageSetup: { preset: 'square' } }),
    ),
    change('import page', (repository, document) =>
      repository.importRenderedPage({ ...latest(document), sourceBuffer: picture, importBatchId: BATCH }),
    ),
    change('roll back import', (repository, document) =>
      repository.rollbackImportBatch({ ...latest(document), importBatchId: BATCH }),
    ),
    change('import picture', (repository, document) => repository.importOverlayMedia(latest(document), picture)),
    change('clone', (repository) => repository.cloneDocument({ cloneDocumentFromId: id, title: 'Copy' })),
    change('remove', (repository) => repository.remove(id)),
    change('create', (repository) => repository.create({ title: 'Another', overlayJson: textOverlay('new') })),
    { name: 'migrate', template: oldTemplate, operate: (repository) => repository.load('drawing_old') },
  ];
}
