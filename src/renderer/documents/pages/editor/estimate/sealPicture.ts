import { ESTIMATE_SEAL_MAX_CHARS } from '../../../../../shared/pages/pageEstimateContract.ts';
import { resizeImagePreservingAspect } from '../../../../ui/imageSurfaces.ts';

const SIDES = [240, 160, 96];

/** Reduces the image so that it can be stored in the estimate. Returns null if the file is not an image. */
export async function sealFromFile(file: Blob): Promise<string | null> {
  const address = URL.createObjectURL(file);
  try {
    for (const maxSide of SIDES) {
      const { dataUrl } = await resizeImagePreservingAspect(address, { maxSide, mimeType: 'image/webp', quality: 0.9 });
      if (dataUrl.length <= ESTIMATE_SEAL_MAX_CHARS) return dataUrl;
    }
    return null;
  } catch {
    return null;
  } finally {
    URL.revokeObjectURL(address);
  }
}
