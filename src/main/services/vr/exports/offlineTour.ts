/** Exports a tour as a ZIP archive that works in any browser, without a network and without this program. */

import { hideMetadataIn, type Mask } from '../../../../../server/shared/mediaMetadata/metadataMasks.ts';
import { codedError } from '../../../../shared/errors/codedError.ts';
import { buildVrExportManifest, type VrExportManifest } from '../../../../shared/vr/exports/vrExportManifest.ts';
import {
  EXPORT_CONFIG_ENTRY,
  mapViewerArchivePath,
  rewriteViewerIndexHtml,
  VIEWER_INDEX_ENTRY,
  vrAssetDataScriptAround,
} from '../../../../shared/vr/exports/vrExportZipPlanner.ts';
import type { VrPublicProjectConfig } from '../../../../shared/vr/model.ts';
import { normalizeVrProject } from '../../../../shared/vr/project.ts';
import { createPublicVrProjectConfig } from '../../../../shared/vr/publicForm.ts';
import { withoutHiddenContent } from '../../../../shared/vr/shownContent.ts';
import { localFileStorageService } from '../../storage/localFileStorageService.ts';
import { HUFFMAN_ONLY, type ZipStreamEntry, zipStream } from '../../storage/zipStream.ts';
import { vrScopedLocalFileStorageService as files } from '../account/vrScopedLocalFileStorageService.ts';
import {
  alignVrProjectAssetReferencesToSources,
  collectManifestAssetSources,
  type VrExportAssetSource,
} from './exportAssetSources.ts';
import { readExportFile } from './exportFile.ts';
import type { ExportTask } from './exportTask.ts';
import { findPrivateMetadata } from './privateMetadata.ts';

/**
 * Holds what `buildVrExportZip` needs, so that missing files are reported before any output is
 * written. The sources were collected from the tour before its conversion to the public form, the
 * manifest was built after it.
 */
export interface VrExportPackagePlan {
  readonly normalizedProject: VrPublicProjectConfig;
  readonly manifest: VrExportManifest;
  readonly viewerFiles: readonly ViewerFile[];
  readonly manifestAssetSources: readonly VrExportAssetSource[];
}

interface ViewerFile {
  readonly archivePath: string;
  readonly path: string;
}

const STRONG = { level: 9 };
/** Encoding is slower than hashing and blocks the event loop, so these chunks are smaller. */
const ENCODED_PIECE_BYTES = 384 * 1024;

/**
 * `withoutHiddenContent` runs before the first manifest is built, so assets that it removes are
 * neither looked up nor packed.
 */
export async function prepareVrExportServerPackage(project: unknown, viewerDir: string): Promise<VrExportPackagePlan> {
  const normalized = normalizeVrProject(project);
  const stored = normalized?.id ? withoutHiddenContent(normalized) : normalized;
  const viewerFiles = await collectViewerFiles(viewerDir);
  // `collectViewerFiles` returns an empty list for a missing folder, so this check covers that
  // case too.
  if (!viewerFiles.some(({ archivePath }) => archivePath === VIEWER_INDEX_ENTRY)) {
    throw codedError('vr_export_viewer_bundle_missing');
  }
  const manifestAssetSources = await collectManifestAssetSources(buildVrExportManifest(stored));
  // The order matters: the first manifest leads to the stored files, and only their real
  // extensions can correct the tour. An asset declared as `jpg` but stored as `png` gets
  // `extension: 'png'` here, before the public config and the second manifest are derived.
  const aligned = alignVrProjectAssetReferencesToSources(stored, manifestAssetSources);
  const normalizedProject = createPublicVrProjectConfig(aligned);
  return { normalizedProject, manifest: buildVrExportManifest(normalizedProject), viewerFiles, manifestAssetSources };
}

/**
 * Appears if the scripts of the page are missing. Windows extracts only the page when somebody opens it inside the ZIP
 * file, and visitors would see nothing.
 */
const EXTRACT_HINT = `<style>@keyframes appear { to { visibility: visible; } }</style>
<p style="visibility: hidden; margin: 40vh 24px; color: #fff; font: 17px/1.7 sans-serif; text-align: center; animation: appear 0s 3s forwards">
ZIP 파일의 압축을 먼저 푼 다음 index.html을 열어 주세요.<br>
Extract the ZIP file first. Then open index.html.</p>`;

/**
 * Replaces only this exact text. If the root element gets another attribute or some content, the
 * page is returned unchanged and without the hint.
 */
export function addExtractHint(page: string): string {
  return page.replace('<div id="root"></div>', `<div id="root">${EXTRACT_HINT}</div>`);
}

/** Reads one file at a time, so that the memory use doesn't depend on the size of the tour. */
export async function* buildVrExportZip(plan: VrExportPackagePlan, task: ExportTask): AsyncGenerator<Uint8Array> {
  // Counts the stored bytes and not the Base64 text, because `base64Of` also advances by stored
  // bytes. Viewer files and the config don't count towards the progress.
  const sizes = await Promise.all(plan.manifestAssetSources.map(({ sourcePath }) => files.stat(sourcePath)));
  task.begin(sizes.reduce((sum, { size }) => sum + size, 0));
  yield* zipStream([
    ...plan.viewerFiles.map((file) => viewerEntry(file, plan.normalizedProject)),
    textEntry(EXPORT_CONFIG_ENTRY, async () => JSON.stringify(plan.normalizedProject, null, 2)),
    ...plan.manifestAssetSources.map((source) => assetEntry(source, task)),
  ]);
}

/**
 * Walks the folder recursively. `relativePath` is joined with `/` on every system, so a file
 * `app.js` in the folder `js` is passed on as `js/app.js`.
 */
async function collectViewerFiles(folder: string, relativePath = ''): Promise<ViewerFile[]> {
  const here = files.join(folder, relativePath);
  if (!(await localFileStorageService.exists(here))) return [];
  const found: ViewerFile[] = [];
  for (const entry of await localFileStorageService.readDir(here, { withFileTypes: true })) {
    const name = relativePath ? `${relativePath}/${entry.name}` : entry.name;
    if (entry.isDirectory()) found.push(...(await collectViewerFiles(folder, name)));
    // Entries that are neither files nor folders, such as links, are left out, and so are files
    // for which `mapViewerArchivePath` returns nothing.
    const archivePath = entry.isFile() ? mapViewerArchivePath(name) : null;
    if (archivePath) found.push({ archivePath, path: files.join(folder, name) });
  }
  return found;
}

/**
 * Only the index page is read as a whole, because the hint and the config are put into it. The
 * other files are streamed unchanged.
 */
function viewerEntry({ archivePath, path }: ViewerFile, config: VrPublicProjectConfig): ZipStreamEntry {
  if (archivePath !== VIEWER_INDEX_ENTRY) {
    return { name: archivePath, deflate: STRONG, read: () => localFileStorageService.createReadStream(path) };
  }
  return textEntry(archivePath, async () => {
    const page = addExtractHint(await localFileStorageService.readFile(path, 'utf8'));
    return rewriteViewerIndexHtml(page, { config });
  });
}

/**
 * Takes a function instead of a finished text, so that the text is created only when the entry is
 * read.
 */
function textEntry(name: string, text: () => Promise<string>): ZipStreamEntry {
  return {
    name,
    deflate: STRONG,
    async *read() {
      yield Buffer.from(await text());
    },
  };
}

/**
 * Packs the file as a script with a data URL, because browsers block `fetch` in a page that was
 * opened from the disk but still load its scripts. Base64 carries 6 bits in each 8-bit character,
 * and Huffman coding alone recovers most of that without a slow search for repetitions.
 */
function assetEntry({ jsArchivePath, sourcePath, assetId, mimeType }: VrExportAssetSource, task: ExportTask) {
  const { before, after } = vrAssetDataScriptAround(assetId);
  return {
    name: jsArchivePath,
    deflate: HUFFMAN_ONLY,
    async *read() {
      yield Buffer.from(`${before}data:${mimeType};base64,`);
      // `readExportFile` is a generator and opens the file only when `base64Of` starts to read,
      // after the search for metadata has closed its own handle.
      yield* base64Of(readExportFile(sourcePath, ENCODED_PIECE_BYTES), await findPrivateMetadata(sourcePath), task);
      yield Buffer.from(after);
    },
  };
}

/**
 * Carries the 0 to 2 bytes that don't fill a group over to the next piece. With pieces of 4 and 5
 * bytes, the first gives 4 characters and leaves 1 byte, and the second then has 6 bytes and gives
 * 8 characters.
 */
async function* base64Of(pieces: AsyncIterable<Uint8Array>, masks: readonly Mask[], task: ExportTask) {
  let rest = new Uint8Array();
  for await (const piece of hideMetadataIn(pieces, masks)) {
    // Throws if the user has canceled, which stops the export between two pieces.
    task.advance(piece.length);
    // `concat` copies the bytes. `rest` must not point into the piece itself, because
    // `readExportFile` reuses its buffers.
    const bytes = Buffer.concat([rest, piece]);
    // Base64 can only be joined at groups of three bytes.
    const whole = bytes.length - (bytes.length % 3);
    yield Buffer.from(bytes.toString('base64', 0, whole), 'latin1');
    rest = bytes.subarray(whole);
  }
  // Padding may only stand at the very end, so the last bytes are encoded here. One remaining byte
  // becomes two characters and `==`.
  yield Buffer.from(Buffer.from(rest).toString('base64'));
}
