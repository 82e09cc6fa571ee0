import type { FabricObject } from 'fabric';
import type { SlideCanvas } from '../canvas/slideCanvas.ts';
import { isInTextField } from './leaveTextField.ts';

/**
 * Selects objects whose images took a while to load. If the user is typing by then, the text would close, and the next
 * letters would choose tools or delete the new objects.
 */
export function selectAdded(surface: SlideCanvas, objects: readonly FabricObject[]): void {
  if (!isInTextField()) surface.select(objects);
}
