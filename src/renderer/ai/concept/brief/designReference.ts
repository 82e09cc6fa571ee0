/** Applies the surfaces of a photographed room from the online library. */
import type { OnlineLibraryItem, RECIPE_FACES } from '../../../../shared/library/online/onlineRecords.ts';
import { SURFACE_IDS, type SurfaceId } from '../room/roomShape.ts';
import { type ConceptBrief, FIRST_COLORS, type ReferencePicture } from './conceptBrief.ts';
import { SURFACE_LABELS } from './conceptPrompt.ts';

/**
 * The recipe of a photo names its faces differently from the app, so its texts are read through
 * this table. The surface crops already use the surface ids as keys and skip it.
 */
const FACES: Readonly<Record<SurfaceId, (typeof RECIPE_FACES)[number]>> = {
  frontWall: 'front',
  leftWall: 'left',
  rightWall: 'right',
  ceiling: 'ceiling',
  floor: 'floor',
};

/** Removes the selected materials and colors, because they would contradict the photo. */
export function applyDesignReference(
  { domain, surfaces }: Pick<ConceptBrief, 'domain' | 'surfaces'>,
  { sourceMetadata }: Pick<OnlineLibraryItem, 'sourceMetadata'>,
  picture: ReferencePicture,
  language: string,
): Pick<ConceptBrief, 'surfaces' | 'designReference'> {
  const { faces, faces_en: english } = sourceMetadata?.recipe ?? {};
  // Outside Korean, the English texts are laid over the base texts, so a face without a
  // translation keeps its base text. Without base texts, the recipe is ignored even if English
  // ones exist.
  const texts = faces && (language === 'ko' ? faces : { ...faces, ...english });
  const { faces: corners, text, text_en: englishText } = sourceMetadata?.surface_crops ?? {};
  const captions = language === 'ko' ? text : { ...text, ...englishText };
  const described = SURFACE_IDS.map((id) => {
    // A recipe wins over the captions, and a face that it lacks gets an empty text.
    const description = texts
      ? (texts[FACES[id]] ?? '')
      : (captions?.[id] ?? `like the ${SURFACE_LABELS[domain][id]} of the design reference`);
    return [id, { ...surfaces[id], color: FIRST_COLORS[domain][id], materialSelection: null, description }] as const;
  });
  // The description is stored beside the corners because cutOutOf compares it later to notice an
  // edit.
  const cutOuts = described.flatMap(([id, { description }]) =>
    corners?.[id] ? [[id, { corners: corners[id], description }] as const] : [],
  );
  return {
    surfaces: Object.fromEntries(described) as ConceptBrief['surfaces'],
    designReference: { ...picture, cutOuts: Object.fromEntries(cutOuts) },
  };
}
