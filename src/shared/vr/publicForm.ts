/** The only form in which a tour leaves this computer for its visitors. */
import { codedError } from '../errors/codedError.ts';
import { normalizeVrSceneImageRef } from './assetRefs.ts';
import type { VrImageLeafRef, VrPublicImageRef, VrPublicProjectConfig, VrPublicScene, VrScene } from './model.ts';
import { withoutPrivateMembers } from './privateMembers.ts';
import { normalizeVrProject } from './project.ts';
import { mapMembers } from './values.ts';

export function createPublicVrProjectConfig(project: unknown): VrPublicProjectConfig {
  const normalized = normalizeVrProject(project);
  if (!normalized?.id) throw codedError('project_id_required');
  const { teamSource, personalSource, ...members } = normalized;
  return {
    ...withoutPrivateMembers({ ...members, scenes: null }),
    scenes: mapMembers(members.scenes, publicScene),
  };
}

/** Null when there is no picture. */
export function createPublicVrSceneImageRef(value: unknown): VrPublicImageRef | null {
  const image = normalizeVrSceneImageRef(value);
  const isImport = Boolean(image.source || image.variants);
  const shown = publicLeaf(image, isImport);
  const thumbnail = image.thumbnail ? publicLeaf(image.thumbnail, isImport) : null;
  return shown && thumbnail ? { ...shown, thumbnail } : shown;
}

function publicScene(scene: VrScene): VrPublicScene {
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

/** The files made of an import bear the name of the author's own file, which is nobody else's business. */
function publicLeaf(leaf: VrImageLeafRef, isImport: boolean): VrPublicImageRef | null {
  const { assetId, fileName, width, height, extension, mimeType } = leaf;
  if (assetId === null) return null;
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
