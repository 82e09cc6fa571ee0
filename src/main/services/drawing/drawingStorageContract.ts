/** What the generation storage of drawing documents offers; `drawingStorage.ts` does it. */
import type { DrawingManifest } from '../../../shared/drawing/drawingManifest.ts';
import type { DrawingMasterPage, DrawingPage } from '../../../shared/drawing/drawingPages.ts';
import type { DrawingPageSetup } from '../../../shared/drawing/pageSetup.ts';

/** Every record has a current file, a next one while it is being written, and a backup of the version before. */
export type GenerationSource = 'current' | 'next' | 'backup';

export interface DrawingGenerationCandidate<Stored> {
  source: GenerationSource;
  value: Stored;
  filePath: string;
}

interface ReadResult {
  /** The record was not read from its current file. */
  recovered: boolean;
  source: GenerationSource | null;
}

/** A head and the one master page that goes with it; both or neither. */
export type DrawingDocumentState =
  | {
      manifest: DrawingManifest;
      masterPage: DrawingMasterPage;
      recovered: boolean;
      manifestSource: GenerationSource;
      masterSource: GenerationSource;
    }
  | { manifest: null; masterPage: null; recovered: false; manifestSource: null; masterSource: null };

/**
 * Reads the newest valid generation and never repairs one. Writes are durable when they resolve. It takes no lock: call
 * it inside `DrawingRepository.withDocument`.
 */
export interface DrawingStorage {
  readonly rootDir: string;
  /** Newest first. */
  readManifestCandidates(documentId: string): Promise<DrawingGenerationCandidate<DrawingManifest>[]>;
  readManifest(documentId: string): Promise<ReadResult & { manifest: DrawingManifest | null }>;
  readPage(
    documentId: string,
    pageId: string,
    pageSetup: DrawingPageSetup,
  ): Promise<ReadResult & { page: DrawingPage | null }>;
  readMaster(
    documentId: string,
    pageSetup: DrawingPageSetup,
    expectedRevision?: number,
  ): Promise<ReadResult & { masterPage: DrawingMasterPage | null }>;
  /** Reads the newest head whose master page exists. */
  readDocumentState(documentId: string): Promise<DrawingDocumentState>;
  /** A written record is read back only if its revision is higher than every stored one. */
  writeManifest(manifest: DrawingManifest): Promise<DrawingManifest>;
  writePage(page: DrawingPage, pageSetup: DrawingPageSetup): Promise<DrawingPage>;
  writeMaster(masterPage: DrawingMasterPage, pageSetup: DrawingPageSetup): Promise<DrawingMasterPage>;
  /** Writes this head to the backup too, so that no older one lists pages that were deleted permanently. */
  alignManifestBackup(manifest: DrawingManifest): Promise<void>;
  /** Deletes a staged head whose write failed. Returns false if none of that revision was staged. */
  discardManifestNext(documentId: string, revision: number): Promise<boolean>;
}
