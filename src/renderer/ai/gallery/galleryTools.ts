/** Which tool made a published result, so that others can go on with it. */
import type { ProductKey } from '../../../shared/ai/featureNameRegistry.ts';
import { type AiTool, allAiTools } from '../tools/registry.ts';

/** The features whose results can be published. */
const GALLERY_TOOL_KEYS: readonly string[] = [
  'interiorEdit',
  'archEdit',
  'interiorPreset',
  'archPreset',
  'interiorGenerate',
  'archGenerate',
  'imgEdit',
  'focusExtend',
  'adjust',
  'selectAndChange',
  'imgCreate',
] satisfies ProductKey[];

/** Null for features that this release has no page for. */
export function galleryToolInfo(toolKey: string | null): AiTool | null {
  if (!toolKey || !GALLERY_TOOL_KEYS.includes(toolKey)) return null;
  return allAiTools().find(({ page, products }) => page && products?.some((product) => product === toolKey)) ?? null;
}

export function galleryToolTarget(toolKey: string | null): string | null {
  return galleryToolInfo(toolKey)?.id ?? null;
}

export function galleryToolAction(
  open: ((toolId: string) => void) | null,
  toolKey: string | null,
): (() => void) | null {
  const target = galleryToolTarget(toolKey);
  return open && target ? () => open(target) : null;
}
