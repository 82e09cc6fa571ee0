/** Rotates a document like its node on the board. Otherwise, a new text would be sideways there. */
import type { ImageDocument } from '../../../shared/imageEditor/imageDocument.ts';
import type { NodePicture } from '../../board/nodes/picture/pictureOf.ts';
import { quarterTurns, type SurfaceChange, transformDocument } from '../editor/transformLayer.ts';
import type { SurfaceTriple } from './editorDocument.ts';
import { createSurfaceStore } from './surfaces.ts';

/** Returns null if the layers already have this rotation. */
export function turnDocument(
  doc: ImageDocument,
  canvases: Iterable<SurfaceTriple>,
  turns: NodePicture['turns'],
): { doc: ImageDocument; canvases: SurfaceTriple[] } | null {
  // Adding 4 keeps the remainder from being negative: a document saved with 1 turn and wanted with
  // 0 gives (0 - 1 + 4) % 4 = 3 clockwise quarter turns.
  const by = (turns - (doc.turns ?? 0) + 4) % 4;
  if (by !== 1 && by !== 2 && by !== 3) return null;
  // A temporary store, because `transformDocument` looks up canvases by layer.
  const surfaces = createSurfaceStore();
  for (const [layerId, field, canvas] of canvases) surfaces.assign(layerId, field, canvas);
  const changes: SurfaceChange[] = [];
  // The old `turns` is taken out here, so that a document turned back to 0 has no such key.
  const { turns: _, ...turned } = transformDocument(doc, quarterTurns(by, doc), surfaces, changes);
  // Layers without an entry in `changes` keep the canvas assigned above.
  for (const [layerId, field, canvas] of changes) surfaces.assign(layerId, field, canvas);
  return {
    doc: { ...turned, ...(turns && { turns }) },
    canvases: [...surfaces.surfaces].flatMap(([layerId, entry]) =>
      (['canvas', 'maskCanvas'] as const).flatMap((field) => {
        const canvas = entry[field];
        // The empty array makes `flatMap` skip a field without a canvas.
        return canvas ? [[layerId, field, canvas] as const] : [];
      }),
    ),
  };
}
