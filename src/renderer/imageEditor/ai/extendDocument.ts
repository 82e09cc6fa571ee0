import type { Rect } from '../../../shared/board/geometry/rects.ts';
import type { ImageDocument } from '../../../shared/imageEditor/imageDocument.ts';
import { boxAfter, changeSince, IDENTITY } from '../editor/transformLayer.ts';
import { roundedFrame } from '../focusExtend/frame.ts';
import { sizeOf } from './imageEditSettings.ts';
import type { DocumentRun } from './sentRuns.ts';

/** Returns the frame that a document gets with the result, or null if the user has changed its size since. */
export function extendedFrame(doc: ImageDocument, { run, place }: DocumentRun): Rect | null {
  const sent = sizeOf(place.change?.extendedFrom);
  const isSameSize = sent?.width === doc.width && sent.height === doc.height;
  return isSameSize ? roundedFrame(boxAfter(changeSince(run.matrix ?? IDENTITY, doc), run.box)) : null;
}
