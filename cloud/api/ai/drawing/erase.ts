/**
 * Fills a hole in a picture with content from its surroundings (patch matching): every pixel is copied from a place
 * whose neighborhood looks similar. The places are searched on small copies, coarse to fine, and then copied at full
 * size.
 */

import { distance, fromPicture, type Layer, type Picture, resizeLayer } from './pictures.ts';
import { createSeededRandom } from './seededRandom.ts';

/**
 * The longest side, in pixels, of the largest copy that is searched. Areas that are already
 * smaller keep their size, and `matchLight` works on a copy with half this limit.
 */
const FINEST = 360;
/**
 * Each level halves the scale of the next finer one. An area 1440 pixels wide is searched at
 * widths of 90, 180 and 360.
 */
const LEVELS = 3;
/**
 * Patches extend this far to each side of their center, so a whole patch has 5 x 5 = 25 pixels.
 */
const REACH = 2;
const ROUNDS = 5;
/** Color differences up to `EXPECTED` are normal within one material. Larger ones are weighted with `SURPRISE`. */
const EXPECTED = 130;
/**
 * With these values a difference of 150 costs (150 - 130) * 4 = 80, while 130 or less costs
 * nothing.
 */
const SURPRISE = 4;

/**
 * `pixels` has four bytes per pixel and `hole` has one. A place is a pixel index, `y * width + x`,
 * and is multiplied by 4 to reach the color bytes. Places are valid only for the ground they were
 * found on, because the index depends on its width.
 */
export interface Ground {
  pixels: Uint8Array;
  /** 1 for pixels that must be filled. */
  hole: Uint8Array;
  width: number;
  height: number;
}

/**
 * Returns the same picture object if nothing is selected, otherwise a new one. The selection must
 * have the size of the picture, because one rectangle is cut out of both.
 */
export async function erase(picture: Picture, selection: Layer, dilatePixels: number): Promise<Picture> {
  const grown = await grow(selection, dilatePixels);
  const area = around(grown);
  if (!area) return picture;
  const cutLayer = cut(grown.values, grown.width, area, 1);
  const full: Ground = {
    ...area,
    pixels: cut(picture.pixels, picture.width, area, 4),
    hole: cutLayer.map((value) => (value > 0 ? 1 : 0)),
  };
  // `matchLight` compares the finished filling with the surroundings, so `fill` has to run first.
  // Neither of them changes `full`.
  const filled = await matchLight(full, await fill(full));

  const pixels = new Uint8Array(picture.pixels);
  const seam = Math.max(area.width, area.height) / 450;
  const soft = (await resizeLayer({ ...area, values: cutLayer }, area, seam)).values;
  for (let y = 0; y < area.height; y += 1) {
    for (let x = 0; x < area.width; x += 1) {
      const index = y * area.width + x;
      const share = full.hole[index] ? 1 : (soft[index] ?? 0) / 255;
      // Moves from the coordinates of the cut-out area to those of the whole picture.
      const at = ((y + area.top) * picture.width + x + area.left) * 4;
      // Only the three color bytes are written, so the picture keeps its own alpha values.
      for (let part = 0; part < 3; part += 1) {
        const own = pixels[at + part] ?? 0;
        pixels[at + part] = own + ((filled[index * 4 + part] ?? 0) - own) * share;
      }
    }
  }
  return { ...picture, pixels };
}

async function grow(selection: Layer, by: number): Promise<Layer> {
  // Sizes below 1 count as 1. The low threshold of 24 out of 255 lets even faint values join the
  // hole, and afterwards the layer contains nothing but 0 and 255.
  const { values } = await resizeLayer(selection, selection, Math.max(1, by) / 2);
  return { ...selection, values: values.map((value) => (value > 24 ? 255 : 0)) };
}

/** Returns the rectangle around the hole, with enough surroundings to copy from. */
function around({ values, width, height }: Layer) {
  // The bounds start inverted, so the first marked pixel replaces all four. If there is none,
  // `right` stays -1, which is the test for an empty selection.
  let [left, right, top, bottom] = [width, -1, height, -1];
  for (let index = 0; index < values.length; index += 1) {
    if (!values[index]) continue;
    const [x, y] = [index % width, Math.floor(index / width)];
    [left, right, top, bottom] = [Math.min(left, x), Math.max(right, x), Math.min(top, y), Math.max(bottom, y)];
  }
  if (right < 0) return null;
  // A hole that spans 100 pixels on its longer side gets a margin of 90 + 24 = 114. The constant
  // part gives tiny holes something to copy from too.
  const margin = Math.round(Math.max(right - left, bottom - top) * 0.9) + 24;
  [left, top] = [Math.max(0, left - margin), Math.max(0, top - margin)];
  // The rectangle is clipped to the picture, so a hole near a border has fewer surroundings on
  // that side.
  return { left, top, width: Math.min(width, right + margin) - left, height: Math.min(height, bottom + margin) - top };
}

/**
 * Copies the area row by row. `parts` is the number of bytes per pixel: 1 for a layer, 4 for a
 * picture. The area must lie inside the data, otherwise rows would shift or come out short.
 */
function cut(
  data: Uint8Array,
  width: number,
  area: { left: number; top: number; width: number; height: number },
  parts: number,
) {
  const result = new Uint8Array(area.width * area.height * parts);
  for (let y = 0; y < area.height; y += 1) {
    const from = ((y + area.top) * width + area.left) * parts;
    result.set(data.subarray(from, from + area.width * parts), y * area.width * parts);
  }
  return result;
}

/** Returns the pixels with the hole filled. */
async function fill(full: Ground): Promise<Uint8Array> {
  // The seed depends on nothing but the size of the area, so the random choices don't vary between
  // runs on the same input.
  const random = createSeededRandom(full.width * 31 + full.height);
  // Never above 1, so this factor doesn't enlarge: 720 pixels give 0.5, and 200 pixels give 1.
  const finest = Math.min(1, FINEST / Math.max(full.width, full.height));
  let places: Int32Array | null = null;
  let last: Ground | null = null;
  for (let level = LEVELS - 1; level >= 0; level -= 1) {
    const scale = finest / 2 ** level;
    const ground = await shrink(full, scale);
    const known = sourcePlaces(ground);
    // On a tiny copy the hole may leave no complete patch. The level is skipped then, and the next
    // one starts with whatever the coarser levels found, or from the edge.
    if (known.length === 0) continue;
    // `fillFromEdge` tests all known places for each hole pixel, which is slow. It runs for the
    // first usable level, and later levels refine its result.
    const guess = places && last ? carryOver(places, last, ground, known, random) : fillFromEdge(ground, known);
    // `search` compares patches that include hole pixels, so these must show the guess before it
    // starts.
    for (const index of holesOf(ground)) copyPixel(ground.pixels, guess[index] ?? 0, index);
    places = search(ground, guess, known, random);
    last = ground;
  }
  const result = new Uint8Array(full.pixels);
  // No level had a complete patch to copy. Smoothly spread colors are the fallback.
  if (!places || !last) {
    spread({ ...full, pixels: result });
    return result;
  }
  const { width, height } = last;
  // Every hole pixel takes over the shift of its small pixel, not the place itself. If the width
  // shrinks from 720 to 360, x = 100 and x = 101 both belong to small x = 50. With a place at
  // column 80 the shift is 30, at full size 60, so they copy from 160 and 161 and fine detail
  // survives.
  for (let index = 0; index < full.hole.length; index += 1) {
    if (!full.hole[index]) continue;
    const [x, y] = [index % full.width, Math.floor(index / full.width)];
    const [smallX, smallY] = [
      Math.min(width - 1, Math.floor((x * width) / full.width)),
      Math.min(height - 1, Math.floor((y * height) / full.height)),
    ];
    // Small pixels outside the hole have themselves as their place. Their shift is 0, which leads
    // back into the full-size hole, so the color of the small copy is used below.
    const place = places[smallY * width + smallX] ?? 0;
    const [shiftX, shiftY] = [(place % width) - smallX, Math.floor(place / width) - smallY];
    const fromX = Math.min(full.width - 1, Math.max(0, x + Math.round((shiftX * full.width) / width)));
    const fromY = Math.min(full.height - 1, Math.max(0, y + Math.round((shiftY * full.height) / height)));
    const from = (fromY * full.width + fromX) * 4;
    // A place that was outside the hole on the small copy can be inside it at full size.
    const source = full.hole[fromY * full.width + fromX] ? null : full.pixels.subarray(from, from + 3);
    result.set(
      source ?? last.pixels.subarray((smallY * width + smallX) * 4, (smallY * width + smallX) * 4 + 3),
      index * 4,
    );
  }
  return result;
}

/** Copied pixels keep the brightness of their old place. This adjusts them to the brightness around the hole. */
async function matchLight(full: Ground, filled: Uint8Array): Promise<Uint8Array> {
  // Brightness changes slowly across a picture, so half the search resolution is enough here.
  const wanted = await shrink(full, Math.min(1, FINEST / 2 / Math.max(full.width, full.height)));
  // Continues the surrounding colors into the hole, as an estimate of the light that the filling
  // should have.
  spread(wanted);
  const { width, height } = wanted;
  // Brings the pixels to the size of `wanted` and blurs away the texture, so that only the broad
  // light remains. The result has three bytes per pixel, hence `index * 3` below.
  const blurred = (pixels: Uint8Array, size: { width: number; height: number }) =>
    fromPicture({ ...size, pixels })
      .resize(width, height, { fit: 'fill', kernel: 'linear' })
      .removeAlpha()
      .blur(Math.max(width, height) / 16)
      .raw()
      .toBuffer();
  // The hole is still transparent in `wanted`, and its spread colors would not count in the
  // scaling without full alpha.
  const [target, present] = await Promise.all([blurred(opaque(wanted.pixels), wanted), blurred(opaque(filled), full)]);
  // Bytes can't be negative, so differences are halved and centered on 128. A target of 100 and a
  // present value of 140 are stored as 108, and the last step turns that back into (108 - 128) * 2
  // = -40.
  const difference = new Uint8Array(width * height * 4).fill(255);
  for (let index = 0; index < width * height; index += 1) {
    for (let part = 0; part < 3; part += 1) {
      const at = index * 3 + part;
      difference[index * 4 + part] = 128 + ((target[at] ?? 0) - (present[at] ?? 0)) / 2;
    }
  }
  const shift = await fromPicture({ pixels: difference, width, height })
    .resize(full.width, full.height, { fit: 'fill', kernel: 'linear' })
    .raw()
    .toBuffer();
  // `at >> 2` turns the byte position into the pixel index. Pixels outside the hole pass through
  // unchanged.
  return filled.map((value, at) =>
    full.hole[at >> 2] ? Math.min(255, Math.max(0, value + ((shift[at] ?? 128) - 128) * 2)) : value,
  );
}

function opaque(pixels: Uint8Array): Uint8Array {
  return pixels.map((value, at) => (at % 4 === 3 ? 255 : value));
}

/**
 * Each side gets at least 12 pixels, because a patch needs 5 and must fit beside the hole. Both
 * sides are rounded separately, so the proportions can change a little and callers must convert x
 * and y on their own.
 */
async function shrink(full: Ground, scale: number): Promise<Ground> {
  const size = {
    width: Math.max(12, Math.round(full.width * scale)),
    height: Math.max(12, Math.round(full.height * scale)),
  };
  // Make the hole transparent, so that its colors don't bleed into the surroundings when the picture is scaled.
  const open = full.pixels.slice();
  for (let index = 0; index < full.hole.length; index += 1) open[index * 4 + 3] = full.hole[index] ? 0 : 255;
  const { data } = await fromPicture({ ...full, pixels: open })
    .resize(size.width, size.height, { fit: 'fill', kernel: 'linear' })
    .raw()
    .toBuffer({ resolveWithObject: true });
  const hole = new Uint8Array(size.width * size.height);
  // The scaled alpha tells how much of the hole went into a pixel. A share of about 2 percent
  // already makes it part of the small hole, which keeps the known pixels almost free of hole
  // colors.
  for (let index = 0; index < hole.length; index += 1) hole[index] = (data[index * 4 + 3] ?? 0) < 250 ? 1 : 0;
  return { ...size, pixels: new Uint8Array(data), hole };
}

/** Makes a first guess: spreads the colors around the hole into it, one ring of pixels after the other. */
export function spread({ pixels, hole, width, height }: Ground): void {
  // A working copy that shrinks with each ring. The `hole` of the caller stays as it is, while
  // `pixels` is changed in place.
  const empty = new Uint8Array(hole);
  // The x checks stop a neighbor from wrapping into the next row. Rows above and below the picture
  // are removed by the index check.
  const neighboursOf = (index: number) => {
    const x = index % width;
    const all = [x > 0 ? index - 1 : -1, x < width - 1 ? index + 1 : -1, index - width, index + width];
    return all.filter((neighbour) => neighbour >= 0 && neighbour < width * height);
  };
  let ring = [...hole.keys()].filter((index) => hole[index] && neighboursOf(index).some((next) => !empty[next]));
  while (ring.length > 0) {
    // All colors of a ring are computed before any pixel is marked as filled, so the order within
    // the ring has no influence. Each ring pixel touches a filled one, so the division is never by
    // zero.
    const colors = ring.map((index) => {
      const known = neighboursOf(index).filter((neighbour) => !empty[neighbour]);
      return [0, 1, 2].map((part) => known.reduce((sum, at) => sum + (pixels[at * 4 + part] ?? 0), 0) / known.length);
    });
    ring.forEach((index, at) => {
      pixels.set(colors[at] ?? [], index * 4);
      empty[index] = 0;
    });
    // Continue only with neighbors of this ring, because large holes have hundreds of rings.
    ring = [...new Set(ring.flatMap((index) => neighboursOf(index).filter((neighbour) => empty[neighbour])))];
  }
}

/** Returns all pixels whose whole neighborhood is outside the hole. */
function sourcePlaces({ hole, width, height }: Ground): Int32Array {
  const places: number[] = [];
  // Starting `REACH` pixels inside the border keeps complete patches within the picture.
  // `patchCost` relies on this, because it checks the borders for the hole pixel but not for the
  // place.
  for (let y = REACH; y < height - REACH; y += 1) {
    for (let x = REACH; x < width - REACH; x += 1) {
      let isKnown = true;
      for (let dy = -REACH; dy <= REACH && isKnown; dy += 1) {
        for (let dx = -REACH; dx <= REACH && isKnown; dx += 1) isKnown = !hole[(y + dy) * width + x + dx];
      }
      if (isKnown) places.push(y * width + x);
    }
  }
  return Int32Array.from(places);
}

/**
 * Fills the hole ring by ring. Each pixel gets the place that best matches the pixels filled so far, so that lines
 * continue into the hole.
 */
function fillFromEdge(ground: Ground, known: Int32Array): Int32Array {
  const { pixels, hole, width, height } = ground;
  // Every pixel starts with itself as its place, which remains true for those outside the hole.
  const places = Int32Array.from(hole.keys());
  const empty = new Uint8Array(hole);
  const expected = pixels.slice();
  spread({ ...ground, pixels: expected });
  let left = holesOf(ground);
  while (left.length > 0) {
    // Beyond the first or last pixel the lookup gives undefined, which must not count as filled,
    // hence the strict comparison with 0.
    const isRim = (index: number) =>
      [index - 1, index + 1, index - width, index + width].some((next) => empty[next] === 0);
    const ring = left.filter(isRim);
    if (ring.length === 0) return places;
    for (const index of ring) {
      // Only neighbors that are already filled can be compared. The others still contain the
      // content that is being removed.
      const around = neighbourhood(index, width, height).filter((shift) => !empty[index + shift]);
      let [best, least] = [known[0] ?? 0, Number.POSITIVE_INFINITY];
      for (const place of known) {
        // Penalize colors that are unlike the first guess. Otherwise an edge at the rim would continue with unrelated
        // content.
        let cost = Math.max(0, distance(expected, pixels, index * 4, place * 4) - EXPECTED) * SURPRISE;
        for (const shift of around) {
          cost += distance(pixels, pixels, (index + shift) * 4, (place + shift) * 4);
          // Stops as soon as this place can't beat the best one. With equal costs the earlier
          // place wins.
          if (cost >= least) break;
        }
        if (cost < least) [best, least] = [place, cost];
      }
      places[index] = best;
    }
    // The ring is written after all its places are chosen, so its pixels don't influence each
    // other.
    for (const index of ring) {
      copyPixel(pixels, places[index] ?? 0, index);
      empty[index] = 0;
    }
    left = left.filter((index) => empty[index]);
  }
  return places;
}

function neighbourhood(index: number, width: number, height: number): number[] {
  // Clips the patch at the borders. The corner pixel 0, 0 has 9 shifts instead of 25.
  const [x, y] = [index % width, Math.floor(index / width)];
  const shifts: number[] = [];
  for (let dy = Math.max(-REACH, -y); dy <= Math.min(REACH, height - 1 - y); dy += 1) {
    for (let dx = Math.max(-REACH, -x); dx <= Math.min(REACH, width - 1 - x); dx += 1) shifts.push(dy * width + dx);
  }
  return shifts;
}

function holesOf({ hole }: Ground): number[] {
  return [...hole.keys()].filter((index) => hole[index]);
}

/**
 * Both positions are pixel indexes. The alpha byte is left alone.
 */
function copyPixel(pixels: Uint8Array, from: number, to: number): void {
  pixels.copyWithin(to * 4, from * 4, from * 4 + 3);
}

function carryOver(
  coarse: Int32Array,
  from: Ground,
  ground: Ground,
  known: Int32Array,
  random: () => number,
): Int32Array {
  const { width, height, hole } = ground;
  const valid = new Set(known);
  const any = () => known[Math.floor(random() * known.length)] ?? 0;
  // Scales the shift of the coarse pixel, as `fill` does for the full size. From width 90 to 180,
  // x = 101 belongs to coarse x = 50. With a place at column 60 the shift of 10 becomes 20, so the
  // new place is column 121.
  return Int32Array.from(hole, (isHole, index) => {
    if (!isHole) return index;
    const [x, y] = [index % width, Math.floor(index / width)];
    const [smallX, smallY] = [
      Math.min(from.width - 1, Math.floor((x * from.width) / width)),
      Math.min(from.height - 1, Math.floor((y * from.height) / height)),
    ];
    const place = coarse[smallY * from.width + smallX] ?? 0;
    const found =
      (y + Math.round(((Math.floor(place / from.width) - smallY) * height) / from.height)) * width +
      x +
      Math.round((((place % from.width) - smallX) * width) / from.width);
    // The scaled place can land in the hole or too close to the border. A random known place
    // replaces it, and `search` improves that.
    return valid.has(found) ? found : any();
  });
}

/** Improves the places: tries those of neighboring pixels, then random ones nearby. */
function search(ground: Ground, places: Int32Array, known: Int32Array, random: () => number): Int32Array {
  const { pixels, width, height } = ground;
  const isKnown = new Uint8Array(width * height);
  for (const place of known) isKnown[place] = 1;
  const holes = holesOf(ground);
  for (let round = 0; round < ROUNDS; round += 1) {
    // Even rounds run forwards and learn from the left and upper neighbors, odd rounds run
    // backwards and learn from the right and lower ones. Good places can thus travel through the
    // hole in both directions.
    const step = round % 2 ? -1 : 1;
    for (const index of step > 0 ? holes : holes.toReversed()) {
      let best = places[index] ?? 0;
      // The cost is computed anew in each round, because the pixels have changed since the last
      // one.
      let cost = patchCost(ground, index, best, Number.POSITIVE_INFINITY);
      const consider = (place: number) => {
        if (place < 0 || place >= isKnown.length || !isKnown[place] || place === best) return;
        const found = patchCost(ground, index, place, cost);
        if (found < cost) [best, cost] = [place, found];
      };
      const [beside, above] = [index - step, index - step * width];
      // Keeps the shift of the neighbor: if pixel 10 copies from 40, pixel 11 tries 41. This makes
      // coherent pieces grow.
      if (beside >= 0 && beside < places.length) consider((places[beside] ?? 0) + step);
      if (above >= 0 && above < places.length) consider((places[above] ?? 0) + step * width);
      // The random tries start with the whole picture and close in on the best place so far. A
      // side of 360 gives eight tries, with radii of 360, 164, 74 and so on down to 1.4.
      for (let radius = Math.max(width, height); radius >= 1; radius /= 2.2) {
        const x = Math.round((best % width) + (random() * 2 - 1) * radius);
        const y = Math.round(Math.floor(best / width) + (random() * 2 - 1) * radius);
        if (x >= 0 && x < width && y >= 0 && y < height) consider(y * width + x);
      }
      places[index] = best;
    }
    // Update the pixels, because the next round compares against them.
    for (const index of holes) copyPixel(pixels, places[index] ?? 0, index);
  }
  return places;
}

/**
 * Returns the mean difference of two patches, or infinity once it must exceed `limit`. `place` has
 * to come from `sourcePlaces`.
 */
function patchCost({ pixels, width, height }: Ground, at: number, place: number, limit: number): number {
  const [x, y] = [at % width, Math.floor(at / width)];
  let [sum, count] = [0, 0];
  for (let dy = -REACH; dy <= REACH; dy += 1) {
    if (y + dy < 0 || y + dy >= height) continue;
    for (let dx = -REACH; dx <= REACH; dx += 1) {
      if (x + dx < 0 || x + dx >= width) continue;
      const shift = dy * width + dx;
      sum += distance(pixels, pixels, (at + shift) * 4, (place + shift) * 4);
      count += 1;
    }
    // Dividing by the full 25 pixels can only underestimate the final mean, so no better place is
    // lost. With a limit of 40, a sum of 1100 after three rows gives 44 and ends the comparison.
    if (sum / (2 * REACH + 1) ** 2 > limit) return Number.POSITIVE_INFINITY;
  }
  // Patches at the border have fewer pixels, so the mean keeps their costs comparable.
  return sum / count;
}
