import { createPermits } from '../../shared/async/permits.ts';
import { codeOf, messageOf } from '../../shared/errors/codedError.ts';
import { savedMaterialSize } from '../../shared/library/materialSize.ts';
import { MaterialFile } from '../board/nodes/picture/materialFile.ts';
import { invokeMain } from '../bridge/index.ts';
import { type DraggedItem, fileNameOf, mimeTypeOf } from './draggedItems.ts';

/** Hundreds of photos that are added together don't fit in the memory of the main process. */
const reading = createPermits(4);

/** Returns the file with its local path, or null if it can't be read. The path is needed to upload documents. */
export async function readItemFile(item: DraggedItem): Promise<[File, string] | null> {
  const { assetId, fileExt } = item;
  if (!assetId) return null;
  try {
    const answer = await reading.run(() => invokeMain('library:read-asset', { assetId, fileExt }));
    if (!answer.success || !('buffer' in answer) || !answer.buffer) return null;
    const materialSize = savedMaterialSize(item.nodeData);
    const file = new MaterialFile(Uint8Array.from(answer.buffer), fileNameOf(item), mimeTypeOf(item), materialSize);
    return [file, answer.filePath];
  } catch (error) {
    console.warn('[library] a file could not be read:', codeOf(error) ?? messageOf(error));
    return null;
  }
}
