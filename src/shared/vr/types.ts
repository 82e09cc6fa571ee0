/**
 * Normalizes the types of a tour, such as the apartment types of a building. Each has its own scenes and a start scene.
 */

import { listOf } from '../records/looseValues.ts';
import { memberOf } from '../records/memberOf.ts';
import type { VrScene, VrType } from './model.ts';
import { claimId, cleanNullableString, cleanString, createId, isObject, objectOf } from './values.ts';

export const DEFAULT_TYPE_NAME = '기본';

export function normalizeVrTypes(project: unknown): [VrType, ...VrType[]] {
  const { types, title } = objectOf(project);
  const firstName = cleanString(title, DEFAULT_TYPE_NAME);
  const usedIds = new Set<string>();
  const [first, ...others] = listOf(types).map((type, index) => normalizeVrType(type, index, usedIds, firstName));
  return [first ?? createDefaultType(firstName), ...others];
}

export function createDefaultType(name?: unknown): VrType {
  return { id: createId('vr_type'), name: cleanString(name, DEFAULT_TYPE_NAME), startSceneId: null };
}

function normalizeVrType(type: unknown, index: number, usedIds: Set<string>, firstName: string): VrType {
  const { id, name, label, startSceneId } = objectOf(type);
  return {
    id: claimId(cleanNullableString(id), 'vr_type', usedIds),
    name: cleanString(name || label, index === 0 ? firstName : `${DEFAULT_TYPE_NAME} ${index + 1}`),
    startSceneId: cleanNullableString(startSceneId),
  };
}

export function getTypeIds(types: readonly VrType[]): Set<string> {
  return new Set(types.map(({ id }) => id));
}

export function normalizeVrTypeId<Fallback>(
  typeId: unknown,
  validTypeIds: ReadonlySet<string>,
  fallbackTypeId: Fallback,
): string | Fallback {
  const id = cleanNullableString(typeId);
  return id !== null && validTypeIds.has(id) ? id : fallbackTypeId;
}

/** Older tours had a single start scene. It is used for the type to which it belongs, unless that has its own. */
export function normalizeVrTypesStartSceneIds(
  types: readonly VrType[],
  scenes: Readonly<Record<string, VrScene>>,
  legacyStartSceneId: unknown,
): VrType[] {
  const older = normalizeVrProjectStartSceneId(legacyStartSceneId, scenes);
  return types.map((type) => ({
    ...type,
    startSceneId:
      normalizeVrTypeStartSceneId(type.id, type.startSceneId, scenes) ??
      normalizeVrTypeStartSceneId(type.id, older, scenes),
  }));
}

/** Accepts the scenes as a record or a list. */
export function normalizeVrTypeStartSceneId(
  typeId: unknown,
  startSceneId: unknown,
  scenesForType: unknown,
): string | null {
  const id = cleanNullableString(startSceneId);
  if (id === null || !typeId) return null;
  const scene = Array.isArray(scenesForType)
    ? scenesForType.findLast((listed) => objectOf(listed).id === id)
    : memberOf(objectOf(scenesForType), id);
  return isObject(scene) && scene.typeId === typeId ? id : null;
}

export function normalizeVrProjectStartSceneId(startSceneId: unknown, scenes: unknown): string | null {
  const id = cleanNullableString(startSceneId);
  return id !== null && memberOf(objectOf(scenes), id) ? id : null;
}
