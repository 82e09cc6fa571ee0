/** Creates a 3D model from a picture: the outline of the object, with rounded edges and the picture as texture. */
import { cutOut } from './cutOut.ts';
import { type Ground, spread } from './erase.ts';
import { type DrawnFile, fromPicture, type Picture, resizeLayer } from './pictures.ts';

/**
 * Longer side of the outline in pixels, and so the fineness of the mesh. At 150 by 150, the two
 * sides have at most 2 * 151 * 151 = 45,602 points.
 */
const CELLS = 150;
/** Thickness as a share of the longer side. */
const THICKNESS = 0.16;
/**
 * Longest side of the texture; smaller pictures keep their size.
 */
const TEXTURE = 1024;

/**
 * Flat lists that belong together by point number: point n has three numbers in `positions` and
 * `normals` from n * 3, and two in `places` from n * 2. `triangles` holds three point numbers per
 * triangle.
 */
export interface Mesh {
  positions: number[];
  normals: number[];
  places: number[];
  triangles: number[];
}

/**
 * Cuts the object out once and uses the result twice: its opacity, scaled down, shapes the mesh,
 * and its colors become the texture. The file reports a size of 0 because a model has no pixels.
 */
export async function makeModel(picture: Picture): Promise<{ model: DrawnFile; preview: Picture }> {
  const preview = await cutOut(picture);
  const outline = await fromPicture(preview)
    .resize(CELLS, CELLS, { fit: 'inside' })
    .extractChannel(3)
    .raw()
    .toBuffer({ resolveWithObject: true });
  const mesh = inflate(outline.data, outline.info.width, outline.info.height);
  const texture = await makeTexture(preview);
  return {
    model: { bytes: writeGlb(mesh, texture), mime: 'model/gltf-binary', extension: 'glb', width: 0, height: 0 },
    preview,
  };
}

/** Extends the colors of the object beyond its outline. Otherwise the background would show at the edges. */
async function makeTexture(preview: Picture): Promise<Uint8Array> {
  const fit = { fit: 'inside', withoutEnlargement: true } as const;
  const drawing = fromPicture(preview).resize(TEXTURE, TEXTURE, fit);
  const { data, info } = await drawing.raw().toBuffer({ resolveWithObject: true });
  const size = { width: info.width, height: info.height };
  // Blurs the opacity so that the limit of 235 below also excludes a thin strip inside the
  // outline, where colors can be mixed with the old background.
  const inner = (await resizeLayer({ ...size, values: data.filter((_, at) => at % 4 === 3) }, size, 2.5)).values;
  const ground: Ground = { ...size, pixels: data, hole: inner.map((opacity) => (opacity < 235 ? 1 : 0)) };
  // The return value isn't used, so this relies on `spread` writing into `ground.pixels`, the same
  // buffer as `data`, which is read next.
  spread(ground);
  return fromPicture({ ...size, pixels: data.map((value, at) => (at % 4 === 3 ? 255 : value)) })
    .jpeg({ quality: 88 })
    .toBuffer();
}

/**
 * Lays a grid over the pixels twice, as front and back, and raises each point by its distance from
 * the outline. Points sit on pixel corners, hence one more per row and column than pixels.
 */
function inflate(opacity: Uint8Array, width: number, height: number): Mesh {
  const isInside = (x: number, y: number) =>
    x >= 0 && y >= 0 && x < width && y < height && (opacity[y * width + x] ?? 0) > 127;
  // A corner counts as inside when all four pixels around it do. Corners on the outline therefore
  // get depth 0, where front and back meet without a gap.
  const depths = edgeDistances(
    width + 1,
    height + 1,
    (x, y) => isInside(x, y) && isInside(x - 1, y) && isInside(x, y - 1) && isInside(x - 1, y - 1),
  );
  const size = Math.max(width, height);
  // Width of the rounded edge: 9% of the longer side, 13.5 pixels at 150. Further inside, the
  // object is flat.
  const full = size * 0.09;
  const mesh: Mesh = { positions: [], normals: [], places: [], triangles: [] };
  for (const side of [1, -1]) {
    const first = mesh.positions.length / 3;
    for (let y = 0; y <= height; y += 1) {
      for (let x = 0; x <= width; x += 1) {
        const thick = (at: number, down: number) => {
          const share = Math.min(
            1,
            (depths[Math.min(height, Math.max(0, down)) * (width + 1) + Math.min(width, Math.max(0, at))] ?? 0) / full,
          );
          // Follows a quarter circle. Halfway through the edge the share is 0.5, and the height is
          // already 0.87 of the full 0.08.
          return Math.sqrt(1 - (1 - share) ** 2) * THICKNESS * 0.5;
        };
        // Centers the object and scales its longer side to 1. Pictures count y downwards and glTF
        // upwards, so y is turned around.
        mesh.positions.push((x - width / 2) / size, (height / 2 - y) / size, side * thick(x, y));
        // The normal comes from the height difference of the two neighbours, which are 2 / size
        // apart; hence the factor size * 0.5. The vertical difference is reversed because y is.
        const slope = [
          (thick(x - 1, y) - thick(x + 1, y)) * size * 0.5,
          (thick(x, y + 1) - thick(x, y - 1)) * size * 0.5,
          side,
        ];
        const length = Math.hypot(...slope);
        mesh.normals.push(...slope.map((part) => part / length));
        mesh.places.push(x / width, y / height);
      }
    }
    for (let y = 0; y < height; y += 1) {
      for (let x = 0; x < width; x += 1) {
        if (!isInside(x, y)) continue;
        const corner = first + y * (width + 1) + x;
        const [right, below, across] = [corner + 1, corner + width + 1, corner + width + 2];
        // The back lists its corners in the opposite order, so that its triangles face away from
        // the front.
        mesh.triangles.push(
          ...(side > 0 ? [corner, below, right, right, below, across] : [corner, right, below, right, across, below]),
        );
      }
    }
  }
  // The grid also has points outside the object, which no triangle uses.
  return withoutLoosePoints(mesh);
}

/** Returns the distance of each point from the outline, in pixels. */
function edgeDistances(width: number, height: number, isInside: (x: number, y: number) => boolean): Float32Array {
  const far = new Float32Array(width * height);
  // Inside points start with a huge distance that the two passes below lower; all others start at
  // 0.
  for (let index = 0; index < far.length; index += 1)
    far[index] = isInside(index % width, Math.floor(index / width)) ? 1e6 : 0;
  const relax = (index: number, neighbour: number, step: number) => {
    far[index] = Math.min(far[index] ?? 0, (far[neighbour] ?? 0) + step);
  };
  // The first pass carries distances from the left and above, the second from the right and below,
  // so both are needed. Border points are skipped because they are never inside, which also keeps
  // all neighbours within the grid. Distances add straight and diagonal steps: two across and one
  // down count as 2.41, not 2.24.
  for (let y = 1; y < height - 1; y += 1) {
    for (let x = 1; x < width - 1; x += 1) {
      const index = y * width + x;
      relax(index, index - 1, 1);
      relax(index, index - width, 1);
      relax(index, index - width - 1, Math.SQRT2);
      relax(index, index - width + 1, Math.SQRT2);
    }
  }
  for (let y = height - 2; y > 0; y -= 1) {
    for (let x = width - 2; x > 0; x -= 1) {
      const index = y * width + x;
      relax(index, index + 1, 1);
      relax(index, index + width, 1);
      relax(index, index + width + 1, Math.SQRT2);
      relax(index, index + width - 1, Math.SQRT2);
    }
  }
  return far;
}

/**
 * Numbers the points anew in the order in which triangles first use them, and copies each once.
 */
function withoutLoosePoints({ positions, normals, places, triangles }: Mesh): Mesh {
  const numbers = new Map<number, number>();
  const kept: Mesh = { positions: [], normals: [], places: [], triangles: [] };
  for (const point of triangles) {
    let number = numbers.get(point);
    if (number === undefined) {
      // The size before adding is the next free number, which equals the position of the point in
      // the new lists.
      number = numbers.size;
      numbers.set(point, number);
      kept.positions.push(...positions.slice(point * 3, point * 3 + 3));
      kept.normals.push(...normals.slice(point * 3, point * 3 + 3));
      kept.places.push(...places.slice(point * 2, point * 2 + 2));
    }
    kept.triangles.push(number);
  }
  return kept;
}

/** Writes a binary glTF file: a JSON description, followed by the numbers and the texture. */
export function writeGlb({ positions, normals, places, triangles }: Mesh, texture: Uint8Array): Uint8Array {
  // The order is fixed: views, accessors, indices and the image refer to these parts by position,
  // so a new part belongs at the end or all numbers must change.
  const parts = [
    Buffer.from(Float32Array.from(positions).buffer),
    Buffer.from(Float32Array.from(normals).buffer),
    Buffer.from(Float32Array.from(places).buffer),
    Buffer.from(Uint32Array.from(triangles).buffer),
    Buffer.from(texture),
  ].map(padded);
  let offset = 0;
  // Offsets count the padded lengths, so each part starts at a multiple of 4. The view of the
  // texture states its real length, without the padding.
  const bufferViews = parts.map((part, index) => {
    const view = {
      buffer: 0,
      byteOffset: offset,
      byteLength: index === 4 ? texture.length : part.length,
      ...(index < 4 && { target: index === 3 ? 34963 : 34962 }),
    };
    offset += part.length;
    return view;
  });
  const [least, most] = [
    [0, 0, 0],
    [0, 0, 0],
  ];
  positions.forEach((value, index) => {
    least[index % 3] = Math.min(least[index % 3] ?? 0, value);
    most[index % 3] = Math.max(most[index % 3] ?? 0, value);
  });
  const points = positions.length / 3;
  const description = {
    asset: { version: '2.0' },
    scene: 0,
    scenes: [{ nodes: [0] }],
    nodes: [{ mesh: 0 }],
    meshes: [{ primitives: [{ attributes: { POSITION: 0, NORMAL: 1, TEXCOORD_0: 2 }, indices: 3, material: 0 }] }],
    materials: [
      {
        pbrMetallicRoughness: { baseColorTexture: { index: 0 }, metallicFactor: 0, roughnessFactor: 0.85 },
        doubleSided: true,
      },
    ],
    textures: [{ source: 0, sampler: 0 }],
    samplers: [{ magFilter: 9729, minFilter: 9987, wrapS: 33071, wrapT: 33071 }],
    images: [{ bufferView: 4, mimeType: 'image/jpeg' }],
    accessors: [
      { bufferView: 0, componentType: 5126, count: points, type: 'VEC3', min: least, max: most },
      { bufferView: 1, componentType: 5126, count: points, type: 'VEC3' },
      { bufferView: 2, componentType: 5126, count: points, type: 'VEC2' },
      { bufferView: 3, componentType: 5125, count: triangles.length, type: 'SCALAR' },
    ],
    bufferViews,
    buffers: [{ byteLength: offset }],
  };
  // Spaces as filler keep the JSON valid.
  const json = padded(Buffer.from(JSON.stringify(description)), 0x20);
  const body = Buffer.concat(parts);
  // Twelve bytes of file header, followed by the eight-byte header of the JSON chunk.
  const head = Buffer.alloc(20);
  head.write('glTF', 0, 'latin1');
  head.writeUInt32LE(2, 4);
  // The total size includes all headers: 12 + 8 + 8 = 28 bytes.
  head.writeUInt32LE(28 + json.length + body.length, 8);
  head.writeUInt32LE(json.length, 12);
  head.write('JSON', 16, 'latin1');
  const bodyHead = Buffer.alloc(8);
  bodyHead.writeUInt32LE(body.length, 0);
  bodyHead.write('BIN\0', 4, 'latin1');
  return Buffer.concat([head, json, bodyHead, body]);
}

/**
 * Fills up to a multiple of 4, as glTF chunks need: 10 bytes get 2 more, and 12 get none because
 * of the outer remainder.
 */
function padded(bytes: Buffer, filler = 0): Buffer {
  return Buffer.concat([bytes, Buffer.alloc((4 - (bytes.length % 4)) % 4, filler)]);
}
