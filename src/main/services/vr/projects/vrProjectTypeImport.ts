/** Adds a whole tour to another one as a new type, for example as a second unit type of the same building. */
import { codedError } from '../../../../shared/errors/codedError.ts';
import { recordOf } from '../../../../shared/records/looseValues.ts';
import { freeName } from '../../../../shared/records/texts.ts';
import type { VrDroppedGlobalOptionSet, VrGlobalOptionSet, VrProject, VrScene } from '../../../../shared/vr/model.ts';
import { normalizeVrGlobalOptionSetsWithReport, ROLE_LIMITS } from '../../../../shared/vr/optionSets.ts';
import { normalizeVrProject, resolveVrProjectStartSceneId } from '../../../../shared/vr/project.ts';
import { normalizeVrProjectStartSceneId } from '../../../../shared/vr/types.ts';
import { cleanString, createId } from '../../../../shared/vr/values.ts';
import { getProjectSceneEntries } from '../../../../shared/vr/vrProjectMigrations.ts';

export interface MergedProject {
  project: VrProject;
  typeId: string;
  sceneCount: number;
  /** Option sets whose images were not imported, because a tour has a maximum number of sets. */
  skippedSets: VrDroppedGlobalOptionSet[];
}

/**
 * Pass the source as it is stored, because normalizing removes data that is needed for the report and the start scene.
 */
export function mergeImportedProjectAsType(targetProject: unknown, sourceProject: unknown): MergedProject {
  const target = normalizeVrProject(targetProject);
  if (!target?.id) throw codedError('target_project_required');
  const source = normalizeVrProject(sourceProject);
  if (!source?.id) throw codedError('source_project_required');

  const typeId = createId('vr_type');
  const scenes = new Map(getProjectSceneEntries(source));
  const sceneIds = new Map([...scenes.keys()].map((id) => [id, createId('vr_scene')]));
  const floorplanIds = new Map(source.floorplans.map(({ id }) => [id, createId('vr_floorplan')]));
  const optionSets = joinOptionSets(target.globalOptionSets, source.globalOptionSets);
  const ids = { typeId, sceneIds, floorplanIds, setIds: optionSets.setIds };
  const imported = [...scenes].map(([oldId, scene]) => {
    const id = sceneIds.get(oldId) ?? oldId;
    return [id, importScene({ ...scene, id }, ids)] as const;
  });
  const startSceneId = sceneIds.get(startSceneOf(source, sourceProject) ?? '') ?? imported[0]?.[0] ?? null;

  // Visitors choose between the types by name.
  const name = freeName(
    cleanString(source.title, 'Imported type'),
    target.types.map((type) => type.name),
  );
  const project = normalizeVrProject({
    ...target,
    types: [...target.types, { id: typeId, name, startSceneId }],
    activeTypeId: typeId,
    globalOptionSets: optionSets.sets,
    floorplans: [
      ...target.floorplans,
      ...source.floorplans.map((plan) => ({ ...plan, id: floorplanIds.get(plan.id) ?? plan.id, typeId })),
    ],
    scenes: { ...target.scenes, ...Object.fromEntries(imported) },
    sceneOrder: [...new Set(getProjectSceneEntries(target).map(([id]) => id)), ...sceneIds.values()],
  });
  const { droppedSets } = normalizeVrGlobalOptionSetsWithReport(sourceProject);
  return { project, typeId, sceneCount: imported.length, skippedSets: [...droppedSets, ...optionSets.skipped] };
}

interface NewIds {
  typeId: string;
  sceneIds: ReadonlyMap<string, string>;
  floorplanIds: ReadonlyMap<string, string>;
  /** Maps each option set of the source to the target's set that receives its images. */
  setIds: ReadonlyMap<string, string>;
}

function importScene(scene: VrScene, { typeId, sceneIds, floorplanIds, setIds }: NewIds): VrScene {
  const optionIds = new Map(scene.individualOptions.map(({ id }) => [id, createId('vr_individual_option')]));
  const images = Object.entries(scene.images).flatMap(([setId, image]) => {
    const newSetId = setIds.get(setId);
    return newSetId === undefined ? [] : [[newSetId, image] as const];
  });
  const floorplanId = floorplanIds.get(scene.floorplanPos?.floorplanId ?? '');
  return {
    ...scene,
    typeId,
    images: Object.fromEntries(images),
    individualOptions: scene.individualOptions.map((option) => ({
      ...option,
      id: optionIds.get(option.id) ?? option.id,
    })),
    individualHotspots: scene.individualHotspots.map((hotspot) => ({
      ...hotspot,
      individualOptionId: optionIds.get(hotspot.individualOptionId ?? '') ?? null,
    })),
    linkHotspots: scene.linkHotspots.map((hotspot) => ({
      ...hotspot,
      target: sceneIds.get(hotspot.target ?? '') ?? null,
    })),
    floorplanPos: scene.floorplanPos && floorplanId ? { ...scene.floorplanPos, floorplanId } : null,
  };
}

/**
 * Uses an existing set with the same name and role, or creates a new one unless the maximum for its role is reached.
 */
function joinOptionSets(target: readonly VrGlobalOptionSet[], source: readonly VrGlobalOptionSet[]) {
  const sets = [...target];
  const setIds = new Map<string, string>();
  const skipped: VrDroppedGlobalOptionSet[] = [];
  const [base] = target;
  for (const [index, set] of source.entries()) {
    const { id, name, role } = set;
    const { most, reason } = ROLE_LIMITS[role];
    const isBase = index === 0 || id === base?.id;
    const match = isBase ? base : sets.find((known) => known.name === name && known.role === role);
    if (match) {
      setIds.set(id, match.id);
    } else if (sets.filter((known) => known.role === role).length < most) {
      const added = { ...set, id: createId('vr_global_set') };
      sets.push(added);
      setIds.set(id, added.id);
    } else {
      skipped.push({ id, name, role, reason });
    }
  }
  return { sets, setIds, skipped };
}

function startSceneOf(source: VrProject, stored: unknown): string | null {
  const older = normalizeVrProjectStartSceneId(recordOf(stored).startSceneId, source.scenes);
  const starts = new Set(source.types.map(({ startSceneId }) => startSceneId).filter((id) => id !== null));
  const [only] = starts;
  return older ?? (starts.size === 1 && only ? only : resolveVrProjectStartSceneId(source));
}
