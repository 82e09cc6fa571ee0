/** Creates and normalizes tours, and updates their version fields before they are saved. */

import { MAX_TOUR_TITLE_LENGTH } from '../limits.ts';
import { listOf } from '../records/looseValues.ts';
import { normalizeVrFloorplans } from './floorplans.ts';
import { collectVrHotspotDesignDrops } from './hotspotDesignDrops.ts';
import { normalizeVrProjectFormConfig } from './leadForm.ts';
import { normalizeVrProjectMenu, normalizeVrProjectNotice } from './menuAndNotice.ts';
import type { VrHotspotDesignDrop, VrProject, VrProjectSettings, VrUnchangedFields } from './model.ts';
import { normalizeVrGlobalOptionSets } from './optionSets.ts';
import { createBaseGlobalOptionSet } from './options.ts';
import { normalizeVrScene, normalizeVrSceneLinkTargetsByType } from './scenes.ts';
import {
  createDefaultType,
  getTypeIds,
  normalizeVrTypeId,
  normalizeVrTypeStartSceneId,
  normalizeVrTypes,
  normalizeVrTypesStartSceneIds,
} from './types.ts';
import {
  cleanNullableString,
  cleanString,
  createId,
  isObject,
  limitText,
  mapMembers,
  nowIso,
  objectOf,
  storableCopy,
} from './values.ts';
import { normalizeVrViewerSettings } from './viewer/vrViewerSettingsNormalizer.ts';
import { buildLegacySceneTypeMap, getProjectSceneEntries } from './vrProjectMigrations.ts';

export const SCHEMA_VERSION = 1;
export const DEFAULT_PROJECT_TITLE = 'Untitled VR Project';

/** Values without an id aren't tours and are returned unchanged. */
export type NoVrProject = { readonly id?: undefined } | null | undefined;

export interface VrProjectNormalizationReport {
  project: VrProject | NoVrProject;
  droppedHotspotDesignFields: VrHotspotDesignDrop[];
}

interface StoredVrProject extends VrUnchangedFields {
  readonly [member: string]: unknown;
}

export function createEmptyVrProject(title?: unknown): VrProject {
  const name = limitText(cleanString(title, DEFAULT_PROJECT_TITLE), MAX_TOUR_TITLE_LENGTH);
  const now = nowIso();
  const type = createDefaultType(name);
  return {
    id: createId('vr_project'),
    title: name,
    schemaVersion: SCHEMA_VERSION,
    createdAt: now,
    updatedAt: now,
    settings: normalizeVrProjectSettings(),
    status: 'draft',
    publishedAt: null,
    expiresAt: null,
    publishUrl: null,
    globalOptionSets: [createBaseGlobalOptionSet()],
    menu: normalizeVrProjectMenu(),
    notice: normalizeVrProjectNotice(),
    floorplans: [],
    formConfig: normalizeVrProjectFormConfig(),
    types: [type],
    activeTypeId: type.id,
    scenes: {},
    sceneOrder: [],
  };
}

/** The first type of a new tour has the title of the tour as its name, which visitors see as soon as there are more. */
export function withVrProjectTitle<Project extends Pick<VrProject, 'title' | 'types'>>(
  project: Project,
  title: string,
): Project {
  const types = project.types.map((type) => (type.name === project.title ? { ...type, name: title } : type));
  return { ...project, title, types };
}

/** Updates the version and the time of the last change. Call this for the normalized tour just before saving it. */
export function touchVrProject<Project extends object>(project: Project) {
  return { ...project, schemaVersion: SCHEMA_VERSION, updatedAt: nowIso() };
}

/**
 * Normalizes a tour. This is done whenever a tour is read or written. Older formats are converted, and invalid
 * references get default values. Normalizing a tour again must not change anything, because cloud copies are compared
 * by the hash of this form.
 */
export function normalizeVrProject(project: VrProject): VrProject;
export function normalizeVrProject(project: unknown): VrProject | NoVrProject;
export function normalizeVrProject(project: unknown): VrProject | NoVrProject {
  const stored = storableCopy(project);
  if (!isStoredProject(stored)) return project as NoVrProject;
  const { startSceneId, globalOptionToggle, ...members } = stored;

  const types = normalizeVrTypes(stored);
  const validTypeIds = getTypeIds(types);
  const activeTypeId = normalizeVrTypeId(stored.activeTypeId, validTypeIds, types[0].id);
  const globalOptionSets = normalizeVrGlobalOptionSets(stored);
  const floorplans = normalizeVrFloorplans(stored.floorplans, types, activeTypeId);
  const legacyTypes = buildLegacySceneTypeMap(stored, validTypeIds);
  const context = { globalOptionSets, floorplans, validTypeIds, fallbackTypeId: activeTypeId };
  const scenes = normalizeVrSceneLinkTargetsByType(
    mapMembers(objectOf(stored.scenes), (scene, id) =>
      isObject(scene) ? normalizeVrScene(scene, { ...context, legacyTypeId: legacyTypes.get(id) }) : null,
    ),
  );

  return {
    ...members,
    ...(typeof stored.title === 'string' && { title: limitText(stored.title, MAX_TOUR_TITLE_LENGTH) }),
    settings: normalizeVrProjectSettings(stored.settings),
    menu: normalizeVrProjectMenu(stored.menu),
    notice: normalizeVrProjectNotice(stored.notice),
    formConfig: normalizeVrProjectFormConfig(stored.formConfig),
    types: normalizeVrTypesStartSceneIds(types, scenes, startSceneId),
    activeTypeId,
    globalOptionSets,
    floorplans,
    scenes,
  };
}

export function normalizeVrProjectWithReport(project: unknown): VrProjectNormalizationReport {
  return {
    project: normalizeVrProject(project),
    droppedHotspotDesignFields: collectVrHotspotDesignDrops(project),
  };
}

export function normalizeVrProjectSettings(settings?: unknown): VrProjectSettings {
  const stored = objectOf(settings);
  return {
    ...stored,
    themeId: cleanString(stored.themeId, 'default'),
    themeOverrides: { ...objectOf(stored.themeOverrides) },
    icons: { ...objectOf(stored.icons) },
    viewer: normalizeVrViewerSettings(stored.viewer),
  };
}

/** Returns the type that is open in the builder. Also works for tours that aren't normalized. */
export function getActiveTypeId(project: unknown): string | null {
  const { types, activeTypeId } = objectOf(project);
  const ids = listOf(types).map((type) => objectOf(type).id);
  const active = cleanNullableString(activeTypeId);
  return active !== null && ids.includes(active) ? active : cleanNullableString(ids[0]);
}

/** Returns the type to which new scenes are added by default. */
export function getDefaultTypeId(project: unknown): string | null {
  return getActiveTypeId(project);
}

/**
 * Returns the scene that visitors see first. This depends on the order of the types, not on the one that is open in the
 * builder. Types without scenes are skipped: a tour that consists of merged tours still has its own empty first type.
 */
export function resolveVrProjectStartSceneId(project: unknown): string | null {
  const { types, scenes } = objectOf(project);
  const entries = getProjectSceneEntries(project);
  for (const { id, startSceneId } of listOf(types).map(objectOf)) {
    const own = normalizeVrTypeStartSceneId(id, startSceneId, scenes);
    const start = own ?? (id ? entries.find(([, scene]) => scene.typeId === id)?.[0] : null);
    if (start) return start;
  }
  return entries[0]?.[0] ?? null;
}

function isStoredProject(value: unknown): value is StoredVrProject {
  return isObject(value) && Boolean(value.id);
}
