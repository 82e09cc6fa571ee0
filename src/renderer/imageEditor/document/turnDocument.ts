/** Rotates a document like its node on the board. Otherwise, a new text would be sideways there. */
import type { Guide, ImageDocument, Matrix } from '../../../shared/imageEditor/imageDocument.ts';
import type { NodePicture } from '../../board/nodes/picture/pictureOf.ts';
import { applyTo, quarterTurns, type SurfaceChange, transformDocument } from '../editor/transformLayer.ts';
import type { SurfaceTriple } from './editorDocument.ts';
import { createSurfaceStore } from './surfaces.ts';

/** Returns null if the layers already have this rotation. */
export function turnDocument(
  doc: ImageDocument,
  canvases: Iterable<SurfaceTriple>,
  turns: NodePicture['turns'],
): { doc: ImageDocument; canvases: SurfaceTriple[] } | null {
  const by = (turns - (doc.turns ?? 0) + 4) % 4;
  if (by !== 1 && by !== 2 && by !== 3) return null;
  const surfaces = createSurfaceStore();
  for (const [layerId, field, canvas] of canvases) surfaces.assign(layerId, field, canvas);
  const changes: SurfaceChange[] = [];
  const rotation = quarterTurns(by, doc);
  const { turns: _, ...turned } = transformDocument(doc, rotation, surfaces, changes);
  for (const [layerId, field, canvas] of changes) surfaces.assign(layerId, field, canvas);
  const guides = doc.guides?.map((guide) => turnGuide(guide, rotation.matrix));
  return {
    doc: { ...turned, ...(guides && { guides }), ...(turns && { turns }) },
    canvases: [...surfaces.surfaces].flatMap(([layerId, entry]) =>
      (['canvas', 'maskCanvas'] as const).flatMap((field) => {
        const canvas = entry[field];
        return canvas ? [[layerId, field, canvas] as const] : [];
      }),
    ),
  };
}

function turnGuide({ axis, at }: Guide, matrix: Matrix): Guide {
  const point = applyTo(matrix, { x: at, y: at });
  const isAcross = matrix[0] === 0;
  const next = isAcross === (axis === 'x') ? 'y' : 'x';
  return { axis: next, at: point[next] };
}
