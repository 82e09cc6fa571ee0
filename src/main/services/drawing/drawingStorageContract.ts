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
  /** The newest head that has its master page. */
  readDocumentState(documentId: string): Promise<DrawingDocumentState>;
  /** A written record is read back only if its revision is higher than every stored one. */
  writeManifest(manifest: DrawingManifest): Promise<DrawingManifest>;
  writePage(page: DrawingPage, pageSetup: DrawingPageSetup): Promise<DrawingPage>;
  writeMaster(masterPage: DrawingMasterPage, pageSetup: DrawingPageSetup): Promise<DrawingMasterPage>;
  /** Makes the backup hold this head too, so that no older one lists pages that are gone for good. */
  alignManifestBackup(manifest: DrawingManifest): Promise<void>;
  /** Takes back a head whose write failed after it was staged. False: none of that revision was staged. */
  discardManifestNext(documentId: string, revision: number): Promise<boolean>;
}
