/**
 * Merges unsent edits with those that others have sent meanwhile. That is possible if nobody has changed the same setting of
 * the same object.
 */
import { mergeRecordLists, mergeRecords } from '../../../../shared/board/collaboration/mergeRecordLists.ts';
import { isSameValue } from '../../../../shared/board/content/plainValues.ts';
import { type DrawingManifest, normalizeManifest, pageSummary } from '../../../../shared/drawing/drawingManifest.ts';
import {
  DRAWING_MASTER_PAGE_ID,
  type DrawingPage,
  normalizeMasterPage,
  normalizePage,
} from '../../../../shared/drawing/drawingPages.ts';
import { codedError } from '../../../../shared/errors/codedError.ts';
import { type LooseRecord, listOf, recordOf, textOf } from '../../../../shared/records/looseValues.ts';
import { pageHash } from './contentHashes.ts';
import type { LocalContent } from './localContent.ts';
import { withFreeMarkNumbers } from './markNumbers.ts';
import type { ServerContent, ServerPage } from './serverContent.ts';
import { type DrawingServerSyncState, syncedHash } from './syncState.ts';

export interface EditedVersions {
  state: DrawingServerSyncState;
  local: LocalContent;
  server: ServerContent;
  localPage: (pageId: string) => Promise<object>;
  /** The last synchronized versions, or null if they are unknown. */
  syncedManifest: object | null;
  syncedPage: (pageId: string) => object | null;
}

/**
 * Returns the merged manifest and the pages that have to be written to this computer. Throws if the edits can't be merged,
 * or if the result would be too large.
 */
export async function mergeEdits(versions: EditedVersions): Promise<Pick<ServerContent, 'manifest' | 'pages'>> {
  const { state, local, server } = versions;
  const [mine, theirs] = [local.manifest, server.manifest];
  const { pageSetup } = theirs;
  // On another page size, all objects have other coordinates.
  if (!isSameValue(mine.pageSetup, pageSetup)) throw conflict('pageSetup');
  const base = recordOf(
    local.manifestHash === state.manifestHash
      ? mine
      : server.manifestHash === state.manifestHash
        ? theirs
        : versions.syncedManifest,
  ) as Partial<DrawingManifest>;
  if (!base.pages || !base.overlayMedia) throw conflict('manifest');
  // Canceling an import removes its images from the list, but the other person may have placed one of them on a page.
  const images = [mine, theirs].map(({ overlayMedia }) => new Set(overlayMedia.map(({ id }) => id)));
  if (base.overlayMedia.some(({ id }) => images.some((ids) => !ids.has(id)))) throw conflict('overlayMedia');

  const synced = (id: string) => syncedHash(state.pages[id]);
  // With their hashes, a page is kept if one person has deleted it and the other one has edited it.
  const listed = ({ pages }: Pick<DrawingManifest, 'pages'>, hashes: (id: string) => string | undefined) =>
    pages.map(({ id }) => ({ id, hash: hashes(id) ?? synced(id) }));
  const pageIds = mergeRecordLists(
    listed({ pages: base.pages }, () => undefined),
    listed(mine, (id) => local.pages.get(id)),
    listed(theirs, (id) => server.pages.get(id)?.hash),
    ({ id }) => id,
  ).map(({ id }) => id);
  // The server doesn't accept edits of a page that it has deleted.
  const deleted = pageIds.find((id) => server.rows.get(id)?.deleted);
  if (deleted) throw conflict(deleted);

  const pages = new Map<string, ServerPage>();
  for (const id of [DRAWING_MASTER_PAGE_ID, ...pageIds]) {
    const page = server.pages.get(id);
    const own = local.pages.get(id);
    if (!page || page.hash === synced(id) || page.hash === own) continue;
    pages.set(id, own && own !== synced(id) ? await mergedPage(page, id, versions) : page);
  }

  const summaries = pageIds.map((id, position) => {
    const [own, other] = [mine, theirs].map((manifest) => manifest.pages.find((page) => page.id === id));
    const changed = pages.get(id);
    if (!changed) return { ...(own ?? other), order: position };
    return pageSummary(changed.body as DrawingPage, position, { reviewMaxNumber: highestMarkNumber(id, versions) });
  });
  const withoutPages = (manifest: object) => ({ ...manifest, pages: null });
  const manifest = mergeFields(withoutPages(base), withoutPages(mine), withoutPages(theirs));
  return { manifest: normalizeManifest({ ...manifest, pages: summaries }, { requireSchemaVersion: true }), pages };
}

/** Includes the numbers of deleted marks, which are not used again. */
function highestMarkNumber(pageId: string, { local, server }: EditedVersions): number {
  const summaries = [...local.manifest.pages, ...server.manifest.pages].filter(({ id }) => id === pageId);
  return Math.max(0, ...summaries.map(({ reviewMaxNumber }) => reviewMaxNumber));
}

async function mergedPage(page: ServerPage, id: string, versions: EditedVersions): Promise<ServerPage> {
  const base = versions.syncedPage(id);
  if (!base) throw conflict(id);
  const before = recordOf(base);
  const mine = recordOf(await versions.localPage(id));
  const theirs = recordOf(page.body);
  const pages = [
    before,
    withoutAutomaticChanges(mine, before, theirs),
    withoutAutomaticChanges(theirs, before, mine),
  ] as const;
  const highestNumber = highestMarkNumber(id, versions);
  const content = mergeFields(...pages);
  const fields = { ...content, measure: mergedMeasure(content, pages) };
  if (hasOutdatedMeasures(fields, pages)) throw conflict('measure');
  if (hasMisplacedMarks(fields, pages)) throw conflict('plan');
  if (copiesOn(fields) > Math.max(...pages.map(copiesOn))) throw conflict('group');
  const merged = withFreeMarkNumbers(fields, { base, theirs: page.body, highestNumber });
  const options = { pageSetup: versions.server.manifest.pageSetup, requireSchemaVersion: true };
  const body = id === DRAWING_MASTER_PAGE_ID ? normalizeMasterPage(merged, options) : normalizePage(merged, options);
  return { ...page, body, hash: await pageHash(body) };
}

/**
 * Moving a plan also moves its marks. Opening a page from an earlier version of the program links its marks and measures to their
 * plans, and the scale of the page to its only plan. Without these changes, objects that nobody has edited don't come back if
 * the other person has deleted them. The merged page gets the links when it is opened again.
 */
function withoutAutomaticChanges(page: LooseRecord, base: LooseRecord, other: LooseRecord): LooseRecord {
  const earlier = new Map(objectsOn(base).map((item) => [item.id, item]));
  const kept = new Set(objectsOn(other).map(({ id }) => id));
  const keptInGroups = new Set(
    objectsOn(other)
      .flatMap(withMembers)
      .map(({ id }) => id),
  );
  const isUnedited = (item: LooseRecord, before: LooseRecord) => {
    const planId = planIdOf(item);
    const isPlanMoved = keptInGroups.has(planId) && !isSameValue(placesOn(page, planId), placesOn(base, planId));
    const isScaleOfPage = recordOf(item.sornPlanScale).calibratedAt === recordOf(base.measure).calibratedAt;
    const automatic = [
      ...['sornPlanId', 'sornMeasure'],
      ...(isPlanMoved && !keptInGroups.has(item.id) ? PLACE_FIELDS : []),
      ...(isScaleOfPage ? ['sornPlanScale'] : []),
    ];
    // Edits of a measure also change how it looks.
    return Object.keys({ ...before, ...item }).every(
      (key) => automatic.includes(key) || isSameValue(item[key], before[key]),
    );
  };
  const objects = objectsOn(page).map((item) => {
    const before = earlier.get(item.id);
    if (before && !kept.has(item.id) && isUnedited(item, before)) return before;
    if (!before || before.sornPlanId !== undefined) return item;
    // Measures that both have keep their links, which contain the scale of their text.
    const { sornPlanId: _new, ...unlinked } = item;
    return unlinked;
  });
  return { ...page, overlayJson: { ...recordOf(page.overlayJson), objects } };
}

type Versions = readonly [base: LooseRecord, mine: LooseRecord, theirs: LooseRecord];

/**
 * Merging doesn't draw measures again. A length would keep the text of the earlier scale, or its place on a plan that was moved,
 * and a legend would lack the lengths of the other person.
 */
function hasOutdatedMeasures(merged: LooseRecord, [base, ...edited]: Versions): boolean {
  const before = measuresOn(base);
  const measures = edited.map(measuresOn);
  const hasLegend = measures.flat().some(({ sornMeasure }) => recordOf(sornMeasure).kind === 'legend');
  if (hasLegend && haveBothChanged([before, ...measures])) return true;
  const isNew = (measure: LooseRecord) => !before.some((earlier) => isSameValue(earlier, measure));
  return edited.some((page) =>
    measuresOn(page).some((item) => isNew(item) && !isSameValue(scaleFor(item, page), scaleFor(item, merged))),
  );
}

/**
 * Returns whether one person has added a comment or a tinted area to a plan, or moved it there, and the other one has moved,
 * resized or deleted this plan. The same applies to texts in shapes.
 */
function hasMisplacedMarks(merged: LooseRecord, [base, ...edited]: Versions): boolean {
  const earlier = new Map(objectsOn(base).map((item) => [item.id, item]));
  return edited.some((page) =>
    objectsOn(page).some((item) => {
      const planId = planIdOf(item);
      const isAdded = planId && planIdOf(earlier.get(item.id)) !== planId;
      return isAdded && !isSameValue(placesOn(page, planId), placesOn(merged, planId));
    }),
  );
}

/**
 * Returns how many objects have the id of another one. An object would be on the merged page twice if one person has grouped it,
 * and the other one has edited it. Pages from earlier versions of the program can already have such copies.
 */
function copiesOn(page: LooseRecord): number {
  const ids = objectsOn(page)
    .flatMap(withMembers)
    .flatMap(({ id }) => id ?? []);
  return ids.length - new Set(ids).size;
}

const PLACE_FIELDS = ['left', 'top', 'width', 'height', 'scaleX', 'scaleY', 'angle', 'flipX', 'flipY'];

/** Returns the id of the plan of a mark or measure, or that of the shape of a text. */
const planIdOf = (item: LooseRecord | undefined): unknown =>
  item?.sornLabelOf ?? recordOf(item?.sornMeasure).planId ?? item?.sornPlanId;

const placesOn = (page: LooseRecord, planId: unknown) =>
  planOn(page, planId).map((item) => PLACE_FIELDS.map((field) => item?.[field]));

/** Returns the plan with this id, and before it the group that contains it, which others can move or resize. */
function planOn(page: LooseRecord, planId: unknown): [outer: LooseRecord | undefined, image: LooseRecord | undefined] {
  const isPlan = ({ id }: LooseRecord) => planId && id === planId;
  const outer = objectsOn(page).find((item) => withMembers(item).some(isPlan));
  return [outer, outer && withMembers(outer).find(isPlan)];
}

/** Returns everything on the page that the place and the text of a measure depend on. */
function scaleFor({ sornMeasure }: LooseRecord, page: LooseRecord): unknown {
  const { kind, planId } = recordOf(sornMeasure);
  const [plan, image] = planOn(page, planId);
  if (kind === 'count' || kind === 'legend') return plan;
  if (!image?.sornPlanScale) return [plan, page.measure];
  // If the scale of a plan is corrected, its copies get the same one.
  const copies = imagesOn(page).filter(({ sornDrawingMediaId: id }) => id && id === image.sornDrawingMediaId);
  const scales = copies.map(({ sornPlanScale }) => `${recordOf(sornPlanScale).x} ${recordOf(sornPlanScale).y}`);
  return [plan, [...new Set(scales)].sort()];
}

/**
 * Returns the scale of the merged page. It belongs to the plan with the same date, which the other person may have deleted or
 * measured again. If each has set the scale of another plan, any of them is right.
 */
function mergedMeasure(merged: LooseRecord, versions: Versions): unknown {
  const datesOn = (page: LooseRecord) =>
    imagesOn(page).map(({ sornPlanScale }) => recordOf(sornPlanScale).calibratedAt);
  const dates = datesOn(merged);
  const earlierDates = versions.flatMap(datesOn);
  const isOnlyOne = !haveBothChanged(versions.map(({ measure }) => measure));
  const page = [merged, ...versions.slice(1)].find(({ measure }) => {
    const { calibratedAt } = recordOf(measure);
    return dates.includes(calibratedAt) || (isOnlyOne && !earlierDates.includes(calibratedAt));
  });
  if (!page) throw conflict('measure');
  return page.measure;
}

const objectsOn = ({ overlayJson }: LooseRecord) => listOf(recordOf(overlayJson).objects).map(recordOf);
const measuresOn = (page: LooseRecord) => objectsOn(page).filter(({ sornMeasure }) => sornMeasure);
const imagesOn = (page: LooseRecord) =>
  objectsOn(page)
    .flatMap(withMembers)
    .filter(({ sornPlanScale }) => sornPlanScale);
const withMembers = (item: LooseRecord): LooseRecord[] => [
  item,
  ...listOf(item.objects).flatMap((member) => withMembers(recordOf(member))),
];

const keepMine = (_base: unknown, mine: unknown) => mine;

/** How to merge values that both have changed. All others can't be merged. */
const MERGES: Readonly<Record<string, (base: unknown, mine: unknown, theirs: unknown) => unknown>> = {
  overlayJson: (base, mine, theirs) => mergeFields(recordOf(base), recordOf(mine), recordOf(theirs)),
  objects: mergeLists,
  // See `mergedMeasure`.
  measure: keepMine,
  overlayMedia: mergeLists,
  // These don't belong to the content. The revisions are set when the merged version is written.
  revision: keepMine,
  updatedAt: keepMine,
  lastOpenedAt: keepMine,
  masterPage: keepMine,
  editorState: keepMine,
  viewport: keepMine,
};

/** These fields refer to letters or paragraphs by their position, so they only fit the text that they were saved with. */
const PARTS_OF_TEXTS = ['styles', 'sornTextAligns', 'sornParagraphSpaces'];

/** Returns whether all three versions are different. */
function haveBothChanged(versions: readonly unknown[]): boolean {
  return !versions.some((value, index) => isSameValue(value, versions[(index + 1) % 3]));
}

function mergeFields(base: LooseRecord, mine: LooseRecord, theirs: LooseRecord): LooseRecord {
  for (const key of PARTS_OF_TEXTS) {
    if (haveBothChanged([base, mine, theirs].map((item) => [item.text, item[key]]))) throw conflict(key);
  }
  const merged: Record<string, unknown> = mergeRecords(base, mine, theirs);
  for (const key of Object.keys({ ...mine, ...theirs })) {
    const values = [base[key], mine[key], theirs[key]] as const;
    if (!haveBothChanged(values)) continue;
    const merge = MERGES[key];
    if (!merge) throw conflict(key);
    merged[key] = merge(...values);
  }
  return merged;
}

function mergeLists(base: unknown, mine: unknown, theirs: unknown): LooseRecord[] {
  const [before, own, other] = [base, mine, theirs].map(byId) as [Items, Items, Items];
  const merged = new Map<string, LooseRecord>();
  for (const [id, item] of own) {
    const theirItem = other.get(id);
    if (theirItem) merged.set(id, mergeFields(before.get(id) ?? {}, item, theirItem));
  }
  const idOf = ({ id }: LooseRecord) => textOf(id);
  const list = mergeRecordLists([...before.values()], [...own.values()], [...other.values()], idOf);
  return list.map((item) => merged.get(idOf(item)) ?? item);
}

type Items = ReadonlyMap<string, LooseRecord>;

/** Objects of imported pages get their ids on the canvas, so those of two people differ until one of them has saved. */
function byId(list: unknown): Items {
  const items = listOf(list).map(recordOf);
  const found = new Map(items.map((item) => [textOf(item.id), item]));
  if (found.size < items.length || found.has('')) throw conflict('id');
  return found;
}

function conflict(place: string): Error {
  return codedError('markup_server_edits_conflict', { message: `Both have changed ${place}.` });
}
