/**
 * Converts documents of older releases to the current format. Their folder and id stay the same. The new manifest is
 * written last: until then, the old document exists and can be migrated again.
 */
import { createDefaultMasterPage } from '../../../shared/drawing/defaultMasterPage.ts';
import { assertOverlayMediaReferences } from '../../../shared/drawing/drawingDocumentRepository.ts';
import { createFramedSourceImageDescriptor } from '../../../shared/drawing/drawingImageObject.ts';
import {
  DRAWING_MULTI_PAGE_SCHEMA_VERSION,
  type DrawingManifest,
  masterSummary,
  normalizeManifest,
  pageSummary,
} from '../../../shared/drawing/drawingManifest.ts';
import { normalizePage } from '../../../shared/drawing/drawingPages.ts';
import {
  DRAWING_DOCUMENT_SCHEMA_VERSION,
  type LegacyDrawingDocument,
  normalizeLegacyDocument,
} from '../../../shared/drawing/legacyDrawingDocument.ts';
import { normalizePageSetup } from '../../../shared/drawing/pageSetup.ts';
import { decodeSourceBuffer } from '../../../shared/drawing/sourcePictures.ts';
import { codedError } from '../../../shared/errors/codedError.ts';
import { finiteNumberOf, type LooseRecord, listOf, recordOf } from '../../../shared/records/looseValues.ts';
import { readJsonIfSound } from '../../utils/damagedFiles.ts';
import { type NormalizedImage, sourceMedia, validateStoredMediaFiles } from './drawingImages.ts';
import * as paths from './drawingPaths.ts';
import type { StorageParts } from './drawingStorageContract.ts';
import { ensureMediaFile } from './mediaOperations.ts';
import { validateDecodedImage } from './validateDecodedImage.ts';

/**
 * readOld compares this number with the one in the file to recognize the format.
 */
const V3_SCHEMA_VERSION = 3;
/**
 * A fixed id lets a repeated migration write to the same page and preview paths, instead of
 * leaving a second page behind after an interruption.
 */
const LEGACY_PAGE_ID = 'page_legacy';

/** An older format of manifests: its number, its reader, and where copies of the old files are kept. */
interface OldFormat<Old extends { revision: number; updatedAt: string }> {
  /**
   * A file with another number is ignored by the search for this format.
   */
  schemaVersion: number;
  /**
   * May throw on an incomplete manifest. readOld then treats that file as absent.
   */
  read(value: LooseRecord): Old;
  /**
   * The first path takes the generation that is migrated, the second the old backup.
   */
  copies: readonly [current: typeof paths.drawingDocumentV3Path, backup: typeof paths.drawingDocumentV3BackupPath];
}

/**
 * The pages of this format are already separate files, so its reader only has to bring the
 * manifest into the current shape.
 */
const V3: OldFormat<DrawingManifest> = {
  schemaVersion: V3_SCHEMA_VERSION,
  /** This format had no master page. */
  read(value) {
    const updatedAt = value.updatedAt ?? new Date().toISOString();
    // Changes only the value in memory. The master page entry is provisional and lets the manifest
    // be read as a current one. migrateV3 replaces it with the summary of a real master page.
    const head = { ...value, schemaVersion: DRAWING_MULTI_PAGE_SCHEMA_VERSION, masterPage: { revision: 1, updatedAt } };
    return normalizeManifest(head, { requireSchemaVersion: true, now: String(updatedAt) });
  },
  copies: [paths.drawingDocumentV3Path, paths.drawingDocumentV3BackupPath],
};

/**
 * In this format the manifest holds the drawing itself, so migrateSinglePage has to make a page
 * from it.
 */
const LEGACY: OldFormat<LegacyDrawingDocument> = {
  schemaVersion: DRAWING_DOCUMENT_SCHEMA_VERSION,
  read: normalizeLegacyDocument,
  copies: [paths.drawingDocumentLegacyPath, paths.drawingDocumentLegacyBackupPath],
};

/**
 * Both migrations follow one order: check the old content, keep copies of the old manifests, write
 * the new parts, and write the manifest last.
 */
export function createDrawingMultiPageMigration({ rootDir, localFiles, files, storage }: StorageParts) {
  // Tries the later format first, so a readable V3 manifest wins over a legacy one whatever their
  // revisions. It does not look for a current manifest, so the caller must know that the document
  // needs migration.
  async function migrateLegacy(documentId: string): Promise<void> {
    const head = await newestOf(V3, documentId);
    if (head) return migrateV3(head);
    const document = await newestOf(LEGACY, documentId);
    if (!document) throw codedError('drawing_document_not_found');
    return migrateSinglePage(document);
  }

  // Keeps the page files as they are and adds only a master page and a new manifest.
  async function migrateV3({ value: old, file }: Generation<DrawingManifest>): Promise<void> {
    // The time of the old document is used throughout, so that migration does not count as an
    // edit.
    const { id: documentId, pageSetup, pageChrome, updatedAt: now } = old;
    const masterPage = createDefaultMasterPage({ documentId, pageSetup, pageChrome, now });
    // Reads every page before the first write. One missing page or unknown picture stops the
    // migration with the old manifests untouched.
    for (const { id } of old.pages) {
      const { page } = await storage.readPage(documentId, id, pageSetup);
      if (!page) throw codedError('drawing_document_page_not_found');
      assertOverlayMediaReferences(page.overlayJson, old.overlayMedia);
    }
    await validateStoredMediaFiles({ documentId, mediaEntries: old.overlayMedia, localFiles, rootDir });
    // Must come before writeManifest, which puts the new format in the place of the old manifest.
    await keepSafetyCopies(V3, documentId, file);
    await storage.writeMaster(masterPage, pageSetup);
    // The revision and the other fields of the old manifest are kept. Only the provisional master
    // page entry is replaced.
    await storage.writeManifest(normalizeManifest({ ...old, masterPage: masterSummary(masterPage) }, { now }));
  }

  // Turns the single drawing into a document with one page. The source image, which used to be a
  // separate file, becomes the lowest object on that page.
  async function migrateSinglePage({ value: old, file }: Generation<LegacyDrawingDocument>): Promise<void> {
    const { id: documentId, updatedAt: now } = old;
    const { canvasWidth: width, canvasHeight: height } = old;
    const pageSetup = normalizePageSetup({ preset: 'legacy', width, height });
    const picture = old.kind === 'image-overlay' ? await sourcePictureOf(old) : null;
    // A new array, because the picture may be added and the list of the old document should not
    // change.
    const media = [...old.overlayMedia];
    if (picture) {
      if (!media.some(({ id }) => id === picture.media.id)) media.push(picture.media);
      // The file must be in place before the validation below, which is given the entry of this
      // picture too.
      await ensureMediaFile({ files, localFiles, rootDir }, documentId, picture);
    }
    await validateStoredMediaFiles({ documentId, mediaEntries: media, localFiles, rootDir });

    const drawn = listOf(old.overlayJson.objects);
    // The marks can be stored in the coordinates of another canvas, which the image filled.
    const { background } = old.overlayJson;
    // Gives null for a document without a source image, and the page then holds only the marks.
    const image = picture && createFramedSourceImageDescriptor(picture.media.id, pageSetup, picture.media, background);
    // The page starts at revision 1, while the manifest below continues the old count. A document
    // at revision 7 gets a page at 1 and a manifest at 7.
    const page = normalizePage(
      {
        id: LEGACY_PAGE_ID,
        documentId,
        title: old.title,
        canvasBackground: old.canvasBackground,
        overlayJson: { ...old.overlayJson, objects: image ? [image, ...drawn] : drawn },
        revision: 1,
        createdAt: old.createdAt,
        updatedAt: now,
      },
      { pageSetup, now },
    );
    // Checked after the image is added, so its reference is covered as well as those of the marks.
    assertOverlayMediaReferences(page.overlayJson, media);
    const masterPage = createDefaultMasterPage({ documentId, pageSetup, now });
    const manifest = normalizeManifest(
      {
        id: documentId,
        title: old.title,
        pageSetup,
        editorState: old.editorState,
        overlayMedia: media,
        sourceAssetId: old.sourceAssetId,
        sourceNodeId: old.sourceNodeId,
        sourceLabel: old.sourceLabel,
        sourceMime: old.sourceMime,
        revision: old.revision,
        createdAt: old.createdAt,
        updatedAt: now,
        lastOpenedAt: old.lastOpenedAt,
        masterPage: masterSummary(masterPage),
        pages: [pageSummary(page, 0)],
      },
      { now },
    );
    // The checks are finished here, and the old manifests are copied before the parts of the new
    // format are written.
    await keepSafetyCopies(LEGACY, documentId, file);
    await storage.writePage(page, pageSetup);
    await storage.writeMaster(masterPage, pageSetup);
    const preview = paths.drawingDocumentPreviewPath(documentId, rootDir);
    // The old preview showed the whole drawing, which is now the only page. It is copied, not
    // moved, so the old document still has it if the migration stops here.
    if (await localFiles.exists(preview)) {
      await files.copy(preview, paths.drawingDocumentPagePreviewPath(documentId, LEGACY_PAGE_ID, rootDir));
    }
    await storage.writeManifest(manifest);
  }

  /** Returns the image on which the old document was drawn. */
  async function sourcePictureOf({ id, sourceFile }: LegacyDrawingDocument): Promise<NormalizedImage> {
    const file = localFiles.join(paths.drawingDocumentDir(id, rootDir), sourceFile ?? '');
    // Without a file name, the path above is just the folder, which may well exist. The name is
    // therefore tested first.
    if (!sourceFile || !(await localFiles.exists(file))) throw codedError('drawing_document_legacy_source_missing');
    const picture = decodeSourceBuffer(await localFiles.readFile(file));
    // The entry is derived from the same bytes that are returned for the media file, so the two
    // match.
    return { media: await sourceMedia(picture, await validateDecodedImage(picture)), buffer: picture.bytes };
  }

  /** Prefers the highest revision, then the latest time, then the order current, next, backup. */
  async function newestOf<Old extends { revision: number; updatedAt: string }>(
    format: OldFormat<Old>,
    documentId: string,
  ): Promise<Generation<Old> | null> {
    // The order of this list decides ties, because sorting keeps equal items in their order.
    const heads = [
      paths.drawingDocumentConfigPath(documentId, rootDir),
      paths.drawingDocumentNextPath(documentId, rootDir),
      paths.drawingDocumentBackupPath(documentId, rootDir),
    ];
    // The results keep the order of the paths, whichever file is read first. An error from one
    // read rejects the whole search.
    const generations = await Promise.all(
      heads.map(async (file) => {
        const value = await readOld(format, documentId, file);
        return value && { value, file };
      }),
    );
    // The default turns the undefined of an empty list into null.
    const [newest = null] = generations
      .filter((generation) => generation !== null)
      .sort(({ value: first }, { value: second }) => {
        // With revisions 4, 5 and 5 in current, next and backup, current loses, and the later time
        // decides between the other two.
        if (first.revision !== second.revision) return second.revision - first.revision;
        // The times are compared as text, which matches their order in time as long as they share
        // one ISO format.
        return first.updatedAt === second.updatedAt ? 0 : first.updatedAt < second.updatedAt ? 1 : -1;
      });
    return newest;
  }

  // Returns null for a file of another format or document as well as for an incomplete one, so
  // newestOf can go on with the remaining files.
  async function readOld<Old extends { revision: number; updatedAt: string }>(
    { schemaVersion, read }: OldFormat<Old>,
    documentId: string,
    file: string,
  ): Promise<Old | null> {
    // Throws if the file is only locked: an older generation would replace saved work.
    const value = recordOf(await readJsonIfSound(file, localFiles));
    // The id must match the folder, or the manifest of another document could be migrated under
    // this id.
    if (value.id !== documentId || finiteNumberOf(value.schemaVersion) !== schemaVersion) return null;
    try {
      return read(value);
    } catch {
      return null; // Another generation may be complete.
    }
  }

  // Must run while the old manifests are still in place.
  async function keepSafetyCopies<Old extends { revision: number; updatedAt: string }>(
    { schemaVersion, copies }: OldFormat<Old>,
    documentId: string,
    chosen: string,
  ): Promise<void> {
    const [copyPath, backupCopyPath] = copies;
    // The chosen file can be the next or backup file, so the copy holds the generation that was
    // really migrated, not just the current file.
    await files.copy(chosen, copyPath(documentId, rootDir));
    const backup = paths.drawingDocumentBackupPath(documentId, rootDir);
    const { schemaVersion: backupVersion } = recordOf(await readJsonIfSound(backup, localFiles));
    // A backup in a different format is not copied, because it would take the name reserved for
    // this one.
    if (finiteNumberOf(backupVersion) === schemaVersion) await files.copy(backup, backupCopyPath(documentId, rootDir));
    // Makes the new folder entries durable before the caller goes on to replace the manifest.
    await files.flushFolder(paths.drawingDocumentDir(documentId, rootDir));
  }

  return {
    migrateLegacy,
    /** Returns whether there is a readable document in an older format. */
    async hasOldDocument(documentId: string): Promise<boolean> {
      // Searches in the same order as migrateLegacy. It reads only manifests, so a missing page or
      // picture can still stop the migration after this returns true.
      return Boolean((await newestOf(V3, documentId)) ?? (await newestOf(LEGACY, documentId)));
    },
  };
}

/**
 * A manifest that was read, with the path it came from. keepSafetyCopies needs the path, because
 * any of the three files can be the newest.
 */
interface Generation<Old> {
  value: Old;
  file: string;
}
