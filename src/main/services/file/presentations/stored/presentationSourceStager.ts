/** Creates a private copy of a stored presentation for the conversion programs, and verifies its content. */
import type { Stats } from 'node:fs';
import { hasDocumentSignature } from '../../../../../shared/board/assets/boardDocuments.ts';
import { codedError } from '../../../../../shared/errors/codedError.ts';
import { sha256Of } from '../../../../utils/contentHash.ts';
import { localFileStorageService as files } from '../../../storage/localFileStorageService.ts';
import { createJobFolder } from '../jobFolders.ts';
import { makePresentationSafe } from '../safePresentation.ts';
import type { PresentationKind } from './engine.ts';

export interface PresentationSource {
  kind: PresentationKind;
  bytes: Uint8Array;
  checksumSha256: string;
}

export interface StagedPresentationSource {
  filePath: string;
  /** True if links to images or other content were removed from the copy. */
  hasMissingLinks: boolean;
  dispose(): Promise<void>;
}

export async function stagePresentationSource(
  { kind, bytes, checksumSha256 }: PresentationSource,
  stagingRoot: string,
): Promise<StagedPresentationSource> {
  const folder = await createJobFolder(stagingRoot);
  const filePath = files.join(folder.path, `source.${kind}`);
  let hasMissingLinks: boolean;
  try {
    const handle = await files.open(filePath, 'wx+', 0o600);
    try {
      await handle.writeFile(bytes);
      await handle.sync();
      const written = Buffer.alloc(bytes.length);
      const { bytesRead } = await handle.read(written, 0, written.length, 0);
      const identity = fileIdentity(await handle.stat());
      if (bytesRead !== bytes.length || (await sha256Of(written)) !== checksumSha256) {
        throw codedError('board_document_presentation_staging_asset_mismatch');
      }
      // Valid presentations can have their key parts anywhere, so the whole file is searched.
      if (!hasDocumentSignature(kind, written.toString('latin1'))) {
        throw codedError('board_document_presentation_staging_signature_invalid');
      }
      if (fileIdentity(await files.lstat(filePath)) !== identity) {
        throw codedError('board_document_presentation_staging_path_changed');
      }
    } finally {
      await handle.close();
    }
    hasMissingLinks = await makePresentationSafe(filePath);
  } catch (error) {
    await folder.dispose();
    throw error;
  }
  return { filePath, hasMissingLinks, dispose: folder.dispose };
}

/** Does not include the times, because Windows may set them only when the file is closed. */
function fileIdentity({ dev, ino, size }: Stats): string {
  return [dev, ino, size].join('|');
}
