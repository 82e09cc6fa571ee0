/**
 * Collects the assets that a tour uses. Files that are not in this list are deleted, so no other module should create
 * one.
 */

import { z } from 'zod';
import { codedError } from '../../../../shared/errors/codedError.ts';
import type { TourId } from '../../../../shared/ids.ts';
import type { VrAssetRef, VrImageRef, VrScene } from '../../../../shared/vr/model.ts';
import { normalizeVrProject, SCHEMA_VERSION } from '../../../../shared/vr/project.ts';
import { isAssetId } from '../account/vrPaths.ts';

/** Returns each id once, in the order in which the tour contains them. */
export function collectImportedProjectAssetIds(project: unknown): string[] {
  const normalized = normalizeVrProject(project);
  if (!normalized?.id) return [];
  const refs = [...Object.values(normalized.scenes).flatMap(refsOfScene), ...normalized.floorplans.map(imageOf)];
  return [...new Set(refs.flatMap((ref) => ref?.assetId?.trim() || []))];
}

type Ref = VrAssetRef | null | undefined;

function refsOfScene(scene: VrScene): Ref[] {
  return [
    ...refsOfImage(scene.image),
    ...Object.values(scene.images).flatMap(refsOfImage),
    ...scene.individualOptions.flatMap(({ image }) => refsOfImage(image)),
    ...scene.infoHotspots.flatMap(({ image, video }) => [image, video]),
    scene.nadirPatch,
    scene.audioAsset,
  ];
}

function refsOfImage(image: VrImageRef | null): Ref[] {
  return [image, image?.source, image?.variants?.high, image?.variants?.standard, image?.thumbnail];
}

function imageOf({ image }: { image: Ref }): Ref {
  return image;
}

const ref = { assetId: z.union([z.literal(''), z.custom(isAssetId)]).nullish() };
const assetRef = z.looseObject(ref).nullish();
const imageRef = z
  .looseObject({
    ...ref,
    source: assetRef,
    thumbnail: assetRef,
    variants: z.looseObject({ high: assetRef, standard: assetRef }).optional(),
  })
  .nullish();
const storedScene = z.looseObject({
  image: imageRef,
  images: z.record(z.string(), imageRef).optional(),
  individualOptions: z.array(z.looseObject({ image: imageRef })).optional(),
  infoHotspots: z.array(z.looseObject({ image: assetRef, video: assetRef })).optional(),
  nadirPatch: assetRef,
  audioAsset: assetRef,
});
const storedProject = z.looseObject({
  id: z.string(),
  schemaVersion: z.int().min(1).max(SCHEMA_VERSION).nullish(),
  scenes: z.record(z.string(), storedScene),
  floorplans: z.array(z.looseObject({ image: assetRef })).optional(),
});

/**
 * Throws unless every asset in the stored project can be found. Normalizing the project would remove unreadable parts,
 * and their assets would then count as unused.
 */
export function validateProjectReferenceShape(project: unknown, tourId: TourId): void {
  const [issue] = storedProject.safeParse(project).error?.issues ?? [];
  const idMatches = (project as { id?: unknown } | null)?.id === tourId;
  if (!issue && idMatches) return;
  const path = issue?.path.map(String) ?? ['id'];
  const kind = path[0] === 'schemaVersion' ? 'schema_unsupported' : path.at(-1) === 'assetId' ? 'asset_invalid' : null;
  throw codedError(`vr_local_asset_gc_project_${kind ?? 'shape_invalid'}:${[tourId, ...path].join('.')}`);
}
