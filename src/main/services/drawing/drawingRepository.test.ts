import { existsSync, mkdirSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterAll, beforeEach, describe, expect, test } from 'vitest';
import type { PublicDrawingDocument } from '../../../shared/drawing/drawingDocument.ts';
import { recordOf } from '../../../shared/records/looseValues.ts';
import { localFileStorageService } from '../storage/localFileStorageService.ts';
import { createDrawingMultiPageRepository } from './drawingRepository.ts';
import type { DrawingRepository } from './repositoryContract.ts';
import { openForTest } from './testCrashes.ts';
import { BATCH, latest, newRoot, testPicture, textOverlay, writeOldDocument } from './testDocuments.ts';

const rootDir = newRoot();
let repository: DrawingRepository;
let document: PublicDrawingDocument;
beforeEach(async () => {
  rmSync(rootDir, { recursive: true, force: true });
  repository = openForTest(rootDir);
  document = await repository.create({ title: 'Plan', boardId: 'board_1', overlayJson: textOverlay('first') });
});
afterAll(() => rmSync(rootDir, { recursive: true, force: true }));

const textOf = ({ overlayJson }: { overlayJson: unknown }) => {
  const [object] = recordOf(overlayJson).objects as { text: string }[];
  return object?.text;
};
const titlesOf = ({ pages }: PublicDrawingDocument) => pages.map(({ title }) => title);
const fileOf = (...names: string[]) => join(rootDir, document.id, ...names);
/** Every file below the document's folder. */
const filesOf = () => readdirSync(fileOf(), { recursive: true }).map(String).sort();

describe('saving', () => {
  test('requires the latest version for a save, and changes nothing when it refuses one', async () => {
    const saved = await repository.save({ ...latest(document), overlayJson: textOverlay('second') });
    expect(saved).toMatchObject({ revision: 2, pageRevision: 2, boardId: 'board_1', recovered: false });
    const again = (changes: object) => repository.save({ ...latest(saved), ...changes });
    for (const [changes, code] of [
      [latest(document), 'drawing_document_revision_conflict'],
      [{ expectedRevision: 1, expectedPageRevision: null }, 'drawing_document_page_revision_required'],
      [{ title: 'a blob: title', overlayJson: textOverlay('third') }, 'drawing_document_text_unsafe'],
      [{ overlayJson: textOverlay('', { type: 'image' }) }, 'drawing_document_overlay_image_unsafe'],
      [
        { overlayJson: { objects: [{ type: 'sorn-drawing-image', sornDrawingMediaId: `media_${'0'.repeat(32)}` }] } },
        'drawing_document_media_reference_missing',
      ],
    ] as const) {
      await expect(again(changes)).rejects.toThrow(code);
    }
    const reloaded = await repository.load(document.id);
    expect(reloaded).toMatchObject({ revision: 2, pageRevision: 2 });
    expect(textOf(reloaded)).toBe('second');
  });

  test('saves pages in parallel, and lists their content in the manifest', async () => {
    const two = await repository.createPage({ ...latest(document) });
    const mark = { sornTool: 'review-pin', sornReview: { id: 'r1', number: 3 } };
    for (const [position, page] of two.pages.entries()) {
      const overlayJson = textOverlay(`page ${position}`, mark);
      await repository.savePage({ id: two.id, pageId: page.id, expectedPageRevision: 1, overlayJson });
    }
    const { revision, pages } = await repository.load(two.id);
    expect(revision).toBe(two.revision);
    expect(pages).toMatchObject([
      { revision: 2, reviewMaxNumber: 3 },
      { revision: 2, reviewMaxNumber: 3 },
    ]);
  });

  test('falls back to the previous version of a damaged manifest', async () => {
    await repository.save({ ...latest(document), title: 'Second' });
    writeFileSync(fileOf('document.json'), 'damaged');
    const recovered = await openForTest(rootDir).load(document.id);
    expect(recovered).toMatchObject({ title: 'Plan', recovered: true });
    expect(await openForTest(rootDir).hasLocalCopy(document.id)).toBe(true);
    rmSync(fileOf('document.bak.json'));
    await expect(openForTest(rootDir).load(document.id)).rejects.toThrow('drawing_document_not_found');
  });
});

describe('pages', () => {
  test('restores a deleted page to its place', async () => {
    for (const title of ['Two', 'Three']) document = await repository.createPage({ ...latest(document), title });
    const [first = '', , third = ''] = document.pages.map(({ id }) => id);
    const withoutThird = await repository.deletePage({ ...latest(document), pageId: third });
    expect(withoutThird.document.page.title).toBe('Two');
    const { document: onlyTwo } = await repository.deletePage({ ...latest(withoutThird.document), pageId: first });
    await expect(repository.deletePage({ ...latest(onlyTwo), pageId: onlyTwo.activePageId })).rejects.toThrow(
      'drawing_document_last_page_required',
    );
    const deleted = async () => (await repository.listDeletedPages({ id: document.id })).map(({ title }) => title);
    expect(new Set(await deleted())).toEqual(new Set(['Page 1', 'Three']));
    document = await repository.restorePage({ ...latest(onlyTwo), pageId: third });
    expect(await deleted()).toEqual(['Page 1']);
    expect(titlesOf(document)).toEqual(['Two', 'Three']);
    document = await repository.restorePage({ ...latest(document), pageId: first });
    expect(titlesOf(document)).toEqual(['Page 1', 'Two', 'Three']);
    expect(textOf(document)).toBe('first');
  });

  test('does not offer the empty first page of imported slides for restoring', async () => {
    const hidden = await repository.create({ title: 'Import', unsaved: true, fileImportPending: true });
    const imported = await repository.createPage({ ...latest(hidden), title: 'Plan' });
    const { document: filled } = await repository.deletePage({ ...latest(imported), pageId: hidden.activePageId });
    await repository.updateDocument({ ...latest(filled), unsaved: false });
    expect(await repository.listDeletedPages({ id: hidden.id })).toEqual([]);
    expect(titlesOf(await openForTest(rootDir).load(hidden.id))).toEqual(['Plan']);
  });

  test('adjusts a restored page to a page size that was changed after it was deleted', async () => {
    const portrait = { pageSetup: { preset: 'a4-portrait' } };
    const measure = { mmPerPx: 10 };
    document = await repository.createPage({ ...latest(document), overlayJson: textOverlay('plan'), measure });
    const pageId = document.activePageId;
    const { page: expected } = await repository.changePageSetup({
      ...latest(document),
      ...portrait,
      activePageId: pageId,
    });
    document = await repository.load(document.id, { pageId });
    document = await repository.changePageSetup({ ...latest(document), pageSetup: { preset: 'a4-landscape' } });
    const deleted = await repository.deletePage({ ...latest(document), pageId });
    const resized = await repository.changePageSetup({ ...latest(deleted.document), ...portrait });
    const { page } = await repository.restorePage({ ...latest(resized), pageId });
    const placeOf = ({ overlayJson }: typeof page) => Number(recordOf((overlayJson.objects as unknown[])[0]).top);
    expect(placeOf(page)).toBeCloseTo(placeOf(expected));
    expect(page.measure.mmPerPx).toBeCloseTo(Number(expected.measure.mmPerPx));
  });

  test('never lowers the highest review number of a page, so that no number is given twice', async () => {
    const mark = { sornTool: 'review-pin', sornReview: { id: 'r1', number: 3 } };
    document = await repository.createPage({ ...latest(document), overlayJson: textOverlay('reviewed', mark) });
    const pageId = document.activePageId;
    const highest = () => document.pages.find(({ id }) => id === pageId)?.reviewMaxNumber;
    const steps: Record<string, () => Promise<unknown>> = {
      'delete the mark': () => repository.save({ ...latest(document), pageId, overlayJson: textOverlay('no marks') }),
      reopen: async () => {
        repository = openForTest(rootDir);
      },
      'save only the page': () =>
        repository.savePage({ ...latest(document), pageId, overlayJson: textOverlay('still none') }),
      'change the paper': () =>
        repository.changePageSetup({ ...latest(document), pageSetup: { preset: 'a3-landscape' } }),
      'delete and restore the page': async () => {
        const deleted = await repository.deletePage({ ...latest(document), pageId });
        await repository.restorePage({ ...latest(deleted.document), pageId });
      },
    };
    for (const [step, run] of Object.entries(steps)) {
      await run();
      document = await repository.load(document.id, { pageId });
      expect(highest(), step).toBe(3);
    }
  });

  test('copies, reorders and counts pages', async () => {
    document = await repository.createPage({ ...latest(document), sourcePageId: document.activePageId });
    expect(titlesOf(document)).toEqual(['Page 1', 'Page 1 Copy']);
    expect(textOf(document)).toBe('first');
    const pageIds = document.pages.map(({ id }) => id).reverse();
    await expect(repository.reorderPages({ ...latest(document), pageIds: pageIds.slice(1) })).rejects.toThrow(
      'drawing_document_page_order_invalid',
    );
    expect(titlesOf(await repository.reorderPages({ ...latest(document), pageIds }))).toEqual([
      'Page 1 Copy',
      'Page 1',
    ]);
  });

  test('moves all objects when the paper size changes, and leaves no temporary files', async () => {
    document = await repository.createPage({ ...latest(document) });
    writeFileSync(fileOf('pages', `${document.activePageId}.preview.webp`), 'old paper');
    const preset = { pageSetup: { preset: 'a4-portrait' }, activePageId: document.activePageId };
    const changed = await repository.changePageSetup({ ...latest(document), ...preset });
    expect(changed).toMatchObject({
      revision: document.revision + 1,
      activePageId: document.activePageId,
      canvasHeight: 1684,
      masterPage: { revision: 2, canvasWidth: 1190 },
      recovered: false,
      previewUrl: null,
    });
    const first = await repository.load(document.id, { pageId: changed.pages[0]?.id });
    expect(recordOf((first.overlayJson.objects as unknown[])[0]).top).toBeCloseTo(435.67, 1);
    expect(JSON.parse(readFileSync(fileOf('document.bak.json'), 'utf8')).revision).toBe(document.revision);
    expect(filesOf().filter((name) => /next|page-setup|preview/.test(name))).toEqual([]);
    expect((await repository.changePageSetup({ ...latest(changed), ...preset })).revision).toBe(changed.revision);
    await expect(repository.changePageSetup({ ...latest(changed), pageSetup: { width: 5 } })).rejects.toThrow(
      'drawing_document_page_setup_invalid',
    );
  });

  test('does not shrink the pages with each paper size that is tried', async () => {
    const placeOf = ({ overlayJson }: typeof document) => {
      const { left, top, scaleX = 1 } = recordOf((overlayJson.objects as unknown[])[0]);
      return [Number(left), Number(top), Number(scaleX)].map((number) => number.toFixed(3));
    };
    const change = async (preset: string) => {
      document = await repository.changePageSetup({ ...latest(document), pageSetup: { preset } });
      return placeOf(document);
    };
    // An object above the page is then in the margin of the portrait page.
    const objects = [
      ...(document.overlayJson.objects as unknown[]),
      { type: 'i-text', id: 'above', text: 'above', left: 842, top: -50 },
    ];
    const withNote = { ...document.overlayJson, objects };
    document = await repository.save({ ...latest(document), pageId: document.activePageId, overlayJson: withNote });
    const original = placeOf(document);
    const portrait = await change('a4-portrait');
    await change('widescreen');
    expect(await change('a4-portrait')).toEqual(portrait);
    expect(await change('a4-landscape')).toEqual(original);

    // A size that is no preset, as of many imported presentations, can be chosen again as "Custom size".
    await expect(change('legacy')).rejects.toThrow('drawing_document_page_setup_invalid');
    const custom = await repository.create({ pageSetup: { width: 960, height: 720 } });
    const widescreen = await repository.changePageSetup({ ...latest(custom), pageSetup: { preset: 'widescreen' } });
    const again = await repository.changePageSetup({ ...latest(widescreen), pageSetup: { preset: 'legacy' } });
    expect(again.pageSetup).toEqual({ preset: 'legacy', width: 960, height: 720 });
  });
});

test('an imported landscape plan on a portrait page fills the landscape page', async () => {
  document = await repository.create({ pageSetup: { preset: 'a4-portrait' } });
  const page = { sourceBuffer: await testPicture('#a11'), importBatchId: BATCH };
  document = await repository.importRenderedPage({ ...latest(document), ...page });
  const before = recordOf((document.overlayJson.objects as object[])[0]);
  const request = { activePageId: document.activePageId, pageSetup: { preset: 'a4-landscape' } };
  document = await repository.changePageSetup({ ...latest(document), ...request });
  const [moved] = document.overlayJson.objects as object[];
  expect(moved).toMatchObject({ left: 842, top: 595 });
  expect(Number(recordOf(moved).scaleX) / Number(before.scaleX)).toBeCloseTo(1684 / 1190);
});

describe('images', () => {
  const image = (sornDrawingMediaId: string) => ({ type: 'sorn-drawing-image', sornDrawingMediaId });

  test('stores an image once, and writes a lost file again', async () => {
    const bytes = await testPicture('#345');
    const first = await repository.importOverlayMedia(latest(document), bytes);
    expect(first.media).toMatchObject({ mimeType: 'image/webp', width: 60, height: 40 });
    rmSync(fileOf('assets', first.media.fileName));
    const again = await repository.importOverlayMedia(latest(first.document), bytes);
    expect(again.document.revision).toBe(first.document.revision);
    const read = await repository.readOverlayMedia({ id: document.id, mediaId: first.media.id });
    expect(read.buffer).toEqual(Buffer.from(first.buffer));
  });

  test('copies every image that a document shows, also inside groups, and no others', async () => {
    const shown = await repository.importOverlayMedia(latest(document), await testPicture('#345'));
    const unused = await repository.importOverlayMedia(latest(shown.document), await testPicture('#543'));
    const group = { type: 'group', objects: [image(shown.media.id)] };
    await repository.save({ ...latest(unused.document), overlayJson: textOverlay('grouped', group) });
    const copy = await repository.cloneDocument({ cloneDocumentFromId: document.id, title: 'Copy' });
    expect(copy).toMatchObject({ title: 'Copy', boardId: null, revision: 1, overlayMedia: [shown.media] });
    expect(readdirSync(join(rootDir, copy.id, 'assets'))).toEqual([shown.media.fileName]);

    rmSync(fileOf('assets', shown.media.fileName));
    await expect(repository.cloneDocument({ cloneDocumentFromId: document.id })).rejects.toThrow();
    expect(await repository.list()).toHaveLength(2);
    await repository.cloneDocument({ cloneDocumentFromId: document.id, skipMissing: true });
  });

  test('never overwrites an existing page with a new one', async () => {
    const page = { ...latest(document), newPageId: document.activePageId, overlayJson: textOverlay('new') };
    await expect(repository.createPage(page)).rejects.toThrow('drawing_document_page_exists');
    expect(textOf(await repository.load(document.id))).toBe('first');
  });

  test.each([
    ['bytes that are no picture', Buffer.from('%PDF-1.4 plan'), 'drawing_document_source_decode_failed'],
    ['a picture of another kind', Buffer.from('GIF89a\x01\0\x01\0\0\0\0;', 'latin1'), 'drawing_document_source_'],
    ['nothing', Buffer.alloc(0), 'drawing_document_source_empty'],
    ['more than a quarter of a gigabyte', Buffer.alloc(256 * 1024 * 1024 + 1), 'drawing_document_source_safety_limit'],
  ])('leaves no incomplete page after an import of %s', async (_case, sourceBuffer, code) => {
    const before = filesOf();
    const page = { ...latest(document), sourceBuffer, importBatchId: BATCH };
    await expect(repository.importRenderedPage(page)).rejects.toThrow(code);
    expect(filesOf()).toEqual(before);
    expect((await repository.load(document.id)).revision).toBe(document.revision);
  });

  test('deletes the pages of a canceled import with only their own images', async () => {
    const [shared, own] = [await testPicture('#a11'), await testPicture('#1a1')];
    const kept = await repository.importOverlayMedia(latest(document), shared);
    const group = { type: 'group', objects: [image(kept.media.id)] };
    document = await repository.save({ ...latest(kept.document), overlayJson: textOverlay('grouped', group) });
    for (const sourceBuffer of [shared, own]) {
      const textLayer = { version: 1, runs: [[0.1, 0.1, 0.5, 0.1, '거실']] };
      const page = { sourceBuffer, importBatchId: BATCH.toUpperCase(), textLayer };
      document = await repository.importRenderedPage({ ...latest(document), ...page });
    }
    expect(recordOf((document.overlayJson.objects as unknown[])[0]).sornTextLayer).toMatchObject({ version: 1 });
    const answer = await repository.rollbackImportBatch({ ...latest(document), importBatchId: BATCH });
    expect(answer).toMatchObject({ cleanupError: null, document: { overlayMedia: [kept.media] } });
    expect(answer.rolledBackPageIds).toHaveLength(2);
    expect(readdirSync(fileOf('assets'))).toEqual([kept.media.fileName]);
    expect(readdirSync(fileOf('trash', 'pages'))).toEqual([]);
  });

  test('deletes all images of an import that is canceled before its first page', async () => {
    const kept = await repository.importOverlayMedia(latest(document), await testPicture('#a11'));
    document = await repository.save({
      ...latest(kept.document),
      overlayJson: textOverlay('plan', image(kept.media.id)),
    });
    const added = await repository.importOverlayMedia(latest(document), await testPicture('#1a1'));
    const uploadedMediaIds = [kept.media.id, added.media.id];
    const cancel = { ...latest(added.document), importBatchId: BATCH, uploadedMediaIds };
    const answer = await repository.rollbackImportBatch(cancel);
    expect(answer).toMatchObject({
      rolledBackPageIds: [],
      cleanupError: null,
      document: { overlayMedia: [kept.media] },
    });
    expect(readdirSync(fileOf('assets'))).toEqual([kept.media.fileName]);
    // The backup must not restore the images.
    writeFileSync(fileOf('document.json'), 'damaged');
    expect((await openForTest(rootDir).load(document.id)).overlayMedia).toEqual([kept.media]);
  });

  test('opens documents whose folders contain damaged or foreign files', async () => {
    const page = { sourceBuffer: await testPicture('#a11'), importBatchId: BATCH };
    await repository.importRenderedPage({ ...latest(document), ...page });
    writeFileSync(fileOf('imports', '.DS_Store'), '');
    writeFileSync(fileOf('imports', 'damaged.json'), '');
    await expect(openForTest(rootDir).load(document.id)).resolves.toBeTruthy();
    expect(readdirSync(fileOf('imports', 'damaged'))).toHaveLength(1);
  });

  test.each([
    ['damaged', (record: string) => writeFileSync(record, '')],
    ['missing', (record: string) => rmSync(record)],
  ])('opens a document if the record of a deleted page is %s, and can restore this page', async (_case, damage) => {
    const pageId = document.activePageId;
    const two = await repository.createPage({ ...latest(document) });
    const deleted = await repository.deletePage({ ...latest(two), pageId });
    damage(fileOf('trash', 'pages', pageId, 'trash.json'));
    mkdirSync(fileOf('trash', 'pages', '.stray'));
    const reopened = openForTest(rootDir);
    expect((await reopened.load(document.id)).pages).toHaveLength(1);
    expect(textOf(await reopened.restorePage({ ...latest(deleted.document), pageId }))).toBe('first');
  });
});

describe('documents of older releases', () => {
  test('converts a single-page document to one page with its image below the marks', async () => {
    await writeOldDocument(rootDir);
    const old = readFileSync(join(rootDir, 'drawing_old', 'document.json'), 'utf8');
    expect(await repository.hasLocalCopy('drawing_old')).toBe(true);
    const migrated = await repository.load('drawing_old');
    expect(migrated).toMatchObject({
      title: 'Old plan',
      revision: 7,
      activePageId: 'page_legacy',
      pageSetup: { preset: 'widescreen' },
      overlayJson: { objects: [{ type: 'sorn-drawing-image', left: 960, scaleX: 10 }, { text: 'old mark' }] },
    });
    expect(readFileSync(join(rootDir, 'drawing_old', 'document.v2.json'), 'utf8')).toBe(old);
    expect((await openForTest(rootDir).load('drawing_old')).recovered).toBe(false);
  });

  test('places the image of a single-page document where its marks are', async () => {
    await writeOldDocument(rootDir);
    const path = join(rootDir, 'drawing_old', 'document.json');
    const old = JSON.parse(readFileSync(path, 'utf8'));
    // The image of 192 x 108 pixels was shown on a canvas in half of the page's size.
    const background = { left: 100, top: 50, width: 192, height: 108, scaleX: 5, scaleY: 5 };
    writeFileSync(path, JSON.stringify({ ...old, overlayJson: { ...old.overlayJson, background } }));
    const { overlayJson } = await repository.load('drawing_old');
    expect(overlayJson.objects).toMatchObject([{ left: 580, top: 320, scaleX: 5, scaleY: 5 }, { text: 'old mark' }]);
  });

  test('repeats a migration that was interrupted while writing an image', async () => {
    await writeOldDocument(rootDir);
    const [media] = (await repository.load('drawing_old')).overlayMedia;
    rmSync(join(rootDir, 'drawing_old'), { recursive: true });
    await writeOldDocument(rootDir);
    const assets = join(rootDir, 'drawing_old', 'assets');
    mkdirSync(assets);
    writeFileSync(join(assets, media?.fileName ?? ''), 'half');
    expect((await openForTest(rootDir).load('drawing_old')).overlayMedia).toEqual([media]);
  });

  test('adds a missing master page to a document', async () => {
    const path = fileOf('document.json');
    const { masterPage: _removed, ...head } = JSON.parse(readFileSync(path, 'utf8'));
    writeFileSync(path, JSON.stringify({ ...head, schemaVersion: 3, revision: 9 }));
    rmSync(fileOf('master'), { recursive: true });
    const migrated = await openForTest(rootDir).load(document.id);
    expect(migrated).toMatchObject({ revision: 9, masterPage: { revision: 1 }, title: 'Plan' });
    expect(textOf(migrated)).toBe('first');
    expect(existsSync(fileOf('document.v3.json'))).toBe(true);
  });
});

test('lists what the user has saved, newest first, with current previews', async () => {
  await repository.create({ title: 'Draft', unsaved: true });
  const hidden = await repository.create({ title: 'Import', unsaved: true, fileImportPending: true });
  const writePreview = async (color: string) =>
    repository.writePagePreview(document.id, document.activePageId, await testPicture(color));
  writeFileSync(fileOf('preview.webp'), 'written by an older release');
  expect((await repository.summaries())[0]?.thumbnailUrl).toMatch(/preview\.webp/);
  await writePreview('#345');
  expect((await repository.summaries()).map(({ title }) => title)).toEqual(['Plan']);
  const [draft, plan] = await repository.list();
  expect([draft?.unsaved, plan?.title]).toEqual([true, 'Plan']);
  expect(plan?.thumbnailUrl).toMatch(/^file:.*preview\.webp\?v=/);
  await writePreview('#543');
  expect((await repository.list())[1]?.thumbnailUrl).not.toBe(plan?.thumbnailUrl);

  // After a crash, the last preview can be older than the page. It is then drawn again when the page is opened.
  const { pageRevision: expectedPageRevision } = await repository.load(document.id);
  const pageChange = { expectedPageRevision, overlayJson: textOverlay('sofa') };
  const { pages } = await repository.savePage({ ...latest(document), pageId: document.activePageId, ...pageChange });
  expect(pages[0]?.thumbnailUrl).toBeNull();
  expect((await repository.summaries())[0]?.thumbnailUrl).toMatch(/preview\.webp/);

  // Every page shows the master page, so its previews are old after a change of it.
  const { masterPage } = await repository.load(document.id);
  const change = { expectedMasterRevision: masterPage.revision, overlayJson: textOverlay('logo') };
  await repository.saveMaster({ ...latest(document), ...change });
  expect((await repository.load(document.id)).pages[0]?.thumbnailUrl).toBeNull();
  expect((await repository.summaries())[0]?.thumbnailUrl).toBeNull();
  await writePreview('#678');
  expect((await repository.load(document.id)).pages[0]?.thumbnailUrl).toMatch(/preview\.webp/);

  // An unfinished import of an earlier run is removed after a day.
  const head = join(rootDir, hidden.id, 'document.json');
  const old = { ...JSON.parse(readFileSync(head, 'utf8')), updatedAt: new Date(Date.now() - 90_000_000).toISOString() };
  writeFileSync(head, JSON.stringify(old));
  await repository.list();
  expect(existsSync(head)).toBe(true);
  await openForTest(rootDir).summaries();
  expect(existsSync(head)).toBe(false);
});

test('shows a new preview although a list was read while it was written', async () => {
  const previews = async () => (await repository.summaries()).map(({ thumbnailUrl }) => thumbnailUrl);
  const write = async (color: string) =>
    repository.writePagePreview(document.id, document.activePageId, await testPicture(color));
  await write('#111');
  const [old] = await previews();
  const localFiles = {
    ...localFileStorageService,
    async rename(from: string, to: string) {
      if (to.endsWith('.preview.webp')) await previews();
      return localFileStorageService.rename(from, to);
    },
  };
  repository = createDrawingMultiPageRepository({ rootDir, localFiles });
  await write('#222');
  expect(await previews()).not.toEqual([old]);
});

test('lists no removed preview although a list was read before its removal', async () => {
  const previews = async () => (await repository.summaries()).map(({ thumbnailUrl }) => thumbnailUrl);
  await repository.writePagePreview(document.id, document.activePageId, await testPicture('#111'));
  await repository.withDocument(document.id, async () => {
    expect(await previews()).not.toEqual([null]);
    rmSync(fileOf('pages', `${document.activePageId}.preview.webp`));
  });
  expect(await previews()).toEqual([null]);
});

test('moves a document to the top of the lists when one of its pages was edited', async () => {
  await repository.create({ title: 'Section' });
  await repository.savePage({ ...latest(document), pageId: document.activePageId, overlayJson: textOverlay('edited') });
  for (const rows of [await repository.list(), await repository.summaries()]) {
    expect(rows.map(({ title }) => title)).toEqual(['Plan', 'Section']);
  }
});

test('shows the image of an image document in the frame of its marks', async () => {
  const frame = { left: 100, top: 50, width: 800, height: 600, scaleX: 2, scaleY: 2 };
  const sourceDataUrl = `data:image/png;base64,${(await testPicture('#345')).toString('base64')}`;
  const around = { kind: 'image-overlay', sourceDataUrl, sourceAssetId: 'asset_1' };
  const made = await repository.create({ ...around, overlayJson: { ...textOverlay('mark'), background: frame } });
  expect(made.overlayJson.objects).toMatchObject([{ left: 900, top: 650, sornSourceImage: true }, { text: 'mark' }]);
  await expect(repository.create({ kind: 'image-overlay' })).rejects.toThrow('drawing_document_source_invalid');

  const copy = { cloneOverlayMediaFromDocumentId: made.id, overlayJson: made.overlayJson };
  expect((await repository.create(copy)).overlayMedia).toEqual(made.overlayMedia);
  expect(await repository.list()).toHaveLength(3);
});
