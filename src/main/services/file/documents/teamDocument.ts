/**
 * Uploads a document of a team board to the team's storage. The server keeps it once a saved board shows it, and
 * deletes documents that no board has shown after a day, so nothing has to be removed from here.
 */
import { createHash, randomUUID } from 'node:crypto';
import { extToMime } from '../../../../shared/assets/assetMimeUtils.ts';
import type { BoardDocumentImportRequest, BoardDocumentKind } from '../../../../shared/board/assets/boardDocuments.ts';
import { codedError, codeOf } from '../../../../shared/errors/codedError.ts';
import type { AccountScope } from '../../../supabase/auth/authSessionProvider.ts';
import type { TeamAssetDesktopClient } from '../../teamAssets/clientContract.ts';
import type { SourceFile } from './sourceFile.ts';

export interface TeamDocumentUpload {
  request: BoardDocumentImportRequest;
  source: SourceFile;
  kind: BoardDocumentKind;
  expectedAccountScope: AccountScope;
}

export type TeamDocumentClient = Pick<TeamAssetDesktopClient, 'start'>;

/** Returns the id of the upload. The document gets its own id only when the board is saved. */
export async function storeTeamDocument(
  client: TeamDocumentClient,
  { request, source, kind, expectedAccountScope }: TeamDocumentUpload,
): Promise<string> {
  if (kind === 'dwg') throw codedError('team_document_import_type_invalid');
  const { boardId, sourceFileNodeId: nodeId, operationKey } = request;
  const blocks: Buffer[] = [];
  await source.send(async (stream) => {
    for await (const block of stream) blocks.push(block);
  });
  const file = { boardId, nodeId, bytes: Buffer.concat(blocks), mimeType: extToMime(kind), fileExt: kind };
  const start = (operationId: string, finalizeRequestId: string) =>
    client.start({ ...file, operationId, finalizeRequestId, expectedAccountScope });
  // The ids are the same after a restart, so that the server continues the same upload. A file that was changed since
  // then needs other ids, because the server refuses different content for an existing upload.
  const name = `${operationKey}:${source.assetId}`;
  const { uploadId, assetId } = await start(uuidOf(`${name}:upload`), uuidOf(`${name}:finalize`)).catch((error) => {
    if (codeOf(error) !== 'team_asset_upload_expired') throw error;
    // The server never continues an expired upload, so start a new one.
    return start(randomUUID(), randomUUID());
  });
  if (assetId !== source.assetId) throw codedError('team_document_import_upload_unconfirmed');
  return uploadId;
}

function uuidOf(name: string): string {
  const hex = createHash('sha256').update(name).digest('hex');
  const variant = ((Number.parseInt(hex.charAt(16), 16) & 0x3) | 0x8).toString(16);
  return [
    hex.slice(0, 8),
    hex.slice(8, 12),
    `5${hex.slice(13, 16)}`,
    `${variant}${hex.slice(17, 20)}`,
    hex.slice(20, 32),
  ].join('-');
}
