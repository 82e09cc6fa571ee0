/** Describes the materials to the image model, in English. */
import { englishFolderName } from '../../../../shared/library/online/folderGroups.ts';
import type { SurfaceType } from '../../../../shared/vision/masks.ts';
import type { OnlineMaterialContext, VisualizerSurface } from '../surfaces.ts';

/**
 * Derived from the keys of `BEHAVIORS`, so each class has a sentence for the model. A new class
 * also needs an entry in `CLASS_WORDS`: that list is a plain array, so the type checker doesn't
 * notice if one is missing, and no text would ever lead to the class.
 */
export type MaterialClass = keyof typeof BEHAVIORS;

const BEHAVIORS = {
  carpet: 'soft pile with a matte surface; no reflections.',
  metal: 'brushed surface with soft, stretched reflections of its surroundings.',
  wallpaper: 'thin and flat; its pattern runs upright, without visible seams.',
  fabric: 'woven and matte, with soft shading in its folds.',
  acoustic: 'matte panels with narrow joints and soft shadows.',
  marble: 'polished stone with continuous veins and clear, soft reflections.',
  tile: 'hard tiles of one size with straight, even grout lines.',
  stone: 'natural stone with a slightly rough surface and fine color changes.',
  wood: 'grain that follows the length of each plank, with narrow joints and a satin sheen.',
  paint: 'even, matte color without any pattern.',
} as const;

/** The first match is used: "marble tile" is marble, "stone tile" is tile. */
const CLASS_WORDS: readonly (readonly [MaterialClass, RegExp])[] = [
  ['carpet', /carpet|카펫/],
  ['metal', /metal|금속/],
  ['wallpaper', /wallpaper|벽지/],
  ['fabric', /fabric|패브릭/],
  ['acoustic', /acoustic|흡음/],
  ['marble', /marble|대리석/],
  ['tile', /tile|타일/],
  ['stone', /stone|석재|화강석|트래버틴/],
  ['wood', /wood|목재|마루|무늬목/],
  ['paint', /paint|페인트/],
];

export function inferMaterialClass(context: OnlineMaterialContext | null): MaterialClass | null {
  if (!context) return null;
  const { categoryId, folderId, folderLabel, materialName, search } = context;
  // Lower case is needed because the patterns contain only lower-case words. Fields that are null
  // or empty drop out before the join.
  const words = [folderId, folderLabel, materialName, search].filter(Boolean).join(' ').toLowerCase();
  // The order of `CLASS_WORDS` decides, not the order of the words in the text: "tile with marble
  // look" is still marble. The patterns also match inside longer words, so "Hardwood" is wood.
  const found = CLASS_WORDS.find(([, pattern]) => pattern.test(words))?.[0];
  // Some folder names contain none of these words, for example "Oak". The category is used instead.
  return found ?? (categoryId === 'wood' || categoryId === 'metal' ? categoryId : null);
}

/**
 * Without a context, the list is empty, so `visualizerPrompt` adds no block for that surface.
 * Otherwise, the block begins with an empty line, which separates it from the text before it.
 */
export function buildSelectedMaterialPromptLines(context: OnlineMaterialContext | null): string[] {
  if (!context) return [];
  const { categoryId, folderId, folderLabel, materialName } = context;
  const materialClass = inferMaterialClass(context);
  // A folder without a label is named by its id. If both are missing, the line is left out.
  const finish = folderLabel ? englishFolderName(folderLabel) : folderId;
  return [
    '',
    '[Selected Material]',
    `- Category: ${categoryId ?? 'interior finish'}.`,
    ...(finish ? [`- Finish type: ${finish}.`] : []),
    ...(materialName ? [`- Library material: ${materialName}.`] : []),
    ...(materialClass ? [`- Material behavior: ${BEHAVIORS[materialClass]}`] : []),
  ];
}

const SURFACE_WORDS: Readonly<Record<SurfaceType, string>> = {
  ceiling: 'ceiling',
  wall: 'wall',
  floor: 'floor',
  rug: 'rug',
  glass: 'glass surface',
};

/** Returns the names that the user sees. The search of the history finds results by them. */
export function materialNames(surfaces: readonly Pick<VisualizerSurface, 'material'>[]): string {
  // A material can have the same name as its folder, and two surfaces can share one material, so
  // the set keeps each name once. Without any names, the result is an empty string.
  const names = surfaces.flatMap(({ material }) => [material?.name, material?.online?.folderLabel]);
  return [...new Set(names.filter(Boolean))].join(', ');
}

export function visualizerPrompt(surfaces: readonly Pick<VisualizerSurface, 'type' | 'material'>[]): string {
  // Two walls and a floor give "wall, floor", because the set removes the repeated word.
  const names = [...new Set(surfaces.map(({ type }) => SURFACE_WORDS[type]))].join(', ');
  const materials = materialNames(surfaces);
  return [
    `Change only the material of the ${names} inside the mask.`,
    'The preview shows the new material in its exact pattern, scale, direction and perspective. Keep all of them.',
    'Match the light, shadows and reflections of the original photo. Keep furniture, edges and everything outside the mask unchanged.',
    ...surfaces.flatMap(({ material }) => buildSelectedMaterialPromptLines(material?.online ?? null)),
    ...(materials ? ['', `Names of the materials in the library: ${materials}.`] : []),
  ].join('\n');
}
