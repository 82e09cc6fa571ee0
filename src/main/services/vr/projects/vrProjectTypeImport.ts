/** Adds the types of a tour to another one, for example as further unit types of the same building. */
import { codedError } from '../../../../shared/errors/codedError.ts';
import { memberOf } from '../../../../shared/records/memberOf.ts';
import { freeName } from '../../../../shared/records/texts.ts';
import type {
  VrDroppedGlobalOptionSet,
  VrGlobalOptionSet,
  VrProject,
  VrScene,
  VrType,
} from '../../../../shared/vr/model.ts';
import { normalizeVrGlobalOptionSetsWithReport, ROLE_LIMITS } from '../../../../shared/vr/optionSets.ts';
import { getBaseGlobalSetId, getDefaultSetId } from '../../../../shared/vr/options.ts';
import { normalizeVrProject } from '../../../../shared/vr/project.ts';
import { cleanString, createId } from '../../../../shared/vr/values.ts';
import { getProjectSceneEntries } from '../../../../shared/vr/vrProjectMigrations.ts';

export interface MergedProject {
  project: VrProject;
  /** The first of the added types. */
  typeId: string;
  sceneCount: number;
  /** The option sets that were not added, because a tour has a maximum number of sets. */
  skippedSets: VrDroppedGlobalOptionSet[];
}

/** Pass the source as it is stored, because normalizing removes data that is needed for the report. */
export function mergeImportedProjectAsType(targetProject: unknown, sourceProject: unknown): MergedProject {
  const target = normalizeVrProject(targetProject);
  if (!target?.id) throw codedError('target_project_required');
  const source = normalizeVrProject(sourceProject);
  if (!source?.id) throw codedError('source_project_required');

  const scenes = getProjectSceneEntries(source);
  const sourceTypes = usedTypesOf(source);
  const typeIds = newIds(sourceTypes, 'vr_type');
  const sceneIds = newIds(
    scenes.map(([id]) => ({ id })),
    'vr_scene',
  );
  const floorplanIds = newIds(source.floorplans, 'vr_floorplan');
  const { sets, setIds, skipped } = joinOptionSets(target.globalOptionSets, source.globalOptionSets);
  const imported = scenes.map(([oldId, oldScene]) => {
    const id = sceneIds.get(oldId) ?? oldId;
    const scene = importScene({ ...oldScene, id }, { typeIds, sceneIds, floorplanIds });
    return [id, { ...scene, ...importImages(oldScene, { source, sets, setIds }) }] as const;
  });

  // Visitors choose between the types by name.
  const names = target.types.map(({ name }) => name);
  const types = sourceTypes.map((type): VrType => {
    const name = freeName(sourceTypes.length > 1 ? type.name : cleanString(source.title, 'Imported type'), names);
    names.push(name);
    const firstScene = scenes.find(([, { typeId }]) => typeId === type.id)?.[0];
    const startSceneId = sceneIds.get(type.startSceneId ?? firstScene ?? '') ?? null;
    return { id: typeIds.get(type.id) ?? type.id, name, startSceneId };
  });
  const typeId = types[0]?.id ?? target.activeTypeId;
  const project = normalizeVrProject({
    ...target,
    types: [...target.types, ...types],
    activeTypeId: typeId,
    globalOptionSets: sets,
    floorplans: [
      ...target.floorplans,
      ...source.floorplans.map((plan) => ({
        ...plan,
        id: floorplanIds.get(plan.id) ?? plan.id,
        typeId: typeIds.get(plan.typeId ?? '') ?? typeId,
      })),
    ],
    scenes: { ...target.scenes, ...Object.fromEntries(imported) },
    sceneOrder: [...new Set(getProjectSceneEntries(target).map(([id]) => id)), ...sceneIds.values()],
  });
  const { droppedSets } = normalizeVrGlobalOptionSetsWithReport(sourceProject);
  return { project, typeId, sceneCount: imported.length, skippedSets: [...droppedSets, ...skipped] };
}

/** Leaves out empty types, such as the first one of a tour that consists of merged tours. */
function usedTypesOf({ types, scenes, floorplans }: VrProject): VrType[] {
  const usedIds = new Set([...Object.values(scenes), ...floorplans].map(({ typeId }) => typeId));
  const used = types.filter(({ id }) => usedIds.has(id));
  return used.length > 0 ? used : types.slice(0, 1);
}

function newIds(items: readonly { id: string }[], prefix: string): Map<string, string> {
  return new Map(items.map(({ id }) => [id, createId(prefix)]));
}

/** Each maps the ids of the source to the new ones. */
interface NewIds {
  typeIds: ReadonlyMap<string, string>;
  sceneIds: ReadonlyMap<string, string>;
  floorplanIds: ReadonlyMap<string, string>;
}

function importScene(scene: VrScene, { typeIds, sceneIds, floorplanIds }: NewIds): VrScene {
  const optionIds = new Map(scene.individualOptions.map(({ id }) => [id, createId('vr_individual_option')]));
  const floorplanId = floorplanIds.get(scene.floorplanPos?.floorplanId ?? '');
  return {
    ...scene,
    typeId: typeIds.get(scene.typeId ?? '') ?? null,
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

interface JoinedTours {
  source: VrProject;
  sets: readonly VrGlobalOptionSet[];
  /** Maps each option set of the source to the one in `sets` that receives its images. */
  setIds: ReadonlyMap<string, string>;
}

/** The scene keeps the panorama that it shows first, although the merged tour has another base set. */
function importImages(scene: VrScene, { source, sets, setIds }: JoinedTours): Pick<VrScene, 'images' | 'defaultSetId'> {
  const entries = Object.entries(scene.images).flatMap(([setId, image]) => {
    const newSetId = setIds.get(setId);
    return newSetId === undefined ? [] : [[newSetId, image] as const];
  });
  const images = Object.fromEntries(entries);
  const defaultSetId = setIds.get(getDefaultSetId(scene, source.globalOptionSets));
  const baseId = getBaseGlobalSetId(sets);
  // The scene's default option set was skipped. Without this, the scene could be empty.
  if (!defaultSetId && !memberOf(images, baseId)) images[baseId] = scene.image;
  return { images, defaultSetId };
}

/**
 * Uses an existing set with the same name and role, or creates a new one unless the maximum for its role is reached. The
 * base sets of both tours are joined even if their names differ: a tour without options has one as well.
 */
function joinOptionSets(target: readonly VrGlobalOptionSet[], source: readonly VrGlobalOptionSet[]) {
  const sets = [...target];
  const [base] = target;
  const setIds = new Map<string, string>();
  const skipped: VrDroppedGlobalOptionSet[] = [];
  for (const set of source) {
    const { id, name, role } = set;
    const { most, reason } = ROLE_LIMITS[role];
    // If the source has two sets with the same name, the images of one must not replace those of the other.
    const taken = new Set(setIds.values());
    const namesake = sets.find((known) => known.name === name && known.role === role && !taken.has(known.id));
    const isBase = set === source[0] && !source.some((other) => other.name === base?.name);
    const match = namesake ?? (isBase ? base : undefined);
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
