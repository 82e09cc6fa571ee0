/** Basic shapes for building furniture. Lengths are in meters, the floor is at 0, and the front faces +z. */
import type { Mesh } from '../model.ts';

export type Vector = readonly [x: number, y: number, z: number];

export interface BoxShape {
  /** Center of the lower side. */
  at: Vector;
  size: Vector;
  /** Radius of the edges. */
  round?: number;
  /** How far the sides bulge, for cushions. */
  puff?: number;
  /** `turn` rotates around the vertical axis, `lean` tilts backwards. Both are in degrees. */
  turn?: number;
  lean?: number;
}

export type Shaper<Skin extends string> = ReturnType<typeof createShaper<Skin>>;

/** Side length of the surface that one texture cell shows, in meters. */
const SKIN_SIDE = 0.9;
/** Margin inside each texture cell, so that neighboring cells don't show at the edges. */
const SKIN_MARGIN = 0.06;
const AROUND = 20;

/** `skins` are surface materials. They share one texture, arranged in rows of `columns` cells. */
export function createShaper<Skin extends string>(skins: readonly Skin[], columns: number) {
  const mesh: Mesh = { positions: [], normals: [], places: [], triangles: [] };

  /** `along` and `across` are distances on the surface. `span` is the longest distance on this part. */
  function addPoint(position: Vector, normal: Vector, skin: Skin, along: number, across: number, span: number): number {
    const cell = skins.indexOf(skin);
    const scale = (1 - 2 * SKIN_MARGIN) / Math.max(SKIN_SIDE, span);
    const inside = (length: number) => Math.min(1 - SKIN_MARGIN, Math.max(SKIN_MARGIN, 0.5 + length * scale));
    mesh.positions.push(...position);
    mesh.normals.push(...unit(normal));
    mesh.places.push(
      ((cell % columns) + inside(along)) / columns,
      (Math.floor(cell / columns) + inside(across)) / columns,
    );
    return mesh.positions.length / 3 - 1;
  }

  function box(skin: Skin, { at, size, round = 0.004, puff = 0, turn = 0, lean = 0 }: BoxShape): void {
    const half = size.map((side) => side / 2) as unknown as Vector;
    const radius = Math.min(round, ...half.map((side) => side * 0.98));
    const place = placer(at, half[1], turn, lean);
    const span = Math.max(...size);
    for (const axis of [0, 1, 2] as const) {
      // Run the texture's grain along the longer side of the face.
      const [first, second] = others(axis, half);
      for (const side of [1, -1]) {
        const [rows, steps] = [stops(half[first], radius, puff > 0), stops(half[second], radius, puff > 0)];
        const start = mesh.positions.length / 3;
        for (const u of rows) {
          for (const v of steps) {
            const corner: [number, number, number] = [0, 0, 0];
            corner[axis] = side * half[axis];
            corner[first] = u;
            corner[second] = v;
            const inner = corner.map((value, index) => {
              const limit = (half[index] ?? 0) - radius;
              return Math.min(limit, Math.max(-limit, value));
            });
            const outward = unit(corner.map((value, index) => value - (inner[index] ?? 0)) as unknown as Vector);
            const [free, other] = [1 - (u / half[first]) ** 2, 1 - (v / half[second]) ** 2];
            const normal = [...outward] as [number, number, number];
            normal[first] += (2 * u * other * puff) / half[first] ** 2;
            normal[second] += (2 * v * free * puff) / half[second] ** 2;
            const point = inner.map((value, index) => value + (outward[index] ?? 0) * radius) as [
              number,
              number,
              number,
            ];
            point[axis] += side * puff * free * other;
            addPoint(place.point(point), place.direction(normal), skin, u, v, span);
          }
        }
        quads(start, rows.length, steps.length, (axis === 1 ? -side : side) * (first < second ? 1 : -1));
      }
    }
  }

  function quads(start: number, rows: number, columns: number, side: number): void {
    for (let row = 0; row + 1 < rows; row += 1) {
      for (let column = 0; column + 1 < columns; column += 1) {
        const a = start + row * columns + column;
        const [b, c, d] = [a + columns, a + 1, a + columns + 1];
        mesh.triangles.push(...(side > 0 ? [a, b, c, c, b, d] : [a, c, b, c, d, b]));
      }
    }
  }

  /** Adds a shape with a round cross-section. `profile` lists radius and height, from bottom to top. */
  function lathe(skin: Skin, at: Vector, profile: readonly (readonly [number, number])[], squash = 1): void {
    const span = Math.max(...profile.flatMap(([radius, height]) => [radius * Math.PI, height]));
    const slopes = profile.slice(1).map(([radius, height], index): readonly [number, number] => {
      const [before, below] = profile[index] ?? [0, 0];
      const length = Math.hypot(height - below, before - radius) || 1;
      return [(height - below) / length, (before - radius) / length];
    });
    slopes.forEach((slope, index) => {
      const start = mesh.positions.length / 3;
      for (let step = 0; step <= AROUND; step += 1) {
        const angle = (step / AROUND) * Math.PI * 2;
        const [cos, sin] = [Math.cos(angle), Math.sin(angle)];
        for (const end of [0, 1] as const) {
          const [radius, height] = profile[index + end] ?? [0, 0];
          const [outward, up] = softened(slope, slopes[index + end * 2 - 1]);
          addPoint(
            [at[0] + cos * radius, at[1] + height, at[2] + sin * radius * squash],
            [cos * outward, up, sin * outward],
            skin,
            (Math.abs(step / AROUND - 0.5) - 0.25) * radius * 6,
            height - span / 2,
            span,
          );
        }
      }
      quads(start, AROUND + 1, 2, -1);
    });
  }

  /** Adds a leg or a pipe between two points. */
  function rod(skin: Skin, from: Vector, to: Vector, thick: number, thin = thick): void {
    const along = unit([to[0] - from[0], to[1] - from[1], to[2] - from[2]]);
    const side = unit(Math.abs(along[1]) > 0.9 ? [0, along[2], -along[1]] : [along[2], 0, -along[0]]);
    const other = cross(along, side);
    const start = mesh.positions.length / 3;
    const sides = 10;
    for (let step = 0; step <= sides; step += 1) {
      const angle = (step / sides) * Math.PI * 2;
      const out = side.map((value, index) => value * Math.cos(angle) + (other[index] ?? 0) * Math.sin(angle));
      for (const [end, radius] of [
        [from, thick],
        [to, thin],
      ] as const) {
        const point = end.map((value, index) => value + (out[index] ?? 0) * radius) as unknown as Vector;
        addPoint(
          point,
          out as unknown as Vector,
          skin,
          (step / sides - 0.5) * radius * 6,
          end === from ? -0.3 : 0.3,
          1,
        );
      }
    }
    quads(start, sides + 1, 2, 1);
  }

  /** Adds a leaf that rises from its stem and bends over. `heading` and `rise` are in degrees. */
  function leaf(skin: Skin, from: Vector, length: number, width: number, heading: number, rise: number): void {
    const [turn, start] = [(heading * Math.PI) / 180, mesh.positions.length / 3];
    const steps = 6;
    let [out, up] = [0, 0];
    for (let step = 0; step <= steps; step += 1) {
      const share = step / steps;
      const slope = ((rise - share * 70) * Math.PI) / 180;
      const half = (width / 2) * Math.sin(Math.PI * Math.min(1, 0.08 + share * 0.92)) ** 0.8;
      const normal: Vector = [-Math.sin(slope) * Math.cos(turn), Math.cos(slope), -Math.sin(slope) * Math.sin(turn)];
      for (const side of [-1, 0, 1]) {
        const point: Vector = [
          from[0] + Math.cos(turn) * out - Math.sin(turn) * half * side,
          from[1] + up + Math.abs(side) * half * 0.25,
          from[2] + Math.sin(turn) * out + Math.cos(turn) * half * side,
        ];
        addPoint(point, normal, skin, share * 0.8 - 0.4, side * 0.3, 1);
      }
      out += (Math.cos(slope) * length) / steps;
      up += (Math.sin(slope) * length) / steps;
    }
    quads(start, steps + 1, 3, -1);
  }

  /** Adds a finished piece, for sets of furniture. */
  function add(piece: Mesh, at: Vector, turn: number): void {
    const { point, direction } = placer(at, 0, turn, 0);
    const start = mesh.positions.length / 3;
    const vectorAt = (values: readonly number[], index: number) => values.slice(index, index + 3) as unknown as Vector;
    for (let index = 0; index < piece.positions.length; index += 3) {
      mesh.positions.push(...point(vectorAt(piece.positions, index)));
      mesh.normals.push(...direction(vectorAt(piece.normals, index)));
    }
    for (const place of piece.places) mesh.places.push(place);
    for (const corner of piece.triangles) mesh.triangles.push(corner + start);
  }

  return { mesh, box, lathe, rod, leaf, add };
}

/**
 * Returns the average slope of two profile segments for smooth shading, or the first slope if there is a sharp edge
 * between them.
 */
function softened(slope: readonly [number, number], next = slope): readonly [number, number] {
  const isEdge = slope[0] * next[0] + slope[1] * next[1] < 0.72;
  return isEdge ? slope : [slope[0] + next[0], slope[1] + next[1]];
}

function others(axis: 0 | 1 | 2, half: Vector): readonly [0 | 1 | 2, 0 | 1 | 2] {
  const [first, second] = ([0, 1, 2] as const).filter((each) => each !== axis) as [0 | 1 | 2, 0 | 1 | 2];
  return half[first] >= half[second] ? [first, second] : [second, first];
}

/** Returns the positions of the grid lines on a face. They are closer together near rounded edges. */
function stops(half: number, radius: number, isSwollen: boolean): number[] {
  const flat = half - radius;
  const inner = isSwollen ? [-flat * 0.5, 0, flat * 0.5] : [];
  const bend = radius > 0.012 ? [radius * 0.42] : [];
  return [-half, ...bend.map((at) => -flat - at), -flat, ...inner, flat, ...bend.map((at) => flat + at), half];
}

/** Returns functions that move and rotate points of a part whose center is at the origin. */
function placer(at: Vector, halfHeight: number, turn: number, lean: number) {
  const [t, l] = [(turn * Math.PI) / 180, (-lean * Math.PI) / 180];
  const direction = ([x, y, z]: Vector): Vector => {
    const [up, front] = [y * Math.cos(l) - z * Math.sin(l), y * Math.sin(l) + z * Math.cos(l)];
    return [x * Math.cos(t) + front * Math.sin(t), up, -x * Math.sin(t) + front * Math.cos(t)];
  };
  return {
    direction,
    point(point: Vector): Vector {
      const [x, y, z] = direction(point);
      return [x + at[0], y + at[1] + halfHeight, z + at[2]];
    },
  };
}

function unit([x, y, z]: Vector): Vector {
  const length = Math.hypot(x, y, z) || 1;
  return [x / length, y / length, z / length];
}

function cross(a: Vector, b: Vector): Vector {
  return [a[1] * b[2] - a[2] * b[1], a[2] * b[0] - a[0] * b[2], a[0] * b[1] - a[1] * b[0]];
}
