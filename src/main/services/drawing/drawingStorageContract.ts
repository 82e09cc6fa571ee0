/** The interface of the generation storage for drawing documents. `drawingStorage.ts` implements it. */
import type { DrawingManifest } from '../../../shared/drawing/drawingManifest.ts';
import type { DrawingMasterPage, DrawingPage } from '../../../shared/drawing/drawingPages.ts';
import type { DrawingPageSetup } from '../../../shared/drawing/pageSetup.ts';
import type { LocalFileStorage } from '../storage/localFileStorageService.ts';
import type { DrawingFiles } from './drawingFiles.ts';

/** Every record has a current file, a next file while it is being written, and a backup of the previous version. */
export type GenerationSource = 'current' | 'next' | 'backup';

export interface DrawingGenerationCandidate<Stored> {
  source: GenerationSource;
  value: Stored;
  filePath: string;
}

interface ReadResult {
  /** True if the record was not read from its current file. */
  recovered: boolean;
  source: GenerationSource | null;
}

/** A manifest and the master page version that belongs to it. Either both exist or neither. */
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
 * Reads return the newest valid generation and never repair anything. Writes are durable when they resolve. There is no
 * lock here: call these functions inside `DrawingRepository.withDocument`.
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
  /** Reads the newest manifest whose master page exists. */
  readDocumentState(documentId: string): Promise<DrawingDocumentState>;
  /**
   * A written record is used only if its revision is higher than all stored ones. Pass the running write of a page as
   * `pageWrite`: the manifest is flushed at the same time, but takes effect only after the page. If the page can't be written,
   * the manifest stays unchanged.
   */
  writeManifest(manifest: DrawingManifest, pageWrite?: Promise<unknown>): Promise<DrawingManifest>;
  writePage(page: DrawingPage, pageSetup: DrawingPageSetup): Promise<DrawingPage>;
  writeMaster(masterPage: DrawingMasterPage, pageSetup: DrawingPageSetup): Promise<DrawingMasterPage>;
  /** Writes this manifest to the backup too, so that no older one lists pages that were deleted permanently. */
  alignManifestBackup(manifest: DrawingManifest): Promise<void>;
  /** Deletes a staged manifest whose write failed. Returns false if no manifest of that revision was staged. */
  discardManifestNext(documentId: string, revision: number): Promise<boolean>;
}

/** What the storage of all operations on documents consists of. */
export interface StorageParts {
  rootDir: string;
  localFiles: LocalFileStorage;
  files: DrawingFiles;
  storage: DrawingStorage;
}
