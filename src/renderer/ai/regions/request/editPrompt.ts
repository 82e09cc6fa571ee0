/** Writes what the image model is asked to change, and where. The masks beside the picture have the same names here. */
import { type PersonMotionKey, withGlobalConstraints } from '../../../../shared/ai/editVocabulary.ts';
import type { AnalysisItem } from '../analysis/analysisItems.ts';

/** One area with its request. */
export interface EditRequest {
  id: string;
  label: string;
  prompt: string;
  item: AnalysisItem | null;
  figure?: PersonMotionKey | null;
  /** The name of its mask among the pictures. Null without a mask. */
  maskLabel: string | null;
  referenceLabel: string | null;
}

export interface EditPrompt {
  /** For the whole picture, one wish on each line. */
  basePrompt: string;
  requests: readonly EditRequest[];
  /** Everything that the analysis has found, also what nobody has selected. */
  items: readonly AnalysisItem[];
  globalReferences: readonly string[];
}

export const manualMaskLabel = (requestIndex: number) => `request_${requestIndex}_manual_edit_mask`;
export const requestReferenceLabel = (requestIndex: number) => `request_${requestIndex}_ref`;

export const globalReferenceLabel = (label: string | undefined, index: number) => label?.trim() || `ref_${index + 1}`;

export function buildDetailEditPrompt({ basePrompt, requests, items, globalReferences }: EditPrompt): string {
  const lines = requests.flatMap((request, index) => [
    `${index + 1}. ${describeRegionTarget(request, index)}: ${buildAtmosphereLine(request.prompt)}`,
    ...[
      request.referenceLabel && `Follow the reference image "${request.referenceLabel}" for its material and look.`,
      buildSurfaceBoundaryInstructions(request.item),
      buildSelectionScopeInstruction(request, items),
    ].flatMap((line) => (line ? [`   ${line}`] : [])),
  ]);
  const sections = [
    basePrompt.split('\n').map(buildAtmosphereLine).join('\n').trim(),
    lines.length > 0 && ['[Edit Requests]', ...lines].join('\n'),
    globalReferences.length > 0 && ['[References]', ...globalReferences].join('\n'),
  ];
  return withGlobalConstraints(sections.filter(Boolean).join('\n\n'));
}

const FIGURES: Readonly<Record<PersonMotionKey, string>> = {
  standing: 'a standing person',
  seated: 'a seated person',
  walking: 'a walking person',
  child: 'a child',
  motion: 'a person blurred by walking',
  car: 'a parked car',
  carMotion: 'a passing car blurred by its speed',
};

export function describeRegionTarget({ maskLabel, item, label, figure }: EditRequest, index: number): string {
  if (figure) return `Add ${FIGURES[figure]} in the white area of the mask "${maskLabel}", in the scale of the room`;
  const name = label || item?.label || `region ${index + 1}`;
  if (maskLabel) return `Change only the white area of the mask "${maskLabel}" ("${name}")`;
  const target = `the surface "${name}"${describeSurfaceMaterial(item)}`;
  if (!item) return target;
  const box = item.box_2d && `box [${item.box_2d.join(', ')}]`;
  return [`point (${item.x}, ${item.y})`, box].filter(Boolean).join(' / ').concat(` ${target}`);
}

/** The name of a surface alone says nothing new, except for those that lie on one another. */
function describeSurfaceMaterial(item: AnalysisItem | null): string {
  if (!item) return '';
  const first = item.surface || item.category || item.sam_prompt;
  const parts = [...new Set([first, item.material, item.texture].filter(Boolean))];
  const isBare = parts.length === 1 && parts[0] === first && !['floor', 'rug'].includes(first);
  return parts.length === 0 || isBare ? '' : ` (${parts.join(' / ')})`;
}

function buildSurfaceBoundaryInstructions(item: AnalysisItem | null): string | null {
  if (!item?.target_phrase || !item.boundary_phrase) return null;
  return `Edit only the single contiguous surface named "${item.target_phrase}". Stop at every material seam, wall corner, opening edge, trim, soffit, and roofline. Boundaries: "${item.boundary_phrase}". Exclude every unlisted facade, material, glazing, frame, opening, sign, and ground surface.`;
}

/** Models like to change all walls if one is named. */
function buildSelectionScopeInstruction(
  { item }: Pick<EditRequest, 'item'>,
  items: readonly AnalysisItem[],
): string | null {
  const alike = items.filter(
    ({ id, surface }) => item !== null && id !== item.id && surface && surface === item.surface,
  );
  if (!item || alike.length === 0) return null;
  const surfaces = [item.material, `${item.surface} surfaces`].filter(Boolean).join(' ');
  return `Only edit the selected target listed for this request; do not apply this edit to other matching ${surfaces} in the image.`;
}

const ATMOSPHERES = [
  ['Season', /(?:only\s+)?transform the seasonal atmosphere into\s+([^:]+):\s*(.*)/is],
  ['Weather', /(?:change only the )?weather to\s+([^:]+):\s*(.*)/is],
  ['Time of day', /(?:shift only the )?time of day to\s+([^:]+):\s*(.*)/is],
] as const;

/** Presets for season, weather and light are written as sentences. The model follows a labeled value more closely. */
export function buildAtmosphereLine(instruction: string): string {
  const text = instruction.trim();
  for (const [label, words] of ATMOSPHERES) {
    const [, value, details] = words.exec(text) ?? [];
    if (value) return `${label}: ${value.trim()} (${details?.trim() ?? ''})`;
  }
  return text;
}

/** At most two count. */
export function globalReferencePromptLines(
  references: readonly { label?: string; refPrompt?: string }[],
): readonly string[] {
  return references.slice(0, 2).map(({ label, refPrompt }, index) => {
    const name = globalReferenceLabel(label, index);
    const use = refPrompt?.trim()
      ? `Apply it for this requirement: ${refPrompt.trim()}`
      : 'Use it only where the visible prompt asks for it.';
    return `- ${name} is a global visual reference. ${use}`;
  });
}
