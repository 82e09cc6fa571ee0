/** Smooth two-dimensional noise. The same seed gives the same noise. */

/**
 * Returns a value from 0 to 1. `x` and `y` count cells. The noise repeats after `width` and `height` cells, which makes
 * its pictures seamless.
 */
export type Noise = (x: number, y: number, width: number, height: number) => number;

export function createNoise(seed: number): Noise {
  return (x, y, width, height) => {
    const [left, top] = [Math.floor(x), Math.floor(y)];
    const [across, down] = [soft(x - left), soft(y - top)];
    const [x0, y0] = [wrap(left, width), wrap(top, height)];
    const [x1, y1] = [wrap(left + 1, width), wrap(top + 1, height)];
    const upper = randomAt(x0, y0, seed) * (1 - across) + randomAt(x1, y0, seed) * across;
    const lower = randomAt(x0, y1, seed) * (1 - across) + randomAt(x1, y1, seed) * across;
    return upper * (1 - down) + lower * down;
  };
}

/** Adds several scales of noise, which looks more natural. */
export function addOctaves(noise: Noise, octaves: number): Noise {
  return (x, y, width, height) => {
    let sum = 0;
    let weight = 0.5;
    let scale = 1;
    for (let octave = 0; octave < octaves; octave += 1) {
      sum += weight * noise(x * scale + octave * 17, y * scale + octave * 31, width * scale, height * scale);
      weight /= 2;
      scale *= 2;
    }
    return sum / (1 - 2 ** -octaves);
  };
}

export function randomAt(x: number, y: number, seed: number): number {
  let hash = Math.imul(x, 374761393) ^ Math.imul(y, 668265263) ^ Math.imul(seed, 1274126177);
  hash = Math.imul(hash ^ (hash >>> 13), 1103515245);
  hash = Math.imul(hash ^ (hash >>> 16), 2246822519);
  return ((hash ^ (hash >>> 15)) >>> 0) / 2 ** 32;
}

export function wrap(value: number, length: number): number {
  const rest = value % length;
  return rest < 0 ? rest + length : rest;
}

const soft = (share: number) => share * share * (3 - 2 * share);
