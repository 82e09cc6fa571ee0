/** Proposes which scene each photo of an option set belongs to. The user can change the result. */
import type { VrProject } from '../../../../shared/vr/model.ts';
import { getProjectSceneEntries } from '../../../../shared/vr/vrProjectMigrations.ts';

export interface NamedScene {
  id: string;
  name: string;
  /** True if the scene already has a panorama for this option set. */
  hasImage: boolean;
}

/**
 * Returns the scenes of the given type first. Scenes of different types often have the same name, and the photos of one
 * type would otherwise replace those of another.
 */
export function scenesForOption(project: VrProject, setId: string, typeId: string): NamedScene[] {
  const entries = getProjectSceneEntries(project);
  const ofType = entries.filter(([, scene]) => scene.typeId === typeId);
  const others = entries.filter(([, scene]) => scene.typeId !== typeId);
  return [...ofType, ...others].map(([id, { name, images }]) => ({ id, name, hasImage: Boolean(images[setId]) }));
}

/**
 * Returns one scene id or null for each file. A photo such as "Living room evening.jpg" belongs to the scene "Living
 * room". If no name matches, the photos are assigned in order to the scenes that still need one.
 */
export function matchFilesToScenes(fileNames: readonly string[], scenes: readonly NamedScene[]): (string | null)[] {
  const used = new Set<string>();
  const matched: (string | null)[] = fileNames.map(() => null);
  // Compare the complete names first. Otherwise, "05 Bedroom.jpg" could be assigned to the scene "02 Bedroom".
  for (const nameOf of [({ name }: NamedScene) => name, nameWithoutNumber, withoutSharedWords(scenes)]) {
    for (const [index, fileName] of fileNames.entries()) {
      if (matched[index]) continue;
      const scene = scenes
        .filter((candidate) => !used.has(candidate.id) && containsName(fileName, nameOf(candidate)))
        .reduce<NamedScene | null>((best, next) => (best && best.name.length >= next.name.length ? best : next), null);
      if (!scene) continue;
      used.add(scene.id);
      matched[index] = scene.id;
    }
  }
  if (used.size > 0) return matched;
  const free = scenes.filter(({ hasImage }) => !hasImage);
  return fileNames.map((_, index) => free[index]?.id ?? null);
}

/** Scenes often begin with a number that only sorts them, as in "02 Hall", which other files lack. */
const nameWithoutNumber = ({ name }: NamedScene): string => name.replace(/^\d+[\s._-]+(?=.*\p{L})/u, '');

/** Scenes are often named by their first photos, as in "Hall_white" and "Bedroom_white". The others are called "Hall_oak". */
function withoutSharedWords(scenes: readonly NamedScene[]): (scene: NamedScene) => string {
  const wordsOf = ({ name }: NamedScene) => name.split(/[\s._-]+/);
  const [shared = new Set<string>(), ...others] = scenes.map((scene) => new Set(wordsOf(scene)));
  const words = others.reduce((common, next) => common.intersection(next), shared);
  return (scene) => {
    const name = wordsOf(scene)
      .filter((word) => !words.has(word))
      .join(' ');
    // The numbers of "Bedroom 1" and "Bedroom 2" would match those that a camera gives its files.
    return /\p{L}/u.test(name) ? name : '';
  };
}

/** "Room 12" does not contain "Room 1". */
function containsName(fileName: string, sceneName: string): boolean {
  const [text, name] = [comparable(fileName), comparable(sceneName)];
  const place = name === '' ? -1 : text.indexOf(name);
  return place >= 0 && !(/\d$/.test(name) && /^\d/.test(text.slice(place + name.length)));
}

function comparable(text: string): string {
  // Files from a Mac have decomposed Korean letters.
  return text
    .normalize('NFC')
    .toLowerCase()
    .replace(/[^\p{L}\p{N}]+/gu, '');
}
