/** Selects an object in a photograph that the user points at. */
import type { Size } from '../../../shared/board/model.ts';
import { codedError } from '../../../shared/errors/codedError.ts';
import type { AlphaMask, SubjectPrompt } from '../../../shared/vision/masks.ts';
import type { VisionOptions } from './visionOptions.ts';

export interface SubjectPicker {
  /** The size of the masks: that of the picture, or smaller for large pictures. */
  readonly size: Size;
  /** True if no real segmentation model is available. Say so on the screen. */
  readonly isStandIn: boolean;
  /** Returns null if nothing was found. A newer call makes older ones obsolete: abort them. */
  select(prompt: SubjectPrompt, options?: { signal?: AbortSignal }): Promise<AlphaMask | null>;
  /** Frees the memory of the model. */
  close(): void;
}

/** Rejects with `vision_model_unavailable` if there is no model. Brush and polygon still work then. */
export async function openSubjectPicker(_picture: Blob, _options?: VisionOptions): Promise<SubjectPicker> {
  throw codedError('vision_model_unavailable');
}
