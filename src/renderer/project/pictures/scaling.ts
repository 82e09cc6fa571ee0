/** Smaller copies of pictures, made in the page. */

export interface ScaledPicture {
  blob: Blob;
  width: number;
  height: number;
}

/** With its longer side at `side` pixels, or as large as it is when that is smaller. */
export async function scalePicture(picture: Blob, side: number): Promise<ScaledPicture> {
  const whole = await createImageBitmap(picture);
  const scale = Math.min(1, side / Math.max(whole.width, whole.height));
  const width = Math.max(1, Math.round(whole.width * scale));
  const height = Math.max(1, Math.round(whole.height * scale));
  const surface = new OffscreenCanvas(width, height);
  surface.getContext('2d')?.drawImage(whole, 0, 0, width, height);
  whole.close();
  return { blob: await surface.convertToBlob({ type: 'image/webp', quality: 0.85 }), width, height };
}
