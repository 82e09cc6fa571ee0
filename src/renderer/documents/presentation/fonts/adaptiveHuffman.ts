import type { LzBitReader } from './lzBits.ts';

const ROOT = 1;

/**
 * Decodes adaptive Huffman codes. Nodes are sorted by weight, and must be updated exactly as in the encoder.
 */
export function createSymbolReader(range: number, bits: LzBitReader): () => number {
  const up = new Int32Array(2 * range);
  const left = new Int32Array(2 * range);
  const right = new Int32Array(2 * range);
  const weight = new Int32Array(2 * range).fill(1);
  /** The symbol of a leaf, -1 for a node with children. */
  const symbol = new Int32Array(2 * range).fill(-1);
  const leafOf = new Int32Array(range);

  for (let node = 2; node < 2 * range; node++) up[node] = node >> 1;
  for (let node = range - 1; node >= ROOT; node--) {
    left[node] = 2 * node;
    right[node] = 2 * node + 1;
    weight[node] = at(weight, 2 * node) + at(weight, 2 * node + 1);
  }
  for (let each = 0; each < range; each++) {
    symbol[range + each] = each;
    leafOf[each] = range + each;
  }

  function swap(a: number, b: number): void {
    for (const list of [left, right, symbol]) [list[a], list[b]] = [at(list, b), at(list, a)];
    for (const node of [a, b]) {
      const own = at(symbol, node);
      if (own >= 0) leafOf[own] = node;
      else up[at(left, node)] = up[at(right, node)] = node;
    }
  }

  /** Increases the weight of a symbol. Swapping it with the first node of the same weight keeps the order. */
  function raise(leaf: number): void {
    let node = leaf;
    while (node !== ROOT) {
      const before = at(weight, node);
      let first = node;
      while (at(weight, first - 1) === before && first - 1 >= ROOT) first--;
      if (first !== node && first > ROOT) {
        swap(node, first);
        node = first;
      }
      weight[node] = before + 1;
      node = at(up, node);
    }
    weight[ROOT] = at(weight, ROOT) + 1;
  }

  const prepare = (each: number, times: number) => {
    for (let count = 0; count < times; count++) raise(at(leafOf, each));
  };
  if (range > 256 && range < 512) {
    prepare(256, 1);
    prepare(257, 1);
    prepare(range - 3, 12);
    prepare(range - 2, 6);
  } else {
    for (let round = 0; round < 2; round++) for (let each = 0; each < range; each++) prepare(each, 1);
  }

  return () => {
    let node = ROOT;
    while (at(symbol, node) < 0) node = bits.inputBit() ? at(right, node) : at(left, node);
    const found = at(symbol, node);
    raise(node);
    return found;
  };
}

function at(list: Int32Array, index: number): number {
  return list[index] ?? 0;
}
