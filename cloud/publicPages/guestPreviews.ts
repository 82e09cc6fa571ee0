/**
 * Reads the beginning of the documents that the cards of a board show. Guests see the same as members see on the cards,
 * but they can't read the documents themselves.
 */
import type { GuestPreview } from '../../src/shared/board/guestPage.ts';
import type { BoardNodeType } from '../../src/shared/board/nodes/nodeKinds.ts';
import {
  collectNestedImages,
  collectNestedOverlayMediaIds,
} from '../../src/shared/drawing/drawingDocumentRepository.ts';
import { mediaIdOfAsset, overlayMediaIdOf } from '../../src/shared/drawing/drawingIds.ts';
import { type DrawingManifest, normalizeManifest } from '../../src/shared/drawing/drawingManifest.ts';
import { DRAWING_MASTER_PAGE_ID, normalizeMasterPage, normalizePage } from '../../src/shared/drawing/drawingPages.ts';
import { isReviewObject } from '../../src/shared/drawing/reviewSummary.ts';
import type { OfficeFileKind } from '../../src/shared/office/officeFiles.ts';
import { excerptOf as excerptOfSheet } from '../../src/shared/office/sheetExcerpt.ts';
import type { WorkbookSnapshot } from '../../src/shared/office/workbookSnapshot.ts';
import type { PageBlock } from '../../src/shared/pages/pageBlocks.ts';
import { excerptOf as excerptOfPage } from '../../src/shared/pages/pageExcerpt.ts';
import { finiteNumberOf, type LooseRecord, listOf, recordOf } from '../../src/shared/records/looseValues.ts';
import { memberOf } from '../../src/shared/records/memberOf.ts';
import type { Cloud } from '../contract.ts';
import { isBesideSlide } from './besideSlide.ts';
import { type PicturePart, scaleDown } from './scaleDown.ts';

/** The longest side of previews of Office files. */
const OFFICE_IMAGE_SIZE = 800;

type ReadPreview = (cloud: Cloud, boardId: string, documentId: string) => Promise<GuestPreview | null>;

const READERS: Partial<Record<BoardNodeType, ReadPreview>> = {
  noteNode: readPage,
  sheetNode: readSheet,
  slideDocumentNode: readSlides,
  officeFileNode: readOfficeFile,
};

/** Returns null if the document has no preview, was deleted or belongs to another project. */
export async function readPreview(
  cloud: Cloud,
  { boardId, documentId, cardType }: { boardId: string; documentId: string; cardType: string | null },
): Promise<GuestPreview | null> {
  const read = Object.hasOwn(READERS, cardType ?? '') ? READERS[cardType as BoardNodeType] : null;
  return read ? read(cloud, boardId, documentId) : null;
}

/** Longer than any image. Images of imported pages have no stored size until the page is edited, and are shown whole. */
const WHOLE_SIDE = 100_000;

/** Returns the parts of an image that the slides show. What was cropped off may be internal, for example the title block of a plan. */
export function shownParts(preview: GuestPreview | null, assetId: string): PicturePart[] {
  if (preview?.kind !== 'slides' || !preview.page) return [];
  const { page, masterPage } = preview.page;
  return [page.overlayJson, masterPage.overlayJson]
    .flatMap(collectNestedImages)
    .filter(
      ({ sornDrawingMediaId }) => memberOf(preview.images, overlayMediaIdOf(sornDrawingMediaId) ?? '') === assetId,
    )
    .map(({ cropX, cropY, width, height }) => ({
      x: Number(cropX) || 0,
      y: Number(cropY) || 0,
      width: finiteNumberOf(width) ?? WHOLE_SIDE,
      height: finiteNumberOf(height) ?? WHOLE_SIDE,
    }));
}

async function readPage({ database: { sql } }: Cloud, boardId: string, id: string): Promise<GuestPreview | null> {
  const [page] = await sql<{ icon: string | null; content: PageBlock[] }>(
    'select icon, content from pages where id = $1 and board_id = $2 and deleted_at is null',
    [id, boardId],
  );
  return page ? { kind: 'page', icon: page.icon, lines: excerptOfPage(page.content) } : null;
}

async function readSheet({ database: { sql } }: Cloud, boardId: string, id: string): Promise<GuestPreview | null> {
  const [sheet] = await sql<{ snapshot: WorkbookSnapshot }>(
    'select snapshot from api.sheets where id = $1 and board_id = $2 and deleted_at is null',
    [id, boardId],
  );
  return sheet ? { kind: 'sheet', rows: excerptOfSheet(sheet.snapshot) } : null;
}

async function readSlides({ database: { sql } }: Cloud, boardId: string, id: string): Promise<GuestPreview | null> {
  const [row] = await sql<{ manifest: unknown; assetIds: string[] }>(
    `select manifest, media_asset_ids as "assetIds" from api.drawing_documents
     where id = $1 and board_id = $2 and deleted_at is null`,
    [id, boardId],
  );
  if (!row) return null;
  const manifest = normalizeManifest(row.manifest);
  const first = manifest.pages.find(({ hidden }) => !hidden);
  const bodies = await sql<{ id: string; body: LooseRecord }>(
    'select id, body from api.drawing_pages where document_id = $1 and id = any($2) and body is not null',
    [id, [DRAWING_MASTER_PAGE_ID, first?.id ?? '']],
  );
  const bodyOf = (pageId: string | undefined) => bodies.find((page) => page.id === pageId)?.body;
  const [body, master] = [bodyOf(first?.id), bodyOf(DRAWING_MASTER_PAGE_ID)];
  const page = body && master ? drawnPage(manifest, body, master) : null;
  const overlays = page ? [page.page.overlayJson, page.masterPage.overlayJson] : [];
  const mediaIds = new Set(overlays.flatMap((overlay) => [...collectNestedOverlayMediaIds(overlay)]));
  const images = row.assetIds.map((assetId) => [mediaIdOfAsset(assetId), assetId] as const);
  return {
    kind: 'slides',
    pageCount: manifest.pages.filter(({ hidden }) => !hidden).length,
    page,
    images: Object.fromEntries(images.filter(([mediaId]) => mediaIds.has(mediaId))),
  };
}

async function readOfficeFile({ database, objects, buckets }: Cloud, boardId: string, id: string) {
  const [file] = await database.sql<{ kind: OfficeFileKind; key: string | null }>(
    `select f.kind, internal.office_file_folder(f.id) || v.preview_sha256 as key
     from api.office_files f join api.office_file_versions v on v.file_id = f.id and v.version = f.version
     where f.id = $1 and f.board_id = $2 and f.deleted_at is null`,
    [id, boardId],
  );
  if (!file) return null;
  const original = file.key ? await objects.read(buckets.assets, file.key) : null;
  const image = original && Buffer.from(await scaleDown(original, OFFICE_IMAGE_SIZE)).toString('base64');
  return { kind: 'office', fileKind: file.kind, image: image && `data:image/webp;base64,${image}` } as const;
}

function drawnPage({ title, pages, pageSetup }: DrawingManifest, body: LooseRecord, master: LooseRecord) {
  const { id, canvasBackground, overlayJson, chromeOverrides } = normalizePage(body, { pageSetup });
  const masterPage = normalizeMasterPage(master, { pageSetup });
  // The title of an imported page is the name of its file, which can be internal.
  const showsTitle =
    chromeOverrides.titleEnabled !== false &&
    listOf(masterPage.overlayJson.objects)
      .map(recordOf)
      .some(({ sornMasterBinding, visible }) => sornMasterBinding === 'page-title' && visible !== false);
  return {
    title,
    pageSetup,
    // The other pages only count for the page number, which skips hidden pages.
    pages: pages
      .filter(({ hidden }) => !hidden)
      .map((page) => ({ id: page.id, title: showsTitle && page.id === id ? page.title : '' })),
    page: { id, canvasBackground, chromeOverrides, overlayJson: shownObjects(overlayJson, pageSetup) },
    masterPage: { overlayJson: shownObjects(masterPage.overlayJson, pageSetup) },
  };
}

/** Review comments and notes next to the page are meant for the people of the project. */
function shownObjects(overlay: LooseRecord, pageSize: { width: number; height: number }): LooseRecord {
  const page = { ...pageSize, ...recordOf(overlay.background) };
  const objects = listOf(overlay.objects)
    .map(recordOf)
    .filter((object) => !isReviewObject(object) && !isBesideSlide(object, page))
    .map(withoutTextLayer);
  return { ...overlay, objects };
}

/** The text of an imported page also contains what was cropped off, such as prices. It isn't drawn. */
function withoutTextLayer({ sornTextLayer: _, ...object }: LooseRecord): LooseRecord {
  return Array.isArray(object.objects)
    ? { ...object, objects: object.objects.map(recordOf).map(withoutTextLayer) }
    : object;
}
