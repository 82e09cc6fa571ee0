/*
 * Checks that the normalizers for manifests, pages, master pages and media turn loose input into
 * one stable stored form, or reject it with a specific error code. Small valid fixtures are spread
 * into each case and changed in one place, so a failure points to that change. The later tests
 * cover the objects on the default master page and the placement of images. The last test feeds
 * random damaged records through the normalizers twice and expects the second pass to change
 * nothing.
 */
import * as fc from 'fast-check';
import { expect, test } from 'vitest';
import { createDefaultMasterPage } from './defaultMasterPage.ts';
import { createFramedSourceImageDescriptor, createSourceImageDescriptor } from './drawingImageObject.ts';
import { normalizeManifest, pageSummary } from './drawingManifest.ts';
import { normalizeMasterPage, normalizePage } from './drawingPages.ts';
import { normalizeMultiPageMedia } from './overlayMedia.ts';
import { normalizePageSetup } from './pageSetup.ts';

/**
 * Fixed, so that results with timestamps can be compared exactly.
 */
const now = '2026-02-03T04:05:06.789Z';
/**
 * Valid, but not yet in stored form: upper-case id, type and extension, and a width above the
 * maximum of 16,384.
 */
const media = { id: `MEDIA_${'A1'.repeat(16)}`, mimeType: 'IMAGE/JPEG', extension: 'JPG', width: 20_000, height: 2000 };
const head = { id: 'drawing_1', pages: [{ id: 'page_1' }] };
const page = { id: 'page_1', documentId: 'drawing_1' };
/**
 * Starts at revision 4 and unsaved, which the test of new versions relies on.
 */
const manifest = normalizeManifest({ ...head, boardId: 'board_1', unsaved: true, revision: 4 }, { now });

// The orders 1, '3' and 5 become 0, 1 and 2. The text '3' has to count as a number, or `page_b`
// would be sorted first. Default titles follow the new position, so `page_a` becomes "Page 1".
test('pages are sorted and numbered without gaps', () => {
  const pages = [
    { id: 'page_c', order: 5, title: 'Last' },
    { id: 'page_a', order: 1 },
    { id: 'page_b', order: '3' },
  ];
  const summaries = normalizeManifest({ ...head, pages }).pages;
  expect(summaries.map(({ id, order, title }) => [id, order, title])).toEqual([
    ['page_a', 0, 'Page 1'],
    ['page_b', 1, 'Page 2'],
    ['page_c', 2, 'Last'],
  ]);
});

// Each change breaks one rule. The ids `page_a` and `page_A` differ only in case and count as
// duplicates. The list of 501 pages must stay longer than `MAX_SLIDES`. An image of 8000 by 6000
// is rejected although each side is below the maximum edge, whereas 16,384 by 2000 passes in the
// next test.
test.each([
  [{ pages: [] }, 'drawing_document_pages_invalid'],
  [{ pages: Array.from({ length: 501 }, (_, index) => ({ id: `page_${index}` })) }, 'drawing_document_pages_invalid'],
  [{ pages: [{ id: 'page_a' }, { id: 'page_A' }] }, 'drawing_document_page_duplicate'],
  [{ pages: [{ id: '../page_a' }] }, 'drawing_document_page_id_invalid'],
  [{ pages: [{ id: 'page_a', importBatchId: 'other' }] }, 'drawing_document_import_batch_id_invalid'],
  [{ overlayMedia: {} }, 'drawing_document_media_limit_exceeded'],
  [{ overlayMedia: [media, media] }, 'drawing_document_media_manifest_duplicate'],
  [{ overlayMedia: [{ ...media, extension: 'jpeg' }] }, 'drawing_document_media_type_invalid'],
  [{ overlayMedia: [{ ...media, width: 8000, height: 6000 }] }, 'drawing_document_media_dimensions_invalid'],
  [{ title: 'a blob: title' }, 'drawing_document_text_unsafe'],
  [{ id: 'drawing_/..' }, 'drawing_document_id_invalid'],
])('a manifest with %j is rejected', (change, code) => {
  expect(() => normalizeManifest({ ...head, ...change })).toThrow(code);
});

test('an image is returned in its stored form', () => {
  const id = `media_${'a1'.repeat(16)}`;
  expect(normalizeMultiPageMedia([media])).toEqual([
    { id, fileName: `${id}.jpg`, mimeType: 'image/jpeg', extension: 'jpg', width: 16_384, height: 2000 },
  ]);
});

test('a new version keeps fields that the change does not contain', () => {
  // Changes a nested value, so that the comparison below also proves that the page chrome comes
  // from the previous version and not from the defaults.
  const chrome = { ...manifest.pageChrome, pageNumber: { ...manifest.pageChrome.pageNumber, enabled: false } };
  const previous = { ...manifest, pageChrome: chrome };
  const next = normalizeManifest(
    { title: 'New', boardId: 'other', revision: 90 },
    { previous, incrementRevision: true, now },
  );
  // The sent revision 90 is ignored and the previous 4 is incremented to 5. The board can't be
  // changed either: it is read from the previous version whenever there is one.
  expect(next).toEqual({ ...previous, title: 'New', revision: 5 });
  // Saving ends the unsaved state, and a pending import is dropped with it even though the change
  // asks for it. The keys are checked because `toEqual` treats a missing key and an undefined
  // value as equal.
  const saved = normalizeManifest({ unsaved: false, fileImportPending: true }, { previous });
  expect(Object.keys(saved)).not.toContain('unsaved');
  expect(Object.keys(saved)).not.toContain('fileImportPending');
});

test('records from files and servers must contain their version', () => {
  const options = { requireSchemaVersion: true };
  // A version written as text is accepted, but is returned as the number 4.
  expect(normalizeManifest({ ...head, schemaVersion: '4' }, options).schemaVersion).toBe(4);
  expect(() => normalizeManifest(head, options)).toThrow('drawing_document_schema_unsupported');
  expect(() => normalizePage({ ...page, schemaVersion: 4 }, options)).toThrow(
    'drawing_document_page_schema_unsupported',
  );
  // This page also has an id that no master page may have. The expected code shows that the
  // version is checked first.
  expect(() => normalizeMasterPage(page, options)).toThrow('drawing_document_master_schema_unsupported');
});

test('a page has the size of its document and keeps its import batch', () => {
  // The width 800 is discarded in favor of the default page size, and the batch id is stored in
  // lower case.
  const first = normalizePage({ ...page, canvasWidth: 800, importBatchId: `PDFBATCH_${'a'.repeat(16)}` });
  expect(first).toMatchObject({ canvasWidth: 1684, canvasHeight: 1190, importBatchId: `pdfbatch_${'a'.repeat(16)}` });
  const next = normalizePage(
    { title: 'New', revision: 2 },
    { previous: { ...first, revision: 7 }, incrementRevision: true },
  );
  expect(next).toMatchObject({ revision: 8, importBatchId: first.importBatchId, createdAt: first.createdAt });
  // Without a previous version there is nothing to increment, so the revision starts at 1.
  expect(normalizePage(page, { incrementRevision: true, now })).toMatchObject({ revision: 1, updatedAt: now });
  // The entry takes its highest review number from the pin on the page. No previous entry is
  // passed, so the result is the larger of 3 and 0.
  const objects = [{ sornTool: 'review-pin', sornReview: { id: 'r', number: 3 } }];
  expect(pageSummary({ ...first, overlayJson: { objects } }, 4)).toMatchObject({ order: 4, reviewMaxNumber: 3 });
});

test('the default master page contains a hidden title and page number', () => {
  const pageSetup = normalizePageSetup({ preset: 'widescreen' });
  const master = createDefaultMasterPage({
    documentId: 'drawing_1',
    pageSetup,
    pageChrome: { title: { source: 'page' } },
    now,
  });
  expect(master).toMatchObject({ id: 'master', revision: 1, createdAt: now, canvasBackground: { preset: 'none' } });
  // The title is anchored at its top left corner and the number at its bottom right corner, so
  // longer text grows towards the inside of the page.
  expect(master.overlayJson.objects).toMatchObject([
    { id: 'master_page-title', left: 48, top: 42, originX: 'left', originY: 'top', visible: false },
    { id: 'master_page-number', left: 1872, top: 1042, originX: 'right', originY: 'bottom', visible: false },
  ]);
  expect(() => normalizeMasterPage({ ...page, id: 'page_1' })).toThrow('drawing_document_master_id_invalid');
});

test('an image is fitted to the page, or to the frame in which its objects were drawn', () => {
  const id = `media_${'0'.repeat(20)}123456789abc`;
  const source = { width: 4000, height: 3000 };
  // The height decides: 1190 / 3000 is about 0.397, less than 1684 / 4000 = 0.421, so the whole
  // image fits. Its center is the center of the page, 842 and 595.
  const scale = 1190 / 3000;
  const onPage = createSourceImageDescriptor(id, 1684, 1190, source);
  expect(onPage).toMatchObject({ id: 'drawing_image_123456789abc', left: 842, top: 595, scaleX: scale, scaleY: scale });
  // Covers 1600 by 1200 after scaling, so its center is at 100 + 800 = 900 and 50 + 600 = 650. The
  // page is mapped onto the frame separately in each direction, which gives the image scales of
  // about 0.377 and 0.4.
  const frame = { left: 100, top: 50, width: 800, height: 600, scaleX: 2, scaleY: 2 };
  const inFrame = createFramedSourceImageDescriptor(id, normalizePageSetup(), source, frame);
  expect(inFrame).toMatchObject({ left: 900, top: 650 });
  expect(inFrame.scaleX).toBeCloseTo((scale * 1600) / 1684, 12);
  expect(inFrame.scaleY).toBeCloseTo((scale * 1200) / 1190, 12);
  // A frame without width can't be mapped to, so the image is placed as if there were no frame.
  expect(createFramedSourceImageDescriptor(id, normalizePageSetup(), source, { ...frame, width: 0 })).toEqual(onPage);
});

/** Invalid values of every JSON type for known fields. */
const damaged = fc.oneof(
  fc.constantFrom(
    null,
    true,
    0,
    -0,
    -5,
    0.4,
    1e300,
    '',
    ' ',
    '7',
    'page',
    '#ABCDEF',
    '__proto__',
    '\ud83d',
    'a\ud83d b',
  ),
  fc.double(),
  fc.string({ unit: 'binary', maxLength: 200 }),
);
/**
 * Gives either a damaged value in place of the whole record, or a record in which each key may be
 * missing or damaged.
 */
const recordWith = (...keys: string[]) =>
  fc.oneof(damaged, fc.record(Object.fromEntries(keys.map((key) => [key, damaged])), { requiredKeys: [] }));
const style = recordWith(...'enabled source format fontFamily fontSize fontWeight color marginX marginY'.split(' '));
const review = recordWith('id', 'number', 'tool', 'status', 'memo', 'author', 'createdAt');

test('normalizing a record again changes nothing, even if it was damaged', async () => {
  // The ids stay valid and there is exactly one page, because a bad id or an empty list throws
  // instead of being repaired.
  const heads = fc.record({
    id: fc.constant('drawing_1'),
    title: damaged,
    boardId: damaged,
    documentBackground: recordWith('preset', 'color', 'patternScale'),
    pageSetup: recordWith('preset', 'width', 'height'),
    pageChrome: fc.record({ title: style, pageNumber: style }),
    masterPage: recordWith('revision', 'updatedAt'),
    pages: fc.tuple(
      fc.record({
        id: fc.constant('page_1'),
        order: damaged,
        title: damaged,
        revision: damaged,
        reviews: fc.array(review),
      }),
    ),
    editorState: recordWith('color', 'brushSize', 'opacity'),
    sourceLabel: damaged,
    revision: damaged,
    createdAt: damaged,
  });
  const pages = fc.record({
    ...Object.fromEntries(Object.entries(page).map(([key, value]) => [key, fc.constant(value)])),
    title: damaged,
    chromeOverrides: recordWith('titleEnabled', 'title'),
    viewport: recordWith('zoom', 'panX', 'panY'),
    measure: recordWith('mmPerPx', 'unit', 'calibratedAt'),
    revision: damaged,
  });
  // The result goes through JSON before the second pass. This also creates new page objects, so
  // the cache of valid page entries can't skip their normalization. Dates filled in with the
  // current time must be kept by the second pass, or the texts could differ.
  const settles = (normalize: (value: unknown) => unknown) => (value: unknown) => {
    const first = JSON.stringify(normalize(value));
    expect(JSON.stringify(normalize(JSON.parse(first)))).toBe(first);
  };
  await fc.assert(
    fc.property(
      heads,
      settles((value) => normalizeManifest(value)),
    ),
    { numRuns: 500 },
  );
  await fc.assert(
    fc.property(
      pages,
      settles((value) => normalizePage(value)),
    ),
    { numRuns: 500 },
  );
});
