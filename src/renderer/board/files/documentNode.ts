/** Reads document nodes and creates new ones. */
import {
  type BoardDocumentKind,
  type BoardDocumentUpload,
  documentKindOf,
} from '../../../shared/board/assets/boardDocuments.ts';
import type { BoardNode, Point, Size } from '../../../shared/board/model.ts';
import { BOARD_NODE_KINDS } from '../../../shared/board/nodes/nodeKinds.ts';
import type { PresentationExtractRequest } from '../../../shared/channels/file.ts';
import { codeOf, messageOf } from '../../../shared/errors/codedError.ts';
import { textOf } from '../../../shared/records/looseValues.ts';
import type { TextKey } from '../../locales/index.ts';
import { commonFailureKeyOf } from '../../platform/errors/commonFailures.ts';

export interface DocumentFacts {
  assetId: string;
  kind: BoardDocumentKind;
  fileName: string;
  sizeBytes: number;
  /** An image of the first page. Null until it exists, and always null for drawings. */
  previewAssetId: string | null;
  pageCount: number | null;
}

export function buildDocumentFileNode(upload: BoardDocumentUpload, { x, y }: Point): BoardNode {
  const { assetId, kind, fileName, sizeBytes, boardId, sourceFileNodeId, revision, operationKey } = upload;
  const finite = (value: number) => (Number.isFinite(value) ? value : 0);
  return Object.freeze({
    id: sourceFileNodeId,
    type: 'documentFileNode',
    position: Object.freeze({ x: finite(x), y: finite(y) }),
    style: { ...BOARD_NODE_KINDS.documentFileNode.size },
    data: Object.freeze({
      assetId,
      kind,
      fileName,
      sizeBytes,
      revision,
      operationKey,
      sourceBoardId: boardId,
      sourceFileNodeId,
      status: 'ready',
    }),
  });
}

/** The height of the name and details below the page. */
export const FACTS_HEIGHT = 60;
export const PAGE_MARGIN = 12;
/** Shows a portrait A4 page in full. */
const TALLEST_CARD = 390;

export function hasPages(kind: BoardDocumentKind): boolean {
  return kind !== 'dwg';
}

/** New cards grow when the image of their first page arrives. Returns the size that they can get, so that it stays free. */
export function withRoomForPage<Card extends Size>(card: Card, kind: BoardDocumentKind | null): Card {
  const { width, height } = BOARD_NODE_KINDS.documentFileNode.size;
  const grows = kind !== null && hasPages(kind) && card.width === width && card.height === height;
  return grows ? { ...card, height: TALLEST_CARD } : card;
}

/** Returns a card size that fits the first page, or the current size if the user has changed it. */
export function fittedCard({ style }: BoardNode, ratio: number): { width: number; height: number } {
  const { width, height } = BOARD_NODE_KINDS.documentFileNode.size;
  const own = { width: Number(style?.width) || width, height: Number(style?.height) || height };
  if (own.width !== width || own.height !== height) return own;
  const page = (width - 2 * PAGE_MARGIN) * ratio;
  return { width, height: Math.min(TALLEST_CARD, Math.round(page + 2 * PAGE_MARGIN + FACTS_HEIGHT)) };
}

/** Returns null if the node holds no stored document. */
export function documentOf({ type, data }: BoardNode): DocumentFacts | null {
  const { assetId, sizeBytes, previewAssetId, pageCount } = data;
  const kind = documentKindOf(`.${textOf(data.kind)}`);
  const fileName = textOf(data.fileName) || 'document';
  if (type !== 'documentFileNode' || typeof assetId !== 'string' || !kind) return null;
  return {
    assetId,
    kind,
    // Everybody on the board can edit the name, so the downloaded file could have the extension of a program.
    fileName: documentKindOf(fileName) === kind ? fileName : `${fileName}.${kind}`,
    sizeBytes: typeof sizeBytes === 'number' ? sizeBytes : 0,
    previewAssetId: typeof previewAssetId === 'string' ? previewAssetId : null,
    pageCount: typeof pageCount === 'number' ? pageCount : null,
  };
}

/**
 * Returns the request that converts a presentation to PDF, or null for other documents. The conversion always returns
 * all pages, whatever the page range says.
 */
export function presentationRequestOf({ data }: BoardNode): PresentationExtractRequest | null {
  const { assetId, kind, operationKey, revision, sourceBoardId, sourceFileNodeId } = data;
  if (kind !== 'ppt' && kind !== 'pptx') return null;
  return {
    explicit: true,
    fromPage: 1,
    kind,
    operationKey: textOf(operationKey),
    revision: typeof revision === 'number' ? revision : 0,
    sourceAssetId: textOf(assetId),
    sourceBoardId: textOf(sourceBoardId),
    sourceFileNodeId: textOf(sourceFileNodeId),
    state: 'ready_to_commit',
    toPage: 1,
  };
}

/** The first matching code wins, so specific codes must come before their prefixes. */
const FAILURE_WORDS = [
  ['board_document_upload_owner_storage_full', 'canvas:boardDocument.ownerStorageFull'],
  ['board_document_upload_storage_full', 'canvas:boardDocument.storageFull'],
  ['board_document_upload_sha_in_progress', 'canvas:boardDocument.uploadInProgress'],
  ['board_document_upload_board_not_found', 'canvas:boardDocument.notAllowed'],
  ['team_asset_access_denied', 'canvas:boardDocument.notAllowed'],
  ['board_document_desktop_upload_signature_invalid', 'canvas:boardDocument.notItsKind'],
  ['board_document_desktop_upload_file_invalid', 'canvas:boardDocument.fileInvalid'],
  ['ENOENT', 'canvas:boardDocument.fileGone'],
  ['local_file_access_denied', 'canvas:boardDocument.fileGone'],
  ['EACCES', 'canvas:boardDocument.fileLocked'],
  ['team_document_import_type_invalid', 'canvas:boardDocument.notForTeams'],
  ['team_storage_quota_exceeded', 'canvas:boardDocument.teamStorageFull'],
  ['drawing_ppt_converter_unavailable', 'canvas:boardDocument.noConverter'],
  ['drawing_ppt_libreoffice_missing', 'canvas:boardDocument.noConverter'],
  ['drawing_ppt_', 'canvas:boardDocument.notConverted'],
  ['board_document_presentation_', 'canvas:boardDocument.notConverted'],
  ['board_document_powerpoint_', 'canvas:boardDocument.notConverted'],
  // The messages of the PDF library are only in English.
  ['Invalid PDF structure', 'canvas:boardDocument.unreadable'],
  ['No password given', 'canvas:boardDocument.unreadable'],
] as const;

const BARE_CODE = /^[\w:;=-]+$/;

export function boardDocumentErrorText(error: unknown, translate: (key: TextKey) => string): string {
  const told = `${codeOf(error) ?? ''} ${messageOf(error)}`;
  const [, words] = FAILURE_WORDS.find(([code]) => told.includes(code)) ?? [];
  if (words) return translate(words);
  const common = commonFailureKeyOf(error);
  if (common) return translate(common);
  const message = messageOf(error);
  return message && !BARE_CODE.test(message) ? message : translate('canvas:boardDocument.importFailed');
}

export function sizeText(bytes: number): string {
  const megabytes = bytes / 1024 ** 2;
  if (megabytes >= 1000) return `${(megabytes / 1024).toFixed(1)} GB`;
  return megabytes >= 1 ? `${megabytes.toFixed(1)} MB` : `${Math.max(1, Math.round(bytes / 1024))} KB`;
}
