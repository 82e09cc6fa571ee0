/*
 * Runs `mergeEdits` on three small versions of one page: the last synchronized one, the one on
 * this computer and the one on the server. `versionOf` turns a short description into a normalized
 * page and manifest with their hashes, and `mergedPage` arranges three of these as the input of a
 * merge. `mergedObjects` and `merge` reduce the result to its objects and their ids. The objects
 * are reduced to the fields that the merge compares, such as links to plans, scales and places.
 * The tests expect either a certain content or the conflict error.
 */
import { expect, test } from 'vitest';
import { normalizeManifest, pageSummary } from '../../../../shared/drawing/drawingManifest.ts';
import { DRAWING_MASTER_PAGE_ID, normalizeMasterPage, normalizePage } from '../../../../shared/drawing/drawingPages.ts';
import { PAGE_PRESETS } from '../../../../shared/drawing/pageSetup.ts';
import { listOf, recordOf } from '../../../../shared/records/looseValues.ts';
import { manifestHash, pageHash } from './contentHashes.ts';
import { mergeEdits } from './mergeEdits.ts';
import { freshState } from './syncState.ts';

const documentId = `drawing_${'a'.repeat(16)}`;
const PAGE = `page_${'b'.repeat(16)}`;
const pageSetup = { preset: 'a4-landscape', ...PAGE_PRESETS['a4-landscape'] } as const;
/**
 * All versions are normalized with the same time, so that a timestamp can't make two of them
 * differ.
 */
const now = '2030-01-01T00:00:00.000Z';
/**
 * All three versions share this master page, and the server content below lists no changed one, so
 * the merge leaves it alone.
 */
const master = normalizeMasterPage({ documentId }, { pageSetup });

/**
 * Describes what distinguishes one version from another. What is left out is empty, so `{}` is a
 * page without objects, images and scale.
 */
interface Content {
  objects?: object[];
  /** The ids of the images of the document. */
  images?: string[];
  mmPerPx?: number;
  /** The plan to which the scale of the page belongs has the same date. */
  calibratedAt?: string;
}

/**
 * The content passes through the real normalizers before it is hashed, because the merge compares
 * hashes to find out who has changed a page.
 */
async function versionOf({ objects = [], images = [], mmPerPx, calibratedAt }: Content) {
  const fields = {
    id: PAGE,
    documentId,
    overlayJson: { schemaVersion: 1, objects },
    measure: { mmPerPx, calibratedAt },
  };
  const page = normalizePage(fields, { pageSetup, now });
  const overlayMedia = images.map((id) => ({ id, mimeType: 'image/png', extension: 'png', width: 9, height: 9 }));
  const manifest = normalizeManifest(
    { id: documentId, pageSetup, overlayMedia, pages: [pageSummary(page, 0)] },
    { now },
  );
  const hash = await pageHash(page);
  return { page, hash, manifest, manifestHash: manifestHash(manifest), masterHash: await pageHash(master) };
}

/**
 * The order of the versions matters: the merge treats the first one as the common origin of the
 * other two. Swapping `mine` and `theirs` can change a result, for example which comment gets a
 * new number.
 */
async function mergedPage(...contents: [base: Content, mine: Content, theirs: Content]) {
  const [base, mine, theirs] = await Promise.all(contents.map(versionOf));
  // `map` turns the tuple into a plain array, so the compiler no longer knows that there are three
  // versions. This check only narrows the types.
  if (!base || !mine || !theirs) throw new Error('A version is missing.');
  // The state contains the hashes of the base. A page counts as edited on one side if its hash
  // there differs from the one here.
  const pages = {
    [DRAWING_MASTER_PAGE_ID]: { revision: 1, hash: base.masterHash },
    [PAGE]: { revision: 1, hash: base.hash },
  };
  // The server is at revision 2 and the state at 1, as if someone else had sent edits since the
  // last synchronization. `rows` is empty, so no page counts as deleted on the server.
  const merged = await mergeEdits({
    state: { ...freshState(documentId, null), serverRevision: 1, manifestHash: base.manifestHash, pages },
    local: {
      ...{ manifest: mine.manifest, manifestHash: mine.manifestHash, masterPage: master },
      ...{ missing: new Set(), writes: 0 },
      pages: new Map([
        [DRAWING_MASTER_PAGE_ID, base.masterHash],
        [PAGE, mine.hash],
      ]),
    },
    server: {
      ...{ manifest: theirs.manifest, manifestHash: theirs.manifestHash, boardId: null, revision: 2, mediaIds: [] },
      rows: new Map(),
      pages: new Map([[PAGE, { body: theirs.page, hash: theirs.hash, revision: 2 }]]),
    },
    // `local.pages` contains only hashes. The merge asks for the page itself once it knows that
    // both sides have changed it.
    localPage: async () => mine.page,
    syncedManifest: base.manifest,
    syncedPage: () => base.page,
  });
  // The merge returns only pages that have to be written here. If `theirs` had the same page as
  // `base` or `mine`, there would be no body to check, so a case needs a change on the server.
  return recordOf(merged.pages.get(PAGE)?.body);
}

const mergedObjects = async (...contents: Parameters<typeof mergedPage>) =>
  listOf(recordOf((await mergedPage(...contents)).overlayJson).objects).map(recordOf);

const merge = async (...contents: Parameters<typeof mergedObjects>) =>
  (await mergedObjects(...contents)).map(({ id }) => id);

const sofa = { id: 'sofa', type: 'rect', left: 10 };
/**
 * A text in a shape refers to it with `sornLabelOf`, which the merge treats like the link of a
 * mark to its plan.
 */
const label = { id: 'label', type: 'textbox', sornLabelOf: 'sofa' };
const dimension = (id: string, kind = 'length', planId = 'plan') => ({
  id,
  type: 'group',
  sornMeasure: { kind, planId },
});
/**
 * Without `sornPlanId`, this is a comment that was never linked. `null` is different: it means a
 * comment that is on no plan, so a later link counts as an edit and not as an automatic change.
 */
const unlinkedComment = { id: 'comment', type: 'group', sornTool: 'review-pin' };
const comment = { ...unlinkedComment, sornPlanId: 'plan' };
const stroke = { id: 'stroke', type: 'path', sornTool: 'pen', sornPlanId: 'plan' };
/**
 * Turns a scale into a date, so equal scales have equal dates and different scales have different
 * ones: 10 becomes 10 milliseconds after the epoch. The merge finds the plan that a page scale
 * belongs to by this date.
 */
const dateOf = (scale: number) => new Date(scale).toISOString();
const scaleOf = (scale: number) => ({ mmPerPx: scale, calibratedAt: dateOf(scale) });
/**
 * With a third argument, several plans show the same image. The merge treats them as copies, whose
 * scales have to agree.
 */
const planOf = (id: string, scale: number, image = id) => ({
  ...{ id, type: 'sorn-drawing-image', sornDrawingMediaId: image },
  sornPlanScale: { x: scale, y: scale, calibratedAt: dateOf(scale) },
});
/**
 * The plan is inside a group and stays the same itself. Only the group is enlarged, so these cases
 * also check that the merge looks at the outer object.
 */
const floor = (scaleX: number) => ({ id: 'floor', type: 'group', objects: [{ id: 'plan', type: 'rect' }], scaleX });

/**
 * The plan has no scale and the measures have no `planId`. The cases take slices of this list and
 * the next one, so both need the same order: plan, length, legend.
 */
const EARLIER_PAGE = [
  { id: 'plan', type: 'rect' },
  { id: 'a', type: 'group', sornMeasure: { kind: 'length' } },
  { id: 'l', type: 'group', sornMeasure: { kind: 'legend' } },
];
const UPGRADED_PAGE = [
  { ...EARLIER_PAGE[0], sornPlanScale: { x: 10, y: 10, calibratedAt: dateOf(10) } },
  dimension('a'),
  EARLIER_PAGE[2] ?? {},
];

// Each case lists base, mine and theirs, then the ids that remain, or `null` for a conflict. In "a
// dimension and a new scale", mine adds a dimension at scale 10 while theirs changes the scale to
// 5. The merged page would have scale 5 with a text computed for 10, so the merge has to fail.
test.each<[string, [Content, Content, Content], string[] | null]>([
  [
    'a moved sofa and a new scale',
    [{ objects: [sofa] }, { objects: [{ ...sofa, left: 50 }] }, { objects: [sofa, dimension('a')], mmPerPx: 5 }],
    ['sofa', 'a'],
  ],
  ['new dimensions of both', [{}, { objects: [dimension('a')] }, { objects: [dimension('b')] }], ['a', 'b']],
  [
    'a dimension and a new scale',
    [{ mmPerPx: 10 }, { objects: [dimension('a')], mmPerPx: 10 }, { mmPerPx: 5, objects: [sofa] }],
    null,
  ],
  [
    'a new scale and a dimension',
    [{ mmPerPx: 10 }, { mmPerPx: 5, objects: [sofa] }, { objects: [dimension('a')], mmPerPx: 10 }],
    null,
  ],
  [
    'a dimension and a plan that was enlarged',
    [{ objects: [floor(1)] }, { objects: [floor(2)] }, { objects: [floor(1), dimension('a')] }],
    null,
  ],
  [
    'a dimension and a sofa on its plan',
    [{ objects: [floor(1)] }, { objects: [floor(1), sofa] }, { objects: [floor(1), dimension('a')] }],
    ['floor', 'sofa', 'a'],
  ],
  [
    'a comment and a plan that was enlarged',
    [{ objects: [floor(1)] }, { objects: [floor(2)] }, { objects: [floor(1), comment] }],
    null,
  ],
  [
    'a comment that was moved to a plan, and this plan, which was enlarged',
    [
      { objects: [floor(1), { ...comment, sornPlanId: null }] },
      { objects: [floor(2), { ...comment, sornPlanId: null }] },
      { objects: [floor(1), comment] },
    ],
    null,
  ],
  [
    'a text that was typed into a sofa, and this sofa, which was moved',
    [{ objects: [sofa] }, { objects: [{ ...sofa, left: 50 }] }, { objects: [sofa, label] }],
    null,
  ],
  [
    'a moved sofa, and a group to which it was added',
    [
      { objects: [sofa] },
      { objects: [{ ...sofa, left: 50 }] },
      { objects: [{ id: 'group', type: 'group', objects: [sofa] }] },
    ],
    null,
  ],
  [
    'a moved plan and a deleted comment on it',
    [
      { objects: [planOf('plan', 10), comment] },
      { objects: [planOf('plan', 10)] },
      {
        objects: [
          { ...planOf('plan', 10), left: 50 },
          { ...comment, left: 50 },
        ],
      },
    ],
    ['plan'],
  ],
  [
    'a moved group with a plan and a deleted comment on it',
    [
      { objects: [{ id: 'group', type: 'group', objects: [planOf('plan', 10)] }, comment] },
      { objects: [{ id: 'group', type: 'group', objects: [planOf('plan', 10)] }] },
      {
        objects: [
          { id: 'group', type: 'group', left: 50, objects: [planOf('plan', 10)] },
          { ...comment, left: 50 },
        ],
      },
    ],
    ['group'],
  ],
  [
    'a moved plan and a pen stroke on it that was grouped',
    [
      { objects: [planOf('plan', 10), stroke] },
      { objects: [planOf('plan', 10), { id: 'group', type: 'group', objects: [stroke] }] },
      {
        objects: [
          { ...planOf('plan', 10), left: 50 },
          { ...stroke, left: 50 },
        ],
      },
    ],
    null,
  ],
  [
    'a moved plan and a comment on it that was stored without its plan',
    [
      { objects: [floor(1), unlinkedComment] },
      { objects: [floor(2), comment] },
      { objects: [floor(1), comment, sofa] },
    ],
    ['floor', 'comment', 'sofa'],
  ],
  [
    'a deleted comment that was stored without its plan',
    [{ objects: [unlinkedComment] }, { objects: [] }, { objects: [comment, sofa] }],
    ['sofa'],
  ],
  [
    'a deleted dimension on a page from an earlier version',
    [
      { objects: EARLIER_PAGE.slice(0, 2) },
      { objects: UPGRADED_PAGE.slice(0, 1) },
      { objects: [...UPGRADED_PAGE.slice(0, 2), sofa] },
    ],
    ['plan', 'sofa'],
  ],
  [
    'a deleted plan on a page from an earlier version',
    [
      { objects: EARLIER_PAGE.slice(0, 1), ...scaleOf(10) },
      { mmPerPx: 10 },
      { objects: [...UPGRADED_PAGE.slice(0, 1), sofa], ...scaleOf(10) },
    ],
    ['sofa'],
  ],
  [
    'a comment and a new scale of its plan',
    [{ objects: [planOf('plan', 10)] }, { objects: [planOf('plan', 5)] }, { objects: [planOf('plan', 10), comment] }],
    ['plan', 'comment'],
  ],
  [
    'new furniture of both on a page from an earlier version, to whose plan both have added the same scale',
    [
      { objects: EARLIER_PAGE },
      { objects: [...UPGRADED_PAGE, sofa] },
      { objects: [...UPGRADED_PAGE, { ...sofa, id: 'bed' }] },
    ],
    ['plan', 'a', 'l', 'sofa', 'bed'],
  ],
  [
    'a dimension and a new legend',
    [
      { objects: [dimension('a')] },
      { objects: [dimension('a'), dimension('b')] },
      { objects: [dimension('a'), dimension('l', 'legend')] },
    ],
    null,
  ],
  [
    'dimensions and new scales on different plans',
    [
      { objects: [planOf('p1', 1), planOf('p2', 2)], ...scaleOf(2) },
      { objects: [planOf('p1', 3), planOf('p2', 2), dimension('a', 'length', 'p1')], ...scaleOf(3) },
      { objects: [planOf('p1', 1), planOf('p2', 4), dimension('b', 'length', 'p2')], ...scaleOf(4) },
    ],
    ['p1', 'p2', 'a', 'b'],
  ],
  [
    'new scales of the same plan',
    [{ objects: [planOf('p1', 1)] }, { objects: [planOf('p1', 3)] }, { objects: [planOf('p1', 4)] }],
    null,
  ],
  [
    'a corrected scale, and a dimension on a new copy of the plan with the earlier scale',
    [
      { objects: [planOf('p1', 1)] },
      { objects: [planOf('p1', 3)], ...scaleOf(3) },
      { objects: [planOf('p1', 1), planOf('copy', 1, 'p1'), dimension('a', 'length', 'copy')] },
    ],
    null,
  ],
])('merges %s only if all texts of measures stay right', async (_case, versions, expected) => {
  // The promise isn't awaited here, because it may be expected to reject. Both lists are sorted
  // below, so the order of the objects isn't checked.
  const merged = merge(...versions);
  if (expected) expect((await merged).sort()).toEqual(expected.sort());
  else await expect(merged).rejects.toMatchObject({ code: 'markup_server_edits_conflict' });
});

test('the scale of the merged page is that of a plan on it', async () => {
  const [first, second] = [planOf('p1', 1), planOf('p2', 2)];
  const page = await mergedPage(
    { objects: [first, second], ...scaleOf(2) },
    // Without the second plan, the page has taken over the scale of the first one.
    { objects: [first], ...scaleOf(1) },
    { objects: [planOf('p1', 3), second], ...scaleOf(3) },
  );
  // The page scales are 2, 1 and 3, so all differ and the merge first keeps mine, 1. No remaining
  // plan has its date, since the first plan now has scale 3 and the second one is deleted, so the
  // scale of theirs is used.
  expect(page).toMatchObject({ measure: scaleOf(3), overlayJson: { objects: [planOf('p1', 3)] } });
});

test("doesn't remove an image that the other person has placed on a page", async () => {
  const image = `media_${'ab'.repeat(16)}`;
  const placed = { id: 'photo', type: 'sorn-drawing-image', sornDrawingMediaId: image };
  // Mine has dropped the image from the list, and theirs still lists it and uses it. Merging the
  // lists alone would remove the image and leave an object that refers to it.
  const merged = merge({ images: [image] }, {}, { images: [image], objects: [placed] });
  await expect(merged).rejects.toMatchObject({ code: 'markup_server_edits_conflict' });
});

// The style covers the letters 0 to 3, which are "oak" in the earlier text but "new" in the longer
// one. Moving the text changes neither its letters nor its styles, so that edit can be combined.
test.each([
  ['moved', { left: 50 }, true],
  ['colored a word', { styles: [{ start: 0, end: 3, style: { fill: 'red' } }] }, false],
])(
  'merges a longer text unless letters would get the wrong color, if the other person has %s',
  async (_case, change, isMerged) => {
    const text = { id: 'text', type: 'textbox', text: 'oak floor', styles: [], left: 10 };
    const merged = merge(
      { objects: [text] },
      { objects: [{ ...text, text: 'new oak floor' }] },
      { objects: [{ ...text, ...change }] },
    );
    // This only checks that the object is still there once, not that it contains both edits.
    if (isMerged) await expect(merged).resolves.toEqual(['text']);
    else await expect(merged).rejects.toMatchObject({ code: 'markup_server_edits_conflict' });
  },
);

test('gives a new comment the next free number if the other person has used the same one', async () => {
  // The text of the callout is also "98", and it comes before the number of the mark. It has to
  // stay the same when the mark gets another number.
  const comment = (id: string, number: number, fontSize = 21) => ({
    ...{ id, type: 'group', sornTool: 'review-callout', sornReview: { id, number } },
    objects: [
      { type: 'textbox', sornRole: 'callout-text', text: '98', fontSize: 25 },
      { type: 'text', text: String(number), fontSize },
    ],
  });
  const old = comment('old', 1);
  // Mine and theirs both use 98, and theirs also uses 99, so the next free number is 100. The
  // comments of the other person keep their numbers, and mine changes.
  const objects = await mergedObjects(
    { objects: [old] },
    { objects: [old, comment('mine', 98)] },
    { objects: [old, comment('theirs', 98), comment('next', 99)] },
  );
  // Three digits only fit on the mark if they are smaller.
  const expected = [old, comment('theirs', 98), comment('next', 99), comment('mine', 100, 16)];
  expect(objects).toHaveLength(expected.length);
  // `arrayContaining` ignores the order and would accept additional objects, which the check of
  // the length rules out.
  expect(objects).toEqual(expect.arrayContaining(expected));
});
