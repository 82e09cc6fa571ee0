/** Renders a small picture of a model in front of a plain wall, without a graphics card. */
import type { Rgb } from '../colors.ts';
import type { Mesh } from '../model.ts';
import type { Texture } from './furnitureModel.ts';

/** Samples per pixel in each direction. */
const SAMPLES = 2;
/**
 * The model turns around the vertical axis, then tilts so that it is seen from slightly above.
 */
const TURN = (-28 * Math.PI) / 180;
const TILT = (14 * Math.PI) / 180;
/**
 * Direction toward the light: left, above and in front. It is compared with the unturned normals,
 * so the light belongs to the model and not to the camera.
 */
const LIGHT = [-0.45, 0.75, 0.5] as const;
/**
 * Share of the picture that the larger extent of the model takes up.
 */
const FILLED = 0.8;

export function photographModel(
  { positions, normals, places, triangles }: Mesh,
  texture: Texture,
  side: number,
  ground: Rgb,
): Uint8Array {
  const size = side * SAMPLES;
  const points = positions.length / 3;
  // Holds three values per point: across, up and near. A larger third value is closer to the
  // viewer. There is no perspective, so distance does not change size.
  const turned = new Float32Array(positions.length);
  const least = [Infinity, Infinity];
  const most = [-Infinity, -Infinity];
  for (let point = 0; point < points; point += 1) {
    const [x = 0, y = 0, z = 0] = positions.slice(point * 3, point * 3 + 3);
    const across = x * Math.cos(TURN) + z * Math.sin(TURN);
    const near = -x * Math.sin(TURN) + z * Math.cos(TURN);
    const up = y * Math.cos(TILT) - near * Math.sin(TILT);
    turned.set([across, up, near * Math.cos(TILT) + y * Math.sin(TILT)], point * 3);
    [across, up].forEach((value, axis) => {
      least[axis] = Math.min(least[axis] ?? 0, value);
      most[axis] = Math.max(most[axis] ?? 0, value);
    });
  }
  // The spread yields both minimums first, then both maximums, which is why `low` comes before
  // `right`.
  const [left = 0, low = 0, right = 0, high = 0] = [...least, ...most];
  // The larger extent decides, so the other one fits too. For a side of 100 there are 200 samples,
  // and a model 2 meters wide gets 160 of them, or 80 per meter.
  const scale = (size * FILLED) / Math.max(right - left, high - low);
  const seenX = (at: number) => size / 2 + ((turned[at * 3] ?? 0) - (left + right) / 2) * scale;
  // Rows count downward while heights count upward, hence the minus.
  const seenY = (at: number) => size / 2 - ((turned[at * 3 + 1] ?? 0) - (low + high) / 2) * scale;

  // Minus infinity lets the first triangle at any pixel win.
  const depth = new Float32Array(size * size).fill(-Infinity);
  const colors = new Float32Array(size * size * 3);
  for (let index = 0; index < size * size; index += 1) {
    // The wall darkens evenly from 1.02 at the top to about 0.92 at the bottom.
    const shade = 1.02 - 0.1 * (Math.floor(index / size) / size);
    for (let part = 0; part < 3; part += 1) colors[index * 3 + part] = Math.min(255, (ground[part] ?? 0) * shade);
  }
  // Use plain numbers instead of vectors: this loop runs for every pixel of every triangle.
  const [normalsOf, placesOf] = [Float32Array.from(normals), Float32Array.from(places)];
  const { pixels, side: textureSide } = texture;
  for (let corner = 0; corner < triangles.length; corner += 3) {
    const [a, b, c] = [triangles[corner] ?? 0, triangles[corner + 1] ?? 0, triangles[corner + 2] ?? 0];
    const [ax, ay, bx, by, cx, cy] = [seenX(a), seenY(a), seenX(b), seenY(b), seenX(c), seenY(c)];
    // Twice the area, with a sign for the direction of the corners. The weights below are divided
    // by the same signed value, so triangles facing either way are drawn.
    const area = (bx - ax) * (cy - ay) - (cx - ax) * (by - ay);
    // A triangle seen edge-on covers nothing, and dividing by its area would give useless weights.
    if (Math.abs(area) < 1e-9) continue;
    // A face pointing straight up gets 0.62 + 0.42 * 0.75 + 0.08 = 1.015. The limit of -0.4 keeps
    // faces turned from the light from going black: one pointing straight down still gets 0.372.
    const brightness = [a, b, c].map((point) => {
      const [x = 0, y = 0, z = 0] = normalsOf.subarray(point * 3, point * 3 + 3);
      return 0.62 + 0.42 * Math.max(-0.4, x * LIGHT[0] + y * LIGHT[1] + z * LIGHT[2]) + 0.08 * y;
    });
    const [lightA = 1, lightB = 1, lightC = 1] = brightness;
    const [nearA, nearB, nearC] = [turned[a * 3 + 2] ?? 0, turned[b * 3 + 2] ?? 0, turned[c * 3 + 2] ?? 0];
    const [uA, uB, uC] = [placesOf[a * 2] ?? 0, placesOf[b * 2] ?? 0, placesOf[c * 2] ?? 0];
    const [vA, vB, vC] = [placesOf[a * 2 + 1] ?? 0, placesOf[b * 2 + 1] ?? 0, placesOf[c * 2 + 1] ?? 0];
    // Only the rectangle around the triangle is visited, cut to the picture so that no index
    // leaves the arrays.
    const [top, bottom] = [Math.max(0, Math.floor(Math.min(ay, by, cy))), Math.min(size - 1, Math.max(ay, by, cy))];
    const [first, last] = [Math.max(0, Math.floor(Math.min(ax, bx, cx))), Math.min(size - 1, Math.max(ax, bx, cx))];
    for (let row = top; row <= bottom; row += 1) {
      for (let at = first; at <= last; at += 1) {
        const x = at + 0.5;
        const y = row + 0.5;
        // The three weights add up to 1 and tell how close the pixel's middle is to each corner. A
        // negative weight means that it lies outside; zero counts as inside, so triangles that
        // share an edge leave no gap.
        const ofC = ((bx - ax) * (y - ay) - (x - ax) * (by - ay)) / area;
        const ofB = ((x - ax) * (cy - ay) - (cx - ax) * (y - ay)) / area;
        const ofA = 1 - ofB - ofC;
        if (ofA < 0 || ofB < 0 || ofC < 0) continue;
        const near = nearA * ofA + nearB * ofB + nearC * ofC;
        const pixel = row * size + at;
        // At equal depth the triangle drawn first stays.
        if (near <= (depth[pixel] ?? 0)) continue;
        depth[pixel] = near;
        const light = lightA * ofA + lightB * ofB + lightC * ofC;
        const column = Math.floor((uA * ofA + uB * ofB + uC * ofC) * textureSide);
        const line = Math.floor((vA * ofA + vB * ofB + vC * ofC) * textureSide);
        const texel = (line * textureSide + column) * 3;
        for (let part = 0; part < 3; part += 1) {
          colors[pixel * 3 + part] = Math.min(255, (pixels[texel + part] ?? 0) * light);
        }
      }
    }
  }
  return reduce(colors, size, side);
}

/**
 * Averages each block of 2 by 2 samples into one pixel, which smooths the edges.
 */
function reduce(colors: Float32Array, size: number, side: number): Uint8Array {
  const pixels = new Uint8Array(side * side * 3);
  for (let row = 0; row < side; row += 1) {
    for (let at = 0; at < side; at += 1) {
      for (let part = 0; part < 3; part += 1) {
        let sum = 0;
        for (let down = 0; down < SAMPLES; down += 1) {
          for (let across = 0; across < SAMPLES; across += 1) {
            sum += colors[((row * SAMPLES + down) * size + at * SAMPLES + across) * 3 + part] ?? 0;
          }
        }
        // The samples are already limited to 255, so their average fits in a byte. Storing it
        // drops the fraction: 100.5 becomes 100.
        pixels[(row * side + at) * 3 + part] = sum / SAMPLES ** 2;
      }
    }
  }
  return pixels;
}
