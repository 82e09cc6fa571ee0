/**
 * Gives a mask a soft edge. The mask has one byte for each pixel. The edge extends outwards and the solid part stays
 * solid, so that a result covers the whole selected area. `isSoftOnly` also blurs the solid part. Returns null without
 * a mask.
 */
export function featherMask(
  mask: Uint8Array | null,
  width: number,
  height: number,
  wantedRadius: number,
  isSoftOnly = false,
): Uint8Array | null {
  if (!mask || !(width * height > 0)) return null;
  const radius = Math.max(0, Math.round(wantedRadius));
  if (radius === 0) return mask.slice();
  // Two passes create a smooth falloff. A single pass would leave a visible edge.
  let soft = mask;
  for (const part of [Math.ceil(radius / 2), Math.floor(radius / 2)]) {
    if (part > 0) soft = blurLines(blurLines(soft, width, height, part), height, width, part);
  }
  return isSoftOnly ? soft : soft.map((value, index) => (mask[index] === 255 ? 255 : value));
}

/** Blurs along the rows, and returns the picture transposed. */
function blurLines(mask: Uint8Array, width: number, height: number, radius: number): Uint8Array {
  const blurred = new Uint8Array(mask.length);
  const count = 2 * radius + 1;
  for (let y = 0; y < height; y += 1) {
    const row = mask.subarray(y * width, (y + 1) * width);
    // Beyond the border, the outermost pixel is repeated.
    const at = (x: number) => row[Math.min(width - 1, Math.max(0, x))] ?? 0;
    let sum = 0;
    for (let x = -radius; x <= radius; x += 1) sum += at(x);
    for (let x = 0; x < width; x += 1) {
      blurred[x * height + y] = Math.round(sum / count);
      sum += at(x + radius + 1) - at(x - radius);
    }
  }
  return blurred;
}
