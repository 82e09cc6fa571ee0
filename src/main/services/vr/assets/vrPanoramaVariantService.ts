/**
 * Imports panoramas. All files are prepared in a temporary folder, and each finished asset is moved into place with one
 * rename, so that after a crash no tour ever uses an incomplete file.
 */
import type { Sharp, SharpOptions } from 'sharp';
import { createKeyedQueue } from '../../../../shared/async/keyedQueue.ts';
import { pause } from '../../../../shared/async/pause.ts';
import { codedError, codeOf } from '../../../../shared/errors/codedError.ts';
import { MAX_TOUR_PANORAMA_BYTES } from '../../../../shared/limits.ts';
import { recordOf } from '../../../../shared/records/looseValues.ts';
import type { VrImageRef } from '../../../../shared/vr/model.ts';
import { sha256Of, sha256OfFile } from '../../../utils/contentHash.ts';
import { createDurableFiles } from '../../../utils/durableFiles.ts';
import { forEachIndependently } from '../../../utils/independentItems.ts';
import { imageWork, loadImageLibrary } from '../../file/assets/images/imageLibrary.ts';
import { requireVrAccountContext, runWithVrAccountContext } from '../account/vrAccountScope.ts';
import { vrAssetDir, vrAssetOriginalWithExtension, vrAssetRoot } from '../account/vrPaths.ts';
import { vrScopedLocalFileStorageService as files } from '../account/vrScopedLocalFileStorageService.ts';
import { displayFileName, fileStem } from './fileNames.ts';
import {
  createLeaf,
  FORMAT_POLICY,
  groupOf,
  PANORAMA_MAX_INPUT_PIXELS,
  PANORAMA_VARIANT_POLICY_VERSION,
  type PanoramaLeaf,
  type PanoramaLeaves,
  type PanoramaRole,
  ROLES,
  readLeaves,
  type SourceFormat,
  VARIANTS,
  withDisplayFileNames,
} from './panoramaVariants.ts';

/** The path of a file that this operation may read, or the bytes themselves. */
export type PanoramaInput = string | Uint8Array;

/**
 * What the header tells about a panorama. Width and height apply after the EXIF orientation.
 */
interface SourceImage {
  bytes: number;
  format: SourceFormat;
  width: number;
  height: number;
}

/**
 * The private copy of the source. Its path is valid until the source leaf is built, which moves
 * the file away.
 */
interface StagedSource extends SourceImage {
  path: string;
  sha256: string;
}

/**
 * Reserve on top of the estimate in requireDiskCapacity.
 */
const DISK_SAFETY_BYTES = 64 * 1024 * 1024;
const STALE_WORK_MS = 24 * 60 * 60 * 1000;
/**
 * Stricter than the import of other media: damaged pixel data is an error here. Reading in
 * sequence keeps memory use lower for large pictures.
 */
const OPEN_OPTIONS: SharpOptions = {
  failOn: 'error',
  limitInputPixels: PANORAMA_MAX_INPUT_PIXELS,
  sequentialRead: true,
};

const conversions = createKeyedQueue();
const durableFiles = createDurableFiles(files);

/** Converts one panorama at a time, because an 8K panorama needs several hundred megabytes. */
export async function preparePanoramaVariantGroup(input: PanoramaInput, fileName: string): Promise<VrImageRef> {
  // Taken before queueing, so the import runs for the account that asked for it, even if it has to
  // wait for others.
  const context = requireVrAccountContext();
  // Each call uses the same key, so imports of different accounts wait for each other as well.
  return conversions.run('', () => runWithVrAccountContext(context, () => buildPanoramaVariantGroup(input, fileName)));
}

/**
 * Checks the header, copies the source into a temporary folder and identifies it by the hash of
 * that copy. A complete earlier result for this hash is reused, otherwise buildLeaves supplies
 * what is missing.
 */
async function buildPanoramaVariantGroup(input: PanoramaInput, fileName: string): Promise<VrImageRef> {
  const workRoot = files.join(vrAssetRoot(), '.panorama-work');
  await files.ensureDir(workRoot);
  await cleanupStaleWorkDirs(workRoot);
  // Runs before the temporary folder is made, so a refused file leaves nothing to remove.
  const image = await readSourceImage(input);
  const work = await files.makeTempDir(files.join(workRoot, 'group-'));
  try {
    await requireDiskCapacity(work, image);
    // The spread order matters: the byte count of the copy replaces the one measured with the
    // header.
    const source = { ...image, ...(await stageExactSource(input, files.join(work, 'source-input.bin'))) };
    const leaves = (await loadCachedGroup(source.sha256)) ?? (await buildLeaves(source, work));
    // Names are applied to the answer only. The manifest is written without them, so the same
    // picture can be imported again under another name.
    return groupOf(withDisplayFileNames(leaves, fileStem(displayFileName(fileName)) || 'panorama'));
  } finally {
    // A later import deletes what remains.
    await files.removeDir(work).catch(() => {});
  }
}

/** Reads only the header. An image above the size limit is never decoded. */
async function readSourceImage(input: PanoramaInput): Promise<SourceImage> {
  const bytes = typeof input === 'string' ? await sizeOfFile(input) : input.byteLength;
  // Accepts 1 byte up to and including the limit.
  if (bytes < 1 || bytes > MAX_TOUR_PANORAMA_BYTES) throw codedError('vr_panorama_file_bytes_unsafe');
  // Going above the pixel limit also fails here and gets the same code as an unreadable format.
  const header = await (await openImage(input)).metadata().catch((cause: unknown) => {
    throw codedError('vr_panorama_type_unsupported', { cause });
  });
  const { format, pages = 1 } = header;
  // More than one page means an animation or a document of several pages, which cannot serve as
  // one panorama. A header without a page count is taken as a single page.
  if (!isSupportedFormat(format) || pages !== 1) throw codedError('vr_panorama_type_unsupported');
  const { width, height } = header.autoOrient;
  // Written as a negated condition so that a missing width or height is refused too, since
  // comparisons with undefined are false.
  if (!(width >= 2 && height >= 1)) throw codedError('vr_panorama_dimensions_unavailable');
  return { bytes, format, width, height };
}

async function sizeOfFile(path: string): Promise<number> {
  // lstat does not follow a link at the end of the path, so a link is refused just like a folder.
  const status = await files.lstat(path);
  if (!status.isFile()) throw codedError('vr_panorama_file_invalid');
  return status.size;
}

function isSupportedFormat(format: string | undefined): format is SourceFormat {
  return format !== undefined && Object.hasOwn(FORMAT_POLICY, format);
}

async function openImage(input: PanoramaInput): Promise<Sharp> {
  const sharp = await loadImageLibrary().catch((cause: unknown) => {
    throw codedError('vr_image_processor_unavailable', { cause });
  });
  return sharp(input, OPEN_OPTIONS);
}

async function requireDiskCapacity(folder: string, { bytes, width, height }: SourceImage): Promise<void> {
  const space = await files.statFs(folder);
  // Allows five bytes per pixel for the results. For 8192 x 4096 that is 160 MiB, plus the 64 MiB
  // reserve and the size of the source.
  const required = bytes + 5 * width * height + DISK_SAFETY_BYTES;
  // If the file system gives no figures, the check is skipped and the import goes on.
  if (space && space.bavail * space.bsize < required) throw codedError('vr_panorama_disk_space_insufficient');
}

/**
 * Copies the source first. All variants are made from this copy, so they show the same image even if the user's file
 * changes.
 */
async function stageExactSource(
  input: PanoramaInput,
  path: string,
): Promise<Pick<StagedSource, 'path' | 'sha256' | 'bytes'>> {
  if (typeof input === 'string') {
    const before = await files.lstat(input);
    await files.copyFile(input, path);
    const after = await files.lstat(input);
    // A write during the copy could mix old and new content. The change time also reveals a
    // program that sets the modification time back.
    const isSame = before.size === after.size && before.mtimeMs === after.mtimeMs && before.ctimeMs === after.ctimeMs;
    if (!isSame) throw codedError('vr_panorama_source_changed_during_import');
    // The hash is taken from the copy, so it describes exactly the bytes that the variants are
    // made from.
    return { path, sha256: await sha256OfFile(path), bytes: after.size };
  }
  const [sha256] = await Promise.all([sha256Of(input), files.writeFile(path, input)]);
  return { path, sha256, bytes: input.byteLength };
}

/**
 * Reuses the parts that are still stored and builds the others, then records the group.
 */
async function buildLeaves(source: StagedSource, work: string): Promise<PanoramaLeaves> {
  const known = await loadKnownLeaves(source.sha256);
  const build = async (role: PanoramaRole) => known[role] ?? buildLeaf(role, source, work);
  // These three may run side by side, because they only read the copied source.
  const [high, standard, thumbnail] = await Promise.all([build('high'), build('standard'), build('thumbnail')]);
  // Build this last, because its file is moved away.
  const leaves = { source: await build('source'), high, standard, thumbnail };
  // Written once the four assets are in place, so the manifest never names one that is still to
  // come. After a crash just before this, the next import encodes again and accepts the existing
  // folders if their bytes are equal.
  await writeGroupManifest(source.sha256, leaves);
  return leaves;
}

/**
 * Puts the file into a folder of its own inside the work folder and then hands that folder over as
 * a whole. Encoded variants are written there, while the source is moved without a second copy.
 */
async function buildLeaf(role: PanoramaRole, source: StagedSource, work: string): Promise<PanoramaLeaf> {
  const { leaf, bytes } = role === 'source' ? { leaf: sourceLeaf(source), bytes: null } : await encode(role, source);
  const staging = files.join(work, leaf.assetId);
  const staged = files.join(staging, `original.${leaf.extension}`);
  await files.ensureDir(staging);
  if (bytes) await durableFiles.writeNew(staged, bytes);
  else await files.rename(source.path, staged);
  await commitAssetDirectory(leaf, staging);
  return leaf;
}

function sourceLeaf(source: StagedSource): PanoramaLeaf {
  return createLeaf('source', source.format, source.sha256, source);
}

async function encode(role: keyof typeof VARIANTS, source: StagedSource) {
  const { size, encoding } = VARIANTS[role];
  // Turning before resizing makes the size apply to the picture as it is seen: 20 x 9000 with
  // orientation 6 is scaled as 9000 x 20.
  const image = (await openImage(source.path)).autoOrient().resize(size).webp(encoding);
  // sharp starts working only at toBuffer, so the whole conversion takes place inside imageWork.
  const encoded = imageWork.run(() => image.toBuffer({ resolveWithObject: true }));
  // The header was readable, so the rest of the file is missing or damaged, for example after an interrupted download.
  const { data, info } = await encoded.catch((cause: unknown) => {
    throw codedError('vr_panorama_damaged', { cause });
  });
  // Size and hash come from the encoded result. isStored later compares the file on disk with
  // them.
  const file = { width: info.width, height: info.height, bytes: data.length, sha256: await sha256Of(data) };
  return { leaf: createLeaf(role, 'webp', source.sha256, file), bytes: data };
}

/** An existing folder is not changed, because other tours may use its file. */
async function commitAssetDirectory(leaf: PanoramaLeaf, staging: string): Promise<void> {
  // If the folder exists and its file has the expected bytes, nothing is moved, and the staged
  // duplicate goes away with the work folder.
  if (!(await files.exists(vrAssetDir(leaf.assetId)))) await moveWhenFree(staging, vrAssetDir(leaf.assetId));
  else if (!(await isStored(leaf))) throw codedError('vr_panorama_variant_asset_conflict');
}

/** Retries, because a virus scanner on Windows may lock new files for a moment. */
async function moveWhenFree(from: string, to: string): Promise<void> {
  // Waits 750 ms in total, with one attempt before each pause and a last one after the loop.
  for (const wait of [50, 100, 150, 200, 250]) {
    try {
      await files.rename(from, to);
      return;
    } catch (error) {
      // Other errors would not go away by waiting, so they are passed on at once.
      if (!['EBUSY', 'EPERM'].includes(codeOf(error) ?? '')) throw error;
      await pause(wait);
    }
  }
  // If this attempt fails too, its error reaches the caller.
  await files.rename(from, to);
}

/**
 * Returns a group only if its four parts are present, otherwise null, which makes the caller build
 * the missing ones.
 */
async function loadCachedGroup(sourceSha256: string): Promise<PanoramaLeaves | null> {
  const { source, high, standard, thumbnail } = await loadKnownLeaves(sourceSha256);
  return source && high && standard && thumbnail ? { source, high, standard, thumbnail } : null;
}

/**
 * Returns the files of earlier imports of the same source. Files that tours already use are taken from here: a newer
 * encoder would create different bytes.
 */
async function loadKnownLeaves(sourceSha256: string): Promise<Partial<PanoramaLeaves>> {
  const manifest = recordOf(await files.readJson(groupManifestPath(sourceSha256)));
  const leaves = readLeaves(manifest.image, sourceSha256);
  for (const role of ROLES) {
    const leaf = leaves[role];
    // A part that was deleted or altered is dropped here and built again. If its folder still
    // holds other bytes, commitAssetDirectory then reports the conflict.
    if (leaf && !(await isStored(leaf))) delete leaves[role];
  }
  return leaves;
}

async function isStored({ assetId, extension, bytes, sha256 }: PanoramaLeaf): Promise<boolean> {
  const path = vrAssetOriginalWithExtension(assetId, extension);
  if (!(await files.exists(path))) return false;
  const status = await files.lstat(path);
  // The size is compared first, so the whole file is hashed only when the size fits.
  return status.isFile() && status.size === bytes && (await sha256OfFile(path)) === sha256;
}

async function writeGroupManifest(sourceSha256: string, leaves: PanoramaLeaves): Promise<void> {
  const path = groupManifestPath(sourceSha256);
  const versions = { schemaVersion: 1, policyVersion: PANORAMA_VARIANT_POLICY_VERSION };
  await files.ensureDir(files.dirname(path));
  // Replaces an existing manifest, because a group with missing parts is recorded again after the
  // repair. The image member is what loadKnownLeaves reads back.
  await durableFiles.replace(path, JSON.stringify({ ...versions, sourceSha256, image: groupOf(leaves) }, null, 2));
}

function groupManifestPath(sourceSha256: string): string {
  // With the policy version in the name, results made under another policy are not looked up.
  const name = `policy-${PANORAMA_VARIANT_POLICY_VERSION}-${sourceSha256}.json`;
  return files.join(vrAssetRoot(), '.panorama-groups', name);
}

/** Deletes temporary folders that a crash has left. */
async function cleanupStaleWorkDirs(workRoot: string): Promise<void> {
  const entries = await files.readDir(workRoot, { withFileTypes: true });
  // Matches the prefix used for makeTempDir, so other entries in this folder are left alone.
  const groups = entries.filter((entry) => entry.isDirectory() && /^group-[\w-]+$/.test(entry.name));
  await forEachIndependently(groups, '[vr] leftover folder not removed:', async ({ name }) => {
    const folder = files.join(workRoot, name);
    // A folder changed within the last 24 hours stays, since it may still be in use.
    if (Date.now() - (await files.lstat(folder)).mtimeMs >= STALE_WORK_MS) await files.removeDir(folder);
  });
}
