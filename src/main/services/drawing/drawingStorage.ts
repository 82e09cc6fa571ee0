/**
 * Reads and writes the records of drawing documents in three generations. A write creates the next file, moves the
 * current one to the backup, and takes its place. After a crash, the newest complete generation is read.
 */
import { setImmediate as nextTurn } from 'node:timers/promises';
import { checkOverlayInSlices } from '../../../shared/drawing/drawingDocumentRepository.ts';
import { type DrawingManifest, normalizeManifest } from '../../../shared/drawing/drawingManifest.ts';
import {
  type DrawingMasterPage,
  type DrawingPage,
  normalizeMasterPage,
  normalizePage,
} from '../../../shared/drawing/drawingPages.ts';
import type { DrawingPageSetup } from '../../../shared/drawing/pageSetup.ts';
import type { RecordVersion } from '../../../shared/drawing/recordVersion.ts';
import { codedError } from '../../../shared/errors/codedError.ts';
import { recordOf } from '../../../shared/records/looseValues.ts';
import { isDamage } from '../../utils/damagedFiles.ts';
import { type LocalFileStorage, localFileStorageService } from '../storage/localFileStorageService.ts';
import { createDrawingFiles, type DrawingFiles } from './drawingFiles.ts';
import * as paths from './drawingPaths.ts';
import type { DrawingGenerationCandidate, DrawingStorage, GenerationSource } from './drawingStorageContract.ts';
import { createParsedRecords } from './parsedRecords.ts';
import { recordBytes } from './recordJson.ts';

export const MAX_MANIFEST_JSON_BYTES = 4 * 1024 * 1024;
export const MAX_PAGE_JSON_BYTES = 8 * 1024 * 1024;
export const PAGE_LIMIT = { maxBytes: MAX_PAGE_JSON_BYTES, tooLarge: 'drawing_document_page_too_large' };

/** In order of preference for equal generations. */
const SOURCES: readonly GenerationSource[] = ['current', 'next', 'backup'];

interface RecordKind<Stored extends RecordVersion> {
  files: Readonly<Record<GenerationSource, string>>;
  maxBytes: number;
  tooLarge: string;
  /** Throws unless the value is a valid record of the requested document. */
  read(value: unknown): Stored;
  /** Part of the cache key, because the same file gives another record for another page size. */
  variant: string;
}

const FROM_FILE = { requireSchemaVersion: true };

export function createDrawingMultiPageStorage({
  rootDir,
  localFiles = localFileStorageService,
  files = createDrawingFiles(localFiles, rootDir),
}: {
  rootDir: string;
  localFiles?: LocalFileStorage;
  files?: DrawingFiles;
}): DrawingStorage {
  const parsed = createParsedRecords();

  function manifestKind(documentId: string): RecordKind<DrawingManifest> {
    return {
      files: {
        current: paths.drawingDocumentConfigPath(documentId, rootDir),
        next: paths.drawingDocumentNextPath(documentId, rootDir),
        backup: paths.drawingDocumentBackupPath(documentId, rootDir),
      },
      maxBytes: MAX_MANIFEST_JSON_BYTES,
      tooLarge: 'drawing_document_manifest_too_large',
      variant: '',
      read: (value) => ofDocument(normalizeManifest(value, FROM_FILE), 'id', documentId),
    };
  }

  function pageKind(documentId: string, pageId: string, pageSetup: DrawingPageSetup): RecordKind<DrawingPage> {
    return {
      files: {
        current: paths.drawingDocumentPagePath(documentId, pageId, rootDir),
        next: paths.drawingDocumentPageNextPath(documentId, pageId, rootDir),
        backup: paths.drawingDocumentPageBackupPath(documentId, pageId, rootDir),
      },
      ...PAGE_LIMIT,
      variant: sizeOf(pageSetup),
      read(value) {
        const page = ofDocument(normalizePage(value, { ...FROM_FILE, pageSetup }), 'documentId', documentId);
        return ofDocument(page, 'id', pageId);
      },
    };
  }

  function masterKind(documentId: string, pageSetup: DrawingPageSetup): RecordKind<DrawingMasterPage> {
    return {
      files: {
        current: paths.drawingDocumentMasterPath(documentId, rootDir),
        next: paths.drawingDocumentMasterNextPath(documentId, rootDir),
        backup: paths.drawingDocumentMasterBackupPath(documentId, rootDir),
      },
      maxBytes: MAX_PAGE_JSON_BYTES,
      tooLarge: 'drawing_document_master_too_large',
      variant: sizeOf(pageSetup),
      read: (value) => ofDocument(normalizeMasterPage(value, { ...FROM_FILE, pageSetup }), 'documentId', documentId),
    };
  }

  async function readCandidates<Stored extends RecordVersion>(kind: RecordKind<Stored>) {
    const generations = await Promise.all(
      SOURCES.map(async (source) => {
        const filePath = kind.files[source];
        const value = await readRecord(kind, filePath);
        return value && { source, value, filePath };
      }),
    );
    return generations.filter((candidate) => candidate !== null).sort(newestFirst);
  }

  /** Returns null for a file that is missing, damaged, of another format or of another document. */
  async function readRecord<Stored extends RecordVersion>(kind: RecordKind<Stored>, file: string) {
    const bytes = await readBytes(file);
    if (!bytes) return null;
    const key = recordKey(kind);
    const known = parsed.get(key, bytes);
    if (known) return known as Stored;
    try {
      const record = await readValue(kind, JSON.parse(bytes.toString()));
      parsed.add(key, bytes, record);
      return record;
    } catch {
      return null; // Another generation is used instead.
    }
  }

  async function readValue<Stored extends RecordVersion>(kind: RecordKind<Stored>, value: unknown): Promise<Stored> {
    await checkOverlayInSlices(recordOf(value).overlayJson, nextTurn);
    return kind.read(value);
  }

  async function readBytes(file: string): Promise<Buffer | null> {
    return localFiles.readFile(file).catch((error) => {
      // The file may be intact. Reading an older generation instead would lose saved data.
      if (!isDamage(error)) throw error;
      return null;
    });
  }

  /** `after` is the write of a record that must exist before this one. Both are written and flushed at the same time. */
  async function writeRecord<Stored extends RecordVersion>(
    kind: RecordKind<Stored>,
    record: Stored,
    after?: Promise<unknown>,
  ): Promise<Stored> {
    const { current, next, backup } = kind.files;
    const folder = localFiles.dirname(current);
    const [staged, earlier] = await Promise.allSettled([stageVerified(kind, next, record), after]);
    if (staged.status === 'rejected') throw staged.reason;
    const { staging, bytes } = staged.value;
    if (earlier.status === 'rejected') {
      await localFiles.removeFile(staging);
      throw earlier.reason;
    }
    // Don't write the next file in place: after a write that failed late, that file is the newest generation.
    await localFiles.rename(staging, next);
    if (await readRecord(kind, current)) await files.copy(current, backup);
    await localFiles.rename(next, current);
    await files.flushFolder(folder);
    if (!(await readBytes(current))?.equals(bytes)) throw codedError('drawing_document_commit_verify_failed');
    return record;
  }

  /** Writes the record next to the file. The caller renames it. */
  async function stageVerified<Stored extends RecordVersion>(kind: RecordKind<Stored>, file: string, record: Stored) {
    const bytes = await recordBytes(record, kind);
    await files.makeFolder(localFiles.dirname(file));
    const staging = await files.stage(file, bytes);
    // Compare the bytes and validate the record instead of parsing the text, which would block the event loop for a
    // large page.
    const isWritten = (await readBytes(staging))?.equals(bytes);
    const readable = isWritten && (await readValue(kind, record).catch(() => null));
    if (!readable) {
      await localFiles.removeFile(staging);
      throw codedError('drawing_document_write_verify_failed');
    }
    parsed.add(recordKey(kind), bytes, readable);
    return { staging, bytes };
  }

  async function readMaster(documentId: string, pageSetup: DrawingPageSetup, expectedRevision?: number) {
    const candidates = await readCandidates(masterKind(documentId, pageSetup));
    const { value, ...from } = newestOf(
      candidates.filter(({ value }) => expectedRevision === undefined || value.revision === expectedRevision),
    );
    return { masterPage: value, ...from };
  }

  const storage: DrawingStorage = {
    rootDir,
    readManifestCandidates: (documentId) => readCandidates(manifestKind(documentId)),
    async readManifest(documentId) {
      const { value, ...from } = newestOf(await readCandidates(manifestKind(documentId)));
      return { manifest: value, ...from };
    },
    async readPage(documentId, pageId, pageSetup) {
      const { value, ...from } = newestOf(await readCandidates(pageKind(documentId, pageId, pageSetup)));
      return { page: value, ...from };
    },
    readMaster,
    async readDocumentState(documentId) {
      for (const { value: manifest, source } of await readCandidates(manifestKind(documentId))) {
        const master = await readMaster(documentId, manifest.pageSetup, manifest.masterPage.revision);
        if (!master.masterPage || !master.source) continue;
        const recovered = source !== 'current' || master.recovered;
        const sources = { manifestSource: source, masterSource: master.source };
        return { manifest, masterPage: master.masterPage, recovered, ...sources };
      }
      return { manifest: null, masterPage: null, recovered: false, manifestSource: null, masterSource: null };
    },

    writeManifest: (manifest, after) => writeRecord(manifestKind(manifest.id), manifest, after),
    writePage: (page, pageSetup) => writeRecord(pageKind(page.documentId, page.id, pageSetup), page),
    async writeMaster(masterPage, pageSetup) {
      // The manifest names one version of the master page. After a crash, that version may exist only in the backup,
      // which this write is about to replace. Without it, the document could not be opened any more.
      const { documentId } = masterPage;
      const state = await storage.readDocumentState(documentId);
      if (state.manifest && state.masterSource !== 'current') {
        await writeRecord(masterKind(documentId, state.manifest.pageSetup), state.masterPage);
      }
      return writeRecord(masterKind(documentId, pageSetup), masterPage);
    },

    async alignManifestBackup(manifest) {
      const kind = manifestKind(manifest.id);
      const { staging } = await stageVerified(kind, kind.files.backup, manifest);
      await localFiles.rename(staging, kind.files.backup);
      await files.flushFolder(localFiles.dirname(kind.files.backup));
    },
    async discardManifestNext(documentId, revision) {
      const kind = manifestKind(documentId);
      if ((await readRecord(kind, kind.files.next))?.revision !== revision) return false;
      return localFiles.removeFile(kind.files.next);
    },
  };
  return storage;
}

function recordKey({ files, variant }: Pick<RecordKind<never>, 'files' | 'variant'>): string {
  return `${files.current}:${variant}`;
}

function newestOf<Stored>(candidates: readonly DrawingGenerationCandidate<Stored>[]) {
  const [newest] = candidates;
  if (!newest) return { value: null, recovered: false, source: null };
  return { value: newest.value, recovered: newest.source !== 'current', source: newest.source };
}

function newestFirst<Stored extends RecordVersion>(
  { value: first, source: firstSource }: DrawingGenerationCandidate<Stored>,
  { value: second, source: secondSource }: DrawingGenerationCandidate<Stored>,
): number {
  if (first.revision !== second.revision) return second.revision - first.revision;
  if (first.updatedAt !== second.updatedAt) return first.updatedAt < second.updatedAt ? 1 : -1;
  return SOURCES.indexOf(firstSource) - SOURCES.indexOf(secondSource);
}

function ofDocument<Stored, Key extends keyof Stored>(record: Stored, key: Key, expected: Stored[Key]): Stored {
  if (record[key] !== expected) throw codedError('drawing_document_record_foreign');
  return record;
}

function sizeOf({ width, height }: DrawingPageSetup): string {
  return `${width}x${height}`;
}
