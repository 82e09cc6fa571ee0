/** The table of the AI's tools. Whoever builds one adds its line here; what runs, waits and arrives is the same for all. */
import {
  Box,
  Eraser,
  Grid2x2,
  ImageMinus,
  type LucideIcon,
  Palette,
  Scaling,
  Sparkles,
  SwatchBook,
} from 'lucide-react';
import type { TextKey } from '../../locales/index.ts';
import { submitCreate } from './create.ts';
import { submitCutOut } from './cutOut.ts';
import { submitErase } from './erase.ts';
import { submitModel } from './model.ts';
import { submitStylise } from './stylise.ts';
import { submitSeamless, submitTexture } from './texture.ts';
import type { SubmitTool } from './tool.ts';
import { submitUpscale } from './upscale.ts';

export interface AiTool {
  label: TextKey;
  icon: LucideIcon;
  submit: SubmitTool;
}

export const AI_TOOLS = {
  create: { label: 'tools:ai.create', icon: Sparkles, submit: submitCreate },
  stylise: { label: 'tools:ai.stylise', icon: Palette, submit: submitStylise },
  upscale: { label: 'tools:ai.upscale', icon: Scaling, submit: submitUpscale },
  cutOut: { label: 'tools:ai.cutOut', icon: ImageMinus, submit: submitCutOut },
  erase: { label: 'tools:ai.erase', icon: Eraser, submit: submitErase },
  texture: { label: 'tools:ai.texture', icon: SwatchBook, submit: submitTexture },
  seamless: { label: 'tools:ai.seamless', icon: Grid2x2, submit: submitSeamless },
  model: { label: 'tools:ai.model', icon: Box, submit: submitModel },
} as const satisfies Record<string, AiTool>;

export type AiToolId = keyof typeof AI_TOOLS;

/** Null for the tools of a later release, whose pictures wait on boards all the same. */
export function aiToolOf(id: string): AiTool | null {
  return Object.hasOwn(AI_TOOLS, id) ? AI_TOOLS[id as AiToolId] : null;
}
