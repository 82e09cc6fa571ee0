import { ESTIMATE_SEAL_MAX_CHARS } from '../../../../../shared/pages/pageEstimateContract.ts';

const SIDES = [240, 160, 96];

/** Small enough to travel inside the estimate; null for what is no picture. */
export async function sealFromFile(file: Blob): Promise<string | null> {
  const picture = await createImageBitmap(file).catch(() => null);
  if (!picture) return null;
  for (const side of SIDES) {
    const scale = Math.min(1, side / Math.max(picture.width, picture.height));
    const canvas = document.createElement('canvas');
    canvas.width = Math.max(1, Math.round(picture.width * scale));
    canvas.height = Math.max(1, Math.round(picture.height * scale));
    canvas.getContext('2d')?.drawImage(picture, 0, 0, canvas.width, canvas.height);
    const address = canvas.toDataURL('image/webp', 0.9);
    if (address.length <= ESTIMATE_SEAL_MAX_CHARS) return address;
  }
  return null;
}
