/** Documents on boards: their kinds, and what windows and the main process tell each other while one is uploaded. */
import { USER_DOCUMENT_EXTENSIONS } from '../../assets/assetReadPhysicalKey.ts';

export type BoardDocumentKind = 'pdf' | 'ppt' | 'pptx' | 'dwg';

export const MAX_BOARD_DOCUMENT_BYTES = 50 * 1024 * 1024;
export const MAX_BOARD_DOCUMENT_REVISION = 2_147_483_647;

/** One upload for one node of one board; the server keeps it under this key. */
export interface BoardDocumentImportRequest {
  boardId: string;
  sourceFileNodeId: string;
  filePath: string;
  operationKey: string;
  revision: number;
}

export interface BoardDocumentUpload extends Omit<BoardDocumentImportRequest, 'filePath'> {
  /** The SHA-256 of the file. */
  assetId: string;
  assetObjectId: string;
  fileName: string;
  kind: BoardDocumentKind;
  sizeBytes: number;
  /** False when the owner of the board had this document already. */
  createdRemoteAsset: boolean;
}

/** Whether the node came to the board. What did not is taken back from the server. */
export type BoardDocumentOutcome = 'committed' | 'aborted';

export interface BoardDocumentCompletion
  extends Pick<
    BoardDocumentUpload,
    'assetId' | 'assetObjectId' | 'boardId' | 'operationKey' | 'revision' | 'sourceFileNodeId'
  > {
  outcome: BoardDocumentOutcome;
}

export interface BoardDocumentCompletionAnswer {
  acknowledged: true;
  outcome: BoardDocumentOutcome;
}

/** By the name alone; null for files that boards do not take as documents. */
export function documentKindOf(fileName: string): BoardDocumentKind | null {
  const [, extension = ''] = /\.([a-z0-9]+)$/.exec(fileName.toLowerCase()) ?? [];
  return USER_DOCUMENT_EXTENSIONS.includes(extension) ? (extension as BoardDocumentKind) : null;
}

/** As many leading bytes as tell what a file really is. */
export const DOCUMENT_SIGNATURE_BYTES = 64 * 1024;

const COMPOUND_FILE_HEAD = '\u00d0\u00cf\u0011\u00e0\u00a1\u00b1\u001a\u00e1';
const SIGNATURES: Readonly<Record<BoardDocumentKind, (head: string) => boolean>> = {
  pdf: (head) => head.startsWith('%PDF-'),
  ppt: (head) => head.startsWith(COMPOUND_FILE_HEAD),
  pptx: (head) =>
    head.startsWith('PK\u0003\u0004') && head.includes('[Content_Types].xml') && head.includes('ppt/presentation.xml'),
  dwg: (head) => /^AC10\d\d/.test(head),
};

/** Whether the beginning of a file, read as Latin-1, is that of its kind. */
export function hasDocumentSignature(kind: BoardDocumentKind, head: string): boolean {
  return SIGNATURES[kind](head);
}
