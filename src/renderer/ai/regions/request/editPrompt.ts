/** Writes the prompt that tells the image model what to change, and where. It refers to the masks by their labels. */
import { type PersonMotionKey, withGlobalConstraints } from '../../../../shared/ai/editVocabulary.ts';
import type { FigureFacing, FigureOcclusion } from '../../../../shared/drawing/figures.ts';
import type { AnalysisItem } from '../analysis/analysisItems.ts';
import type { Figure } from '../figures/figure.ts';

/** One area with its requested change. */
export interface EditRequest {
  id: string;
  label: string;
  prompt: string;
  item: AnalysisItem | null;
  figure?: Figure | null;
  /** The label of its mask in the request. Null if there is no mask. */
  maskLabel: string | null;
  referenceLabel: string | null;
}

export interface EditPrompt {
  /** The requests for the whole picture, one on each line. */
  basePrompt: string;
  requests: readonly EditRequest[];
  /** All items of the analysis, including those that were not selected. */
  items: readonly AnalysisItem[];
  /** The explanation of the sketch, and the label of the image that shows it. */
  sketch?: { guideLabel: string; prompt: string } | null;
  globalReferences: readonly string[];
}

export const manualMaskLabel = (requestIndex: number) => `request_${requestIndex}_manual_edit_mask`;
export const requestReferenceLabel = (requestIndex: number) => `request_${requestIndex}_ref`;
export const referenceInstruction = (label: string) =>
  `Follow the reference image "${label}" for its material and look.`;

export const globalReferenceLabel = (label: string | undefined, index: number) => label?.trim() || `ref_${index + 1}`;

export function buildDetailEditPrompt({ basePrompt, requests, items, sketch, globalReferences }: EditPrompt): string {
  const lines = requests.flatMap((request, index) => [
    `${index + 1}. ${[describeRegionTarget(request, index), buildAtmosphereLine(request.prompt)].filter(Boolean).join(': ')}`,
    ...[
      request.referenceLabel && referenceInstruction(request.referenceLabel),
      buildSurfaceBoundaryInstructions(request.item),
      buildSelectionScopeInstruction(request, items),
    ].flatMap((line) => (line ? [`   ${line}`] : [])),
  ]);
  const sections = [
    basePrompt.split('\n').map(buildAtmosphereLine).join('\n').trim(),
    lines.length > 0 && ['[Edit Requests]', ...lines].join('\n'),
    sketch && ['[Sketch]', sketchInstruction(sketch)].join('\n'),
    globalReferences.length > 0 && ['[References]', ...globalReferences].join('\n'),
  ];
  return withGlobalConstraints(sections.filter(Boolean).join('\n\n'));
}

function sketchInstruction({ guideLabel, prompt }: NonNullable<EditPrompt['sketch']>): string {
  const use = `The image "${guideLabel}" shows the source with the user's lines, arrows and notes. Carry out what they ask for, at the places they point to. Do not draw them.`;
  return [use, prompt.trim()].filter(Boolean).join('\n');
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

const FACINGS: Readonly<Record<FigureFacing, string>> = {
  front: 'facing the camera',
  back: 'seen from behind',
  left: 'facing left',
  right: 'facing right',
};

const HIDDEN_PARTS: Readonly<Record<FigureOcclusion['edge'], string>> = {
  bottom: 'lower',
  top: 'upper',
  left: 'left',
  right: 'right',
};

function describeFigure({ type, facing, occlusion }: Figure, maskLabel: string | null): string {
  const hidden = occlusion.map(
    ({ edge, share }) =>
      `whose ${HIDDEN_PARTS[edge]} ${Math.round(share * 100)} % is hidden behind what is already in front of that place`,
  );
  const look = [FIGURES[type], FACINGS[facing], ...hidden].join(', ');
  return `Add ${look}, with the size and position of the white figure in the mask "${maskLabel}"`;
}

export function describeRegionTarget({ maskLabel, item, label, figure }: EditRequest, index: number): string {
  if (figure) return describeFigure(figure, maskLabel);
  const name = label || item?.label || `region ${index + 1}`;
  if (maskLabel) return `Change only the white area of the mask "${maskLabel}" ("${name}")`;
  const target = `the surface "${name}"${describeSurfaceMaterial(item)}`;
  if (!item) return target;
  const box = item.box_2d && `box [${item.box_2d.join(', ')}]`;
  return [`point (${item.x}, ${item.y})`, box].filter(Boolean).join(' / ').concat(` ${target}`);
}

/**
 * Describes the material of the surface if it is known. Otherwise, only floors and rugs are named, because one lies on
 * the other.
 */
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

/** Without this instruction, models often change all walls if one of them is mentioned. */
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

/**
 * Presets for season, weather and light are sentences. They are converted to labeled values, which the model follows
 * more closely.
 */
export function buildAtmosphereLine(instruction: string): string {
  const text = instruction.trim();
  for (const [label, words] of ATMOSPHERES) {
    const [, value, details] = words.exec(text) ?? [];
    if (value) return `${label}: ${value.trim()} (${details?.trim() ?? ''})`;
  }
  return text;
}

/** Only the first two references are used. */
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
