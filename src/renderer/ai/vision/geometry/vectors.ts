/** Camera coordinates: x to the right, y downwards, z into the scene. */
export type Vector = readonly [x: number, y: number, z: number];

export function dot(one: Vector, other: Vector): number {
  return one[0] * other[0] + one[1] * other[1] + one[2] * other[2];
}

export function cross(one: Vector, other: Vector): Vector {
  return [
    one[1] * other[2] - one[2] * other[1],
    one[2] * other[0] - one[0] * other[2],
    one[0] * other[1] - one[1] * other[0],
  ];
}

/** Returns `one` plus `other` multiplied by `share`. */
export function add(one: Vector, other: Vector, share = 1): Vector {
  return [one[0] + other[0] * share, one[1] + other[1] * share, one[2] + other[2] * share];
}

/** Returns null for a vector of length zero. */
export function normalize(vector: Vector): Vector | null {
  const length = Math.hypot(...vector);
  return length > 1e-9 ? [vector[0] / length, vector[1] / length, vector[2] / length] : null;
}

/** Returns the vector with this index from a flat list of coordinates. */
export function vectorAt(values: ArrayLike<number>, index: number): Vector {
  return [values[index * 3] ?? Number.NaN, values[index * 3 + 1] ?? Number.NaN, values[index * 3 + 2] ?? Number.NaN];
}

/** Solves three equations with Gauss–Jordan elimination. Returns null if there is no unique solution. */
export function solveLinear3(matrix: readonly Vector[], right: Vector): Vector | null {
  const rows = matrix.map((row, index) => [...row, right[index] ?? 0]);
  for (let column = 0; column < 3; column += 1) {
    const candidates = rows.slice(column).toSorted((a, b) => Math.abs(b[column] ?? 0) - Math.abs(a[column] ?? 0));
    rows.splice(column, 3 - column, ...candidates);
    const pivotRow = rows[column];
    const pivot = pivotRow?.[column] ?? 0;
    if (!pivotRow || Math.abs(pivot) < 1e-12) return null;
    for (const [index, row] of rows.entries()) {
      if (index === column) continue;
      const factor = (row[column] ?? 0) / pivot;
      rows[index] = row.map((value, cell) => value - factor * (pivotRow[cell] ?? 0));
    }
  }
  const [x = 0, y = 0, z = 0] = rows.map((row, index) => (row[3] ?? 0) / (row[index] ?? 1));
  return [x, y, z];
}

export function centroidOf(points: readonly Vector[]): Vector {
  const [x, y, z] = points.reduce((sum, point) => add(sum, point), [0, 0, 0] as Vector);
  return [x / points.length, y / points.length, z / points.length];
}

export function radians(angle: number): number {
  return (angle * Math.PI) / 180;
}

export function degrees(angle: number): number {
  return (angle * 180) / Math.PI;
}

/** A random number generator with a fixed seed, so that the same picture always gives the same result. */
export function createRandom(): () => number {
  let state = 1;
  return () => {
    state = (state * 48_271) % 2_147_483_647;
    return state / 2_147_483_647;
  };
}
