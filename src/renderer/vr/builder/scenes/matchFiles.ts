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
 * room". If no name matches, the photos are only assigned in order if there is one for each scene without a photo.
 */
export function matchFilesToScenes(fileNames: readonly string[], scenes: readonly NamedScene[]): (string | null)[] {
  const used = new Set<string>();
  const matched: (string | null)[] = fileNames.map(() => null);
  // Compare the complete names first. Otherwise, "05 Bedroom.jpg" could be assigned to the scene "02 Bedroom".
  for (const nameOf of [({ name }: NamedScene) => name, shortNames(scenes)]) {
    for (const [index, fileName] of fileNames.entries()) {
      if (matched[index]) continue;
      const fitting = scenes.filter((scene) => containsName(fileName, nameOf(scene)));
      const longest = Math.max(...fitting.map((scene) => nameOf(scene).length));
      const best = fitting.filter((scene) => nameOf(scene).length === longest);
      // "Bedroom.jpg" could belong to "02 Bedroom" or "05 Bedroom". Scenes of different types can have the same name.
      const isClear = new Set(best.map(({ name }) => name)).size === 1;
      const scene = isClear && best.find(({ id }) => !used.has(id));
      if (!scene) continue;
      used.add(scene.id);
      matched[index] = scene.id;
    }
  }
  const free = scenes.filter(({ hasImage }) => !hasImage);
  return used.size === 0 && free.length === fileNames.length ? free.map(({ id }) => id) : matched;
}

/**
 * Returns the names without what other photos of the same rooms lack: a number that only sorts the scenes, as in "02 Hall",
 * and the end of all names, as in "Hall_white" and "Bedroom_white", which are named by their first photos.
 */
function shortNames(scenes: readonly NamedScene[]): (scene: NamedScene) => string {
  const wordsOf = ({ name }: NamedScene) => name.split(/[\s._-]+/);
  const lists = scenes.map(wordsOf);
  const [first = []] = lists;
  let shared = 0;
  const isShared = (words: string[]) => words.at(-1 - shared) === first.at(-1 - shared);
  while (shared < first.length && lists.every(isShared)) shared += 1;
  return (scene) => {
    const name = wordsOf(scene)
      .slice(0, -shared || undefined)
      .join(' ');
    return (/\p{L}/u.test(name) ? name : scene.name).replace(/^\d+[\s._-]+(?=.*\p{L})/u, '');
  };
}

function containsName(fileName: string, sceneName: string): boolean {
  const name = comparable(sceneName);
  return name !== '' && comparable(fileName).includes(name);
}

/** Numbers are enclosed in "#", so that "Room 12" does not contain "Room 1". */
function comparable(text: string): string {
  // Files from a Mac have decomposed Korean letters.
  return text
    .normalize('NFC')
    .toLowerCase()
    .replace(/[^\p{L}\p{N}]+/gu, ' ')
    .replace(/\d+/g, '#$&#')
    .replaceAll(' ', '');
}
