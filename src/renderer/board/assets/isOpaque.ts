/** Returns whether an image can be stored as JPEG, which has no transparency. */
export function isOpaque(pen: OffscreenCanvasRenderingContext2D): boolean {
  const { width, height } = pen.canvas;
  const pixels = new Uint32Array(pen.getImageData(0, 0, width, height).data.buffer);
  return pixels.every((pixel) => pixel >>> 24 === 255);
}
