/** Creates the version of a tour that visitors receive. Tours must only be published in this form. */
import { codedError } from '../errors/codedError.ts';
import { normalizeVrSceneImageRef } from './assetRefs.ts';
import type { VrImageLeafRef, VrPublicImageRef, VrPublicProjectConfig, VrPublicScene, VrScene } from './model.ts';
import { withoutPrivateMembers } from './privateMembers.ts';
import { normalizeVrProject } from './project.ts';
import { mapMembers } from './values.ts';

/**
 * Scenes are set to null for the general filter and converted one by one afterwards. Their ids are
 * keys of a record, so the filter would remove a scene whose id looks like a private field, such
 * as "session".
 */
export function createPublicVrProjectConfig(project: unknown): VrPublicProjectConfig {
  const normalized = normalizeVrProject(project);
  // normalizeVrProject returns null and records without an id as they are, so they end here.
  if (!normalized?.id) throw codedError('project_id_required');
  // These two are removed by name, because isPrivateMember doesn't recognize their keys.
  const { teamSource, personalSource, ...members } = normalized;
  return {
    ...withoutPrivateMembers({ ...members, scenes: null }),
    scenes: mapMembers(members.scenes, publicScene),
  };
}

/** Returns null if there is no image. */
export function createPublicVrSceneImageRef(value: unknown): VrPublicImageRef | null {
  const image = normalizeVrSceneImageRef(value);
  // This is decided once for the whole image and also applies to the thumbnail, whose file name
  // would otherwise be kept.
  const isImport = Boolean(image.source || image.variants);
  const shown = publicLeaf(image, isImport);
  const thumbnail = image.thumbnail ? publicLeaf(image.thumbnail, isImport) : null;
  // A thumbnail without an asset id is omitted. Without a main image the result is null, even if
  // there is a thumbnail.
  return shown && thumbnail ? { ...shown, thumbnail } : shown;
}

function publicScene(scene: VrScene): VrPublicScene {
  // These members contain images and are converted by createPublicVrSceneImageRef, which builds
  // new records from chosen fields instead of filtering the stored ones.
  const { image, images, individualOptions } = scene;
  return {
    ...withoutPrivateMembers({ ...scene, image: null, images: null, individualOptions: null }),
    image: createPublicVrSceneImageRef(image),
    images: mapMembers(images, createPublicVrSceneImageRef),
    individualOptions: individualOptions.map((option) => ({
      ...option,
      image: createPublicVrSceneImageRef(option.image),
    })),
  };
}

/** Imported images get a neutral name, because the original file name is private. */
function publicLeaf(leaf: VrImageLeafRef, isImport: boolean): VrPublicImageRef | null {
  const { assetId, fileName, width, height, extension, mimeType } = leaf;
  if (assetId === null) return null;
  // The asset id "high" with the extension "webp" gives "high.webp".
  const neutralName = extension ? `${assetId}.${extension}` : null;
  return {
    assetId,
    fileName: isImport ? neutralName : fileName,
    width,
    height,
    ...(extension && { ext: extension, extension }),
    ...(mimeType && { mimeType }),
  };
}
