import type { ProjectId } from '../../../../shared/ids.ts';
import { type CreateReference, type CreateSettings, usesReferences } from '../../tools/create.ts';
import { sourceFor } from './sourcePicture.ts';

/**
 * Returns the reference images for a run on this board. The user may choose another project after adding them, which
 * can't read what a colleague has added to the first one. Such images are copied if the model uses them.
 */
export async function storedReferences(
  settings: Pick<CreateSettings, 'model' | 'references'>,
  boardId: ProjectId | null,
): Promise<CreateReference[]> {
  const isUsed = usesReferences(settings);
  const stored = settings.references.map(async (reference) => {
    const { boardId: from, ...copy } = reference;
    if (!from || from === boardId) return reference;
    const source = { assetId: copy.assetId, name: copy.label, boardId: from, nodeId: null };
    return isUsed ? { ...copy, assetId: await sourceFor(source, boardId, 'reference') } : null;
  });
  return (await Promise.all(stored)).filter((reference) => reference !== null);
}
