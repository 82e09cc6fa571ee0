/** The kinds of documents on boards, and the messages between windows and the main process for uploading them. */

import { USER_DOCUMENT_EXTENSIONS } from '../../assets/assetReadPhysicalKey.ts';
import type { ProjectId } from '../../ids.ts';
import { namesTeamBoard } from '../../teams/teamValues.ts';

export type BoardDocumentKind = 'pdf' | 'ppt' | 'pptx' | 'dwg';

export const MAX_BOARD_DOCUMENT_REVISION = 2_147_483_647;

/** Uploads a document for one node of a board. The server stores it under `operationKey`. */
export interface BoardDocumentImportRequest {
  boardId: ProjectId;
  sourceFileNodeId: string;
  filePath: string;
  operationKey: string;
  revision: number;
}

export interface BoardDocumentUpload extends Omit<BoardDocumentImportRequest, 'filePath'> {
  /** The SHA-256 hash of the file. */
  assetId: string;
  assetObjectId: string;
  fileName: string;
  kind: BoardDocumentKind;
  sizeBytes: number;
  /** False if the owner of the board already had this document. */
  createdRemoteAsset: boolean;
}

/** Whether the node was added to the board. If not, the upload is deleted from the server. */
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

/** Determines the kind by the file extension. Returns null for files that can't be used as documents. */
export function documentKindOf(fileName: string): BoardDocumentKind | null {
  const [, extension = ''] = /\.([a-z0-9]+)$/.exec(fileName.toLowerCase()) ?? [];
  return USER_DOCUMENT_EXTENSIONS.includes(extension) ? (extension as BoardDocumentKind) : null;
}

/** The storage of teams accepts no CAD drawings. They can be uploaded to the project's files instead. */
export function isDocumentForBoard(boardId: ProjectId, fileName: string): boolean {
  return !namesTeamBoard(boardId) || documentKindOf(fileName) !== 'dwg';
}

/** The number of leading bytes that are needed to recognize a file. */
export const DOCUMENT_SIGNATURE_BYTES = 64 * 1024;

const COMPOUND_FILE_HEAD = '\u00d0\u00cf\u0011\u00e0\u00a1\u00b1\u001a\u00e1';
const SIGNATURES: Readonly<Record<BoardDocumentKind, (head: string) => boolean>> = {
  pdf: (head) => head.startsWith('%PDF-'),
  ppt: (head) => head.startsWith(COMPOUND_FILE_HEAD),
  pptx: (head) =>
    head.startsWith('PK\u0003\u0004') && head.includes('[Content_Types].xml') && head.includes('ppt/presentation.xml'),
  dwg: (head) => /^AC10\d\d/.test(head),
};

/** Checks the start of a file, decoded as Latin-1, against the expected kind. */
export function hasDocumentSignature(kind: BoardDocumentKind, head: string): boolean {
  return SIGNATURES[kind](head);
}
