/** Finds the tool that made a published result, so that other users can open it. */
import type { ProductKey } from '../../../shared/ai/featureNameRegistry.ts';
import { type AiTool, allAiTools, canReopenTool } from '../tools/registry.ts';

/** The feature keys whose results can be published. */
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

/** Returns null for features that have no page in this version. */
export function galleryToolInfo(toolKey: string | null): AiTool | null {
  if (!toolKey || !GALLERY_TOOL_KEYS.includes(toolKey)) return null;
  const isMadeBy = (tool: AiTool) => tool.products?.some((product) => product === toolKey);
  return allAiTools().find((tool) => canReopenTool(tool) && isMadeBy(tool)) ?? null;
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
