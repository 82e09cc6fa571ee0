/** Detects how much a picture leans, from the edges of walls, doors and furniture. */
import type { Pixels } from '../pixels/filters.ts';
import { MOST_ROTATION, type PerspectiveSettings, verticalFor } from './geometry.ts';

export interface AutoPerspective {
  /**
   * Already limited and rounded. `horizontal` is always 0, because only upright edges are
   * measured.
   */
  settings: PerspectiveSettings;
  /** True if the picture leans more than can be corrected. */
  clamped: boolean;
  confidence: { level: 'high' | 'medium' | 'low' };
}

/**
 * `x` and `y` count from the center, in units of half the longer side. `destinationQuad` uses the
 * same units, so the fit does not depend on the picture's size.
 */
interface Edge {
  x: number;
  y: number;
  /** The horizontal movement of the edge per pixel downwards. */
  slope: number;
  weight: number;
}

/** The minimum strength in color levels. Weaker edges are shadows and noise. */
const FAINTEST = 60;
/** Edges with a larger slope are not vertical lines. */
const STEEPEST = 0.36;
/**
 * Counted from 0, round 10 is the first to use the minimum tolerance, so the later rounds refine
 * the fit with a fixed one.
 */
const ROUNDS = 25;
const TOLERANCE = 0.025;

/**
 * Fits a straight line through the slopes: `lean` is the slope in the middle of the picture, and
 * `convergence` is how much it changes per unit to the right. Each round is a weighted least
 * squares fit, with weights that depend on the errors of the previous round.
 */
export function autoPerspective(pixels: Pixels): AutoPerspective {
  const edges = uprightEdgesOf(pixels);
  let [lean, convergence] = [0, 0];
  // `x - slope * y` is where the extended edge crosses the horizontal center line. This way, all
  // pixels of one straight edge count at the same position.
  const error = ({ x, y, slope }: Edge) => slope - lean - convergence * (x - slope * y);
  for (let round = 0; round < ROUNDS; round += 1) {
    // Edges that disagree with the others get less weight in each round.
    const tolerance = Math.max(TOLERANCE, 0.2 * 0.8 ** round);
    const sums = { one: 0, x: 0, xx: 0, slope: 0, xslope: 0 };
    for (const edge of edges) {
      // An edge that misses by exactly the tolerance keeps 1 / (1 + 1) ** 2, a quarter of its
      // weight. At three times the tolerance, it keeps a hundredth.
      const weight = edge.weight / (1 + (error(edge) / tolerance) ** 2) ** 2;
      const x = edge.x - edge.slope * edge.y;
      sums.one += weight;
      sums.x += weight * x;
      sums.xx += weight * x * x;
      sums.slope += weight * edge.slope;
      sums.xslope += weight * x * edge.slope;
    }
    const spread = sums.one * sums.xx - sums.x ** 2;
    // Without edges, or with all of them at one position, the two unknowns cannot be separated.
    // The values of the previous round stay, and a division by zero is avoided.
    if (spread <= 0) break;
    convergence = (sums.one * sums.xslope - sums.x * sums.slope) / spread;
    lean = (sums.slope - convergence * sums.x) / sums.one;
  }
  const total = edges.reduce((sum, { weight }) => sum + weight, 0);
  const agreeing = edges.reduce((sum, edge) => sum + (Math.abs(error(edge)) < 2 * TOLERANCE ? edge.weight : 0), 0);
  // A positive lean means that edges move right on their way down, which a clockwise turn
  // corrects: 0.1 gives about 5.7 degrees.
  const wanted = { vertical: verticalFor(convergence), rotation: (Math.atan(lean) * 180) / Math.PI };
  const settings = {
    vertical: Math.round(Math.min(100, Math.max(-100, wanted.vertical))),
    horizontal: 0,
    rotation: Math.round(Math.min(MOST_ROTATION, Math.max(-MOST_ROTATION, wanted.rotation)) * 10) / 10,
  };
  // Fewer than one edge pixel per two rows is too little evidence, however well they agree. This
  // also covers 0 / 0 without edges.
  const share = edges.length < pixels.height / 2 ? 0 : agreeing / total;
  return {
    settings,
    clamped: Math.abs(wanted.vertical) > 100 || Math.abs(wanted.rotation) > MOST_ROTATION,
    confidence: { level: share > 0.6 ? 'high' : share > 0.4 ? 'medium' : 'low' },
  };
}

/** Directions are averaged over a few rows, which keeps long edges and removes textures. */
const ROWS_AROUND = 5;
const CLEAREST = 0.85;

function uprightEdgesOf(pixels: Pixels): Edge[] {
  const { width, height } = pixels;
  const { across, down } = gradientsOf(pixels);
  const unit = Math.max(width, height) / 2;
  const edges: Edge[] = [];
  // The margins keep the window away from the outermost pixels, whose gradients are not
  // calculated.
  for (let y = ROWS_AROUND + 1; y < height - ROWS_AROUND - 1; y += 1) {
    for (let x = 2; x < width - 2; x += 1) {
      if (Math.abs(across[y * width + x] as number) < FAINTEST) continue;
      let [xx, xy, yy] = [0, 0, 0];
      for (let row = y - ROWS_AROUND; row <= y + ROWS_AROUND; row += 1) {
        for (let at = row * width + x - 1; at <= row * width + x + 1; at += 1) {
          const [dx, dy] = [across[at] as number, down[at] as number];
          xx += dx * dx;
          xy += dx * dy;
          yy += dy * dy;
        }
      }
      // 1 if all gradients in the window lie along one line, 0 if no direction prevails.
      const clearness = ((xx - yy) ** 2 + 4 * xy ** 2) / (xx + yy) ** 2;
      // An edge runs at right angles to its gradient. `xx` is not 0 here, because the check of
      // `across` above includes the middle of the window.
      const slope = -xy / xx;
      if (clearness < CLEAREST || Math.abs(slope) > STEEPEST) continue;
      edges.push({ x: (x - width / 2) / unit, y: (y - height / 2) / unit, slope, weight: Math.sqrt(xx) });
    }
  }
  return edges;
}

function gradientsOf({ data, width, height }: Pixels) {
  const gray = new Float32Array(width * height);
  for (let at = 0; at < gray.length; at += 1) {
    const [red, green, blue] = [data[at * 4], data[at * 4 + 1], data[at * 4 + 2]] as [number, number, number];
    gray[at] = 0.3 * red + 0.59 * green + 0.11 * blue;
  }
  const [across, down] = [new Float32Array(gray.length), new Float32Array(gray.length)];
  for (let y = 1; y < height - 1; y += 1) {
    for (let x = 1; x < width - 1; x += 1) {
      const at = y * width + x;
      const value = (dx: number, dy: number) => gray[at + dy * width + dx] as number;
      // Sobel filter: a sharp vertical step of 15 gray levels gives (1 + 2 + 1) * 15 = 60, the
      // value of `FAINTEST`.
      across[at] = value(1, -1) + 2 * value(1, 0) + value(1, 1) - value(-1, -1) - 2 * value(-1, 0) - value(-1, 1);
      down[at] = value(-1, 1) + 2 * value(0, 1) + value(1, 1) - value(-1, -1) - 2 * value(0, -1) - value(1, -1);
    }
  }
  return { across, down };
}
