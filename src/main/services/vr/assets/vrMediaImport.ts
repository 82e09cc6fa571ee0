/** Imports files for a tour. These functions don't change the tour: the builder adds the result to it and saves. */
import type { VrFloorplanResize, VrImportedFloorplan, VrImportedMedia } from '../../../../shared/channels/vrBuilder.ts';
import { codedError, messageOf } from '../../../../shared/errors/codedError.ts';
import { MAX_TOUR_AUDIO_BYTES, MAX_TOUR_FLOORPLAN_BYTES, MAX_TOUR_VIDEO_BYTES } from '../../../../shared/limits.ts';
import { isRecord, type LooseRecord, textOf } from '../../../../shared/records/looseValues.ts';
import {
  VR_FLOORPLAN_MAX_EDGE,
  VR_FLOORPLAN_MEDIA_KIND,
} from '../../../../shared/vr/constants/vrFloorplanConstants.ts';
import {
  VR_INFO_HOTSPOT_MEDIA_TYPE_IMAGE,
  VR_INFO_HOTSPOT_MEDIA_TYPE_VIDEO,
} from '../../../../shared/vr/constants/vrHotspotConstants.ts';
import type { VrImageRef, VrScene } from '../../../../shared/vr/model.ts';
import { getDefaultTypeId, normalizeVrProject } from '../../../../shared/vr/project.ts';
import { createVrScene } from '../../../../shared/vr/scenes.ts';
import { VR_ASSET_KIND_AUDIO } from '../../../../shared/vr/vrAssetReferenceModel.ts';
import { bytesOf } from '../../../utils/byteSlices.ts';
import { createDurableFiles } from '../../../utils/durableFiles.ts';
import { loadImageLibrary } from '../../file/assets/images/imageLibrary.ts';
import { withTiffColors } from '../../file/assets/images/tiffColors.ts';
import { isChosenFile } from '../../file/localFileAccess.ts';
import { requireVrAccountContext } from '../account/vrAccountScope.ts';
import { authorizeChosenFile } from '../account/vrPathBoundary.ts';
import { assertAssetId, assertProjectId, vrAssetDir, vrAssetOriginalWithExtension } from '../account/vrPaths.ts';
import { vrScopedLocalFileStorageService as files } from '../account/vrScopedLocalFileStorageService.ts';
import { readStoredProject } from '../projects/vrProjectFile.ts';
import { displayFileName, fileStem } from './fileNames.ts';
import { createAssetId, extensionFromFileName, findAssetOriginalPath } from './vrImportAssetCopy.ts';
import { preparePanoramaVariantGroup } from './vrPanoramaVariantService.ts';

/**
 * Derived from the table, so a new entry there is at once a valid kind here and in kindOf.
 */
type MediaKind = keyof typeof MEDIA;

/** An A0 plan scanned at 600 dpi has about 558 million pixels. */
const VR_MEDIA_MAX_INPUT_PIXELS = 600_000_000;

/**
 * Rules for each kind of media. The default name also supplies the extension when the given name
 * has none, so its extension must be in the list of the same entry. Images have no byte limit,
 * which means that their size code is never thrown; the pixel limit applies to them instead.
 */
const MEDIA = {
  [VR_INFO_HOTSPOT_MEDIA_TYPE_IMAGE]: {
    extensions: ['jpg', 'jpeg', 'png', 'webp', 'gif'],
    defaultName: 'info-media.jpg',
    maxBytes: Number.POSITIVE_INFINITY,
    codes: { missing: 'vr_info_media_file_required', type: 'vr_info_image_type_unsupported', size: '' },
  },
  [VR_INFO_HOTSPOT_MEDIA_TYPE_VIDEO]: {
    extensions: ['mp4', 'webm', 'mov', 'm4v'],
    defaultName: 'info-media.mp4',
    maxBytes: MAX_TOUR_VIDEO_BYTES,
    codes: {
      missing: 'vr_info_media_file_required',
      type: 'vr_info_video_type_unsupported',
      size: 'vr_info_video_file_too_large',
    },
  },
  [VR_ASSET_KIND_AUDIO]: {
    extensions: ['mp3', 'm4a', 'wav'],
    defaultName: 'sound.mp3',
    maxBytes: MAX_TOUR_AUDIO_BYTES,
    codes: {
      missing: 'vr_audio_file_required',
      type: 'vr_audio_type_unsupported',
      size: 'vr_audio_file_too_large',
    },
  },
  [VR_FLOORPLAN_MEDIA_KIND]: {
    extensions: ['jpg', 'jpeg', 'png', 'webp'],
    defaultName: 'floorplan.png',
    maxBytes: MAX_TOUR_FLOORPLAN_BYTES,
    codes: {
      missing: 'vr_floorplan_file_required',
      type: 'vr_floorplan_type_unsupported',
      size: 'vr_floorplan_file_too_large',
    },
  },
} as const;

/**
 * Needs an entry for each extension accepted above. Otherwise an import reports null as the type,
 * and reading the asset back gives application/octet-stream.
 */
const MIME_TYPES: Readonly<Record<string, string>> = {
  jpg: 'image/jpeg',
  jpeg: 'image/jpeg',
  png: 'image/png',
  webp: 'image/webp',
  gif: 'image/gif',
  mp4: 'video/mp4',
  m4v: 'video/mp4',
  webm: 'video/webm',
  mov: 'video/quicktime',
  mp3: 'audio/mpeg',
  m4a: 'audio/mp4',
  wav: 'audio/wav',
};

const durableFiles = createDurableFiles(files);

/**
 * Resolves the project and the input before the slow conversion, so a bad id or a missing file
 * fails early. The project is only read, for the default type and the option sets of the new
 * scene.
 */
export async function importPanorama(request: LooseRecord): Promise<{ asset: VrImageRef; scene: VrScene }> {
  // A project that was never saved does not exist yet.
  const project = normalizeVrProject(await readStoredProject(assertProjectId(request.projectId)));
  const input = await inputOf(request);
  if (!input) throw codedError('panorama_file_required');
  // A name from the request wins, then the name of the file on disk. Plain bytes have neither, so
  // they get a fixed name.
  const fileName = textOf(request.fileName) || (typeof input === 'string' ? files.basename(input) : 'panorama.jpg');
  const asset = await preparePanoramaVariantGroup(input, fileName);
  // The scene is named after the file unless the request names it: 'Hall.png' gives 'Hall'. Option
  // sets are passed on only from a project that has an id.
  const scene = createVrScene({
    id: request.sceneId,
    name: textOf(request.sceneName) || fileStem(displayFileName(fileName)) || 'panorama',
    typeId: textOf(request.typeId) || getDefaultTypeId(project),
    image: asset,
    globalOptionSets: project?.id ? project.globalOptionSets : [],
  });
  return { asset, scene };
}

/**
 * Checks the kind, resolves the input, checks the extension and then loads the bytes. Plans are
 * converted to PNG by storeFloorplan, while the other kinds are stored unchanged by storeMedia.
 */
export async function importInfoMedia(
  request: LooseRecord,
): Promise<{ asset: VrImportedMedia } | ({ asset: VrImportedFloorplan } & VrFloorplanResize)> {
  // The id is only validated. The asset is stored by its own id and holds no reference to the
  // project.
  assertProjectId(request.projectId);
  const kind = kindOf(request.kind);
  const { extensions, defaultName, codes } = MEDIA[kind];
  const input = await inputOf(request);
  const path = typeof input === 'string' ? input : '';
  const fileName = displayFileName(request.fileName) || displayFileName(path) || defaultName;
  // A name without an extension is judged by the default name, so a video called 'film' counts as
  // mp4 and still keeps its name.
  const extension = extensionFromFileName(fileName) || extensionFromFileName(defaultName);
  if (!extensions.some((accepted) => accepted === extension)) throw codedError(codes.type);
  // Loading comes after the type check, so a file of the wrong type is never read. A missing
  // input, still null here, is refused inside this call.
  const bytes = await readInput(kind, input);
  try {
    return kind === 'floorplan'
      ? await storeFloorplan(bytes, fileName)
      : await storeMedia(kind, bytes, fileName, extension);
  } catch (error) {
    // The image library reports this case only through its message text, so the match depends on
    // that wording. Other errors keep the code they were thrown with.
    throw /pixel limit/i.test(messageOf(error)) ? codedError('vr_media_pixel_limit_exceeded', { cause: error }) : error;
  }
}

/** Returns the bytes of an asset, from which the window creates a URL. */
export async function getAssetFileUrl(request: unknown) {
  const assetId = assertAssetId(isRecord(request) ? request.assetId : request);
  // The id does not tell the extension, so the stored file has to be looked up.
  const path = await findAssetOriginalPath(assetId);
  if (!path) throw codedError('vr_asset_not_found');
  const buffer = await files.readFile(path);
  const mimeType = MIME_TYPES[extensionFromFileName(path)] ?? 'application/octet-stream';
  // Here ext has a leading dot, as in '.png', while the imported asset records have 'png' without
  // it.
  return { assetId, ext: files.extname(path) || null, mimeType, contentType: mimeType, size: buffer.length, buffer };
}

/**
 * Returns the bytes, or the path if the user has selected the file. Otherwise a page could read any file by sending its
 * path.
 */
async function inputOf({ fileBytesOrPath, filePath, bytes }: LooseRecord): Promise<string | Uint8Array | null> {
  // The first member that is set wins. An empty array counts as set, so it hides the members after
  // it and ends as null below.
  const input = fileBytesOrPath || filePath || bytes;
  if (typeof input !== 'string') {
    // An array of numbers becomes bytes, so [1] gives one byte. No bytes and unusable values both
    // become null, and the caller picks the error code that suits its kind.
    const given = Array.isArray(input) ? Uint8Array.from(input) : bytesOf(input);
    return given?.length ? given : null;
  }
  if (!files.isAbsolute(input)) throw codedError('vr_external_path_invalid');
  if (!isChosenFile(input)) throw codedError('vr_external_path_not_authorized');
  // Callers continue with the path returned here, not with the one from the request.
  return authorizeChosenFile(requireVrAccountContext(), input);
}

function kindOf(value: unknown): MediaKind {
  const kind = textOf(value).toLowerCase();
  // Object.hasOwn matters: with the in operator, an inherited name such as 'constructor' would
  // pass as a kind.
  if (!Object.hasOwn(MEDIA, kind)) throw codedError('vr_info_media_kind_invalid');
  return kind as MediaKind;
}

async function readInput(kind: MediaKind, input: string | Uint8Array | null): Promise<Uint8Array> {
  const { maxBytes, codes } = MEDIA[kind];
  if (!input) throw codedError(codes.missing);
  // Takes the size from the file system first, so a file above the limit is refused without being
  // loaded into memory.
  const size = typeof input === 'string' ? (await files.stat(input)).size : input.length;
  if (size === 0) throw codedError(codes.missing);
  // The limit itself is allowed: a video of exactly MAX_TOUR_VIDEO_BYTES passes, one byte more
  // does not.
  if (size > maxBytes) throw codedError(codes.size);
  return typeof input === 'string' ? files.readFile(input) : input;
}

async function storeMedia(
  kind: Exclude<MediaKind, 'floorplan'>,
  bytes: Uint8Array,
  fileName: string,
  extension: string,
): Promise<{ asset: VrImportedMedia }> {
  // Only images are opened, which also proves that their header is readable before anything is
  // stored. Video and audio keep null as width and height.
  const size = kind === 'image' ? await imageSize(bytes, 'vr_info_image_dimensions_unavailable') : null;
  const assetId = await storeAsset(bytes, extension);
  const mimeType = MIME_TYPES[extension] ?? null;
  const { width = null, height = null } = size ?? {};
  const file = { assetId, fileName, ext: extension, extension, mimeType, width, height };
  return { asset: { ...file, kind, mediaType: kind } };
}

/** Scales a large scan down, because plans are shown small and every visitor must be able to load them. */
async function storeFloorplan(bytes: Uint8Array, fileName: string) {
  // Measured before scaling, so the result can tell the original size from the stored one.
  const original = await imageSize(bytes, 'vr_floorplan_dimensions_unavailable');
  // Turning comes first, because the PNG is written without the EXIF data and would otherwise lie
  // on its side. 'inside' keeps the proportions, and withoutEnlargement leaves smaller plans at
  // their size.
  const { data, info } = await (await openImage(bytes))
    .autoOrient()
    .resize(VR_FLOORPLAN_MAX_EDGE, VR_FLOORPLAN_MAX_EDGE, { fit: 'inside', withoutEnlargement: true })
    .png({ compressionLevel: 9 })
    .toBuffer({ resolveWithObject: true });
  const size = { width: info.width, height: info.height };
  // A plan whose longer edge is exactly the maximum does not count as resized, though it is still
  // written anew as PNG.
  const resized = Math.max(original.width, original.height) > VR_FLOORPLAN_MAX_EDGE;
  const originalSize = { originalWidth: original.width, originalHeight: original.height };
  const asset: VrImportedFloorplan = {
    assetId: await storeAsset(data, 'png'),
    fileName: `${fileStem(fileName) || 'asset'}.png`,
    ext: 'png',
    extension: 'png',
    mimeType: 'image/png',
    kind: VR_FLOORPLAN_MEDIA_KIND,
    mediaType: VR_INFO_HOTSPOT_MEDIA_TYPE_IMAGE,
    ...size,
    ...originalSize,
    downscaled: resized,
  };
  // Repeats the figures of the asset together with the limit that was applied.
  const floorplanResize = { resized, ...originalSize, ...size, maxEdge: VR_FLOORPLAN_MAX_EDGE };
  return { asset, resized, originalDimensions: original, resultDimensions: size, floorplanResize };
}

/** Returns the size after applying the EXIF orientation. */
async function imageSize(bytes: Uint8Array, code: string): Promise<{ width: number; height: number }> {
  const image = await openImage(bytes);
  // A pixel limit error passes through unchanged, because importInfoMedia recognizes it by its
  // message. Any other failure gets the code of the calling kind.
  const header = await image.metadata().catch((cause: unknown) => {
    throw /pixel limit/i.test(messageOf(cause)) ? cause : codedError(code, { cause });
  });
  // These values already have width and height swapped for a picture stored on its side: 2000 x
  // 3000 with orientation 6 gives 3000 x 2000.
  const { width, height } = header.autoOrient;
  if (!width || !height) throw codedError(code);
  return { width, height };
}

async function openImage(bytes: Uint8Array) {
  const sharp = await loadImageLibrary().catch((cause: unknown) => {
    throw codedError('vr_image_processor_unavailable', { cause });
  });
  // With failOn 'none', slightly damaged pictures are still accepted. The pixel limit is set
  // explicitly because sharp's default of about 268 million pixels would refuse a large scan.
  return withTiffColors(sharp(bytes, { failOn: 'none', limitInputPixels: VR_MEDIA_MAX_INPUT_PIXELS }), bytes);
}

/**
 * Returns the id only after the file is in place, so a failed write never yields an asset without
 * a file. The id is not derived from the bytes, unlike the panorama assets, which are recognized
 * by their content.
 */
async function storeAsset(bytes: Uint8Array, extension: string): Promise<string> {
  const assetId = createAssetId();
  await files.ensureDir(vrAssetDir(assetId));
  await durableFiles.replace(vrAssetOriginalWithExtension(assetId, extension), bytes);
  return assetId;
}
