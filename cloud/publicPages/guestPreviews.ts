/**
 * Reads the beginning of the documents that the cards of a board show. Guests see the same as members see on the cards,
 * but they can't read the documents themselves.
 */
import type { GuestPreview } from '../../src/shared/board/guestPage.ts';
import type { BoardNodeType } from '../../src/shared/board/nodes/nodeKinds.ts';
import { collectNestedOverlayMediaIds } from '../../src/shared/drawing/drawingDocumentRepository.ts';
import { mediaIdOfAsset } from '../../src/shared/drawing/drawingIds.ts';
import { type DrawingManifest, normalizeManifest } from '../../src/shared/drawing/drawingManifest.ts';
import { DRAWING_MASTER_PAGE_ID, normalizeMasterPage, normalizePage } from '../../src/shared/drawing/drawingPages.ts';
import { isReviewObject } from '../../src/shared/drawing/reviewSummary.ts';
import { excerptOf as excerptOfSheet } from '../../src/shared/office/sheetExcerpt.ts';
import type { WorkbookSnapshot } from '../../src/shared/office/workbookSnapshot.ts';
import type { PageBlock } from '../../src/shared/pages/pageBlocks.ts';
import { excerptOf as excerptOfPage } from '../../src/shared/pages/pageExcerpt.ts';
import { type LooseRecord, listOf, recordOf } from '../../src/shared/records/looseValues.ts';
import type { Database } from '../contract.ts';

type Queries = Pick<Database, 'sql'>;
type ReadPreview = (database: Queries, boardId: string, documentId: string) => Promise<GuestPreview | null>;

const READERS: Partial<Record<BoardNodeType, ReadPreview>> = {
  noteNode: readPage,
  sheetNode: readSheet,
  slideDocumentNode: readSlides,
};

/** Returns null if the document has no preview, was deleted or belongs to another project. */
export async function readPreview(
  database: Queries,
  { boardId, documentId, cardType }: { boardId: string; documentId: string; cardType: string | null },
): Promise<GuestPreview | null> {
  const read = Object.hasOwn(READERS, cardType ?? '') ? READERS[cardType as BoardNodeType] : null;
  return read ? read(database, boardId, documentId) : null;
}

async function readPage({ sql }: Queries, boardId: string, id: string): Promise<GuestPreview | null> {
  const [page] = await sql<{ icon: string | null; content: PageBlock[] }>(
    'select icon, content from pages where id = $1 and board_id = $2 and deleted_at is null',
    [id, boardId],
  );
  return page ? { kind: 'page', icon: page.icon, lines: excerptOfPage(page.content) } : null;
}

async function readSheet({ sql }: Queries, boardId: string, id: string): Promise<GuestPreview | null> {
  const [sheet] = await sql<{ snapshot: WorkbookSnapshot }>(
    'select snapshot from api.sheets where id = $1 and board_id = $2 and deleted_at is null',
    [id, boardId],
  );
  return sheet ? { kind: 'sheet', rows: excerptOfSheet(sheet.snapshot) } : null;
}

async function readSlides({ sql }: Queries, boardId: string, id: string): Promise<GuestPreview | null> {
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

function drawnPage({ title, pages, pageSetup }: DrawingManifest, body: LooseRecord, master: LooseRecord) {
  const { id, canvasBackground, overlayJson, chromeOverrides } = normalizePage(body, { pageSetup });
  const masterPage = normalizeMasterPage(master, { pageSetup });
  return {
    title,
    pageSetup,
    pages: pages.map((page) => ({ id: page.id, title: page.title })),
    page: { id, canvasBackground, chromeOverrides, overlayJson: withoutReviews(overlayJson) },
    masterPage: { overlayJson: masterPage.overlayJson },
  };
}

/** Review comments are meant for the people of the project. */
function withoutReviews(overlay: LooseRecord): LooseRecord {
  return { ...overlay, objects: listOf(overlay.objects).filter((object) => !isReviewObject(recordOf(object))) };
}
