/**
 * A QR code as an SVG picture, for the links that authenticator programs scan: bytes only, lowest error correction,
 * always the first mask. Numbers and layout are those of ISO/IEC 18004.
 */
export function qrCodeSvg(text: string): string {
  const modules = layOut(new TextEncoder().encode(text));
  // Leaves a margin of four light modules on each side, which is why the path shifts x and y by 4.
  // Version 1 has 21 modules, so its picture is 29 wide.
  const size = modules.length + 8;
  const path = modules
    .flatMap((row, y) => row.flatMap((dark, x) => (dark ? [`M${x + 4} ${y + 4}h1v1h-1z`] : [])))
    .join('');
  return `<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 ${size} ${size}" shape-rendering="crispEdges"><path fill="white" d="M0 0h${size}v${size}H0z"/><path d="${path}"/></svg>`;
}

/** For versions 1 to 20: correction bytes a block, and number of blocks. */
const CORRECTION_BYTES = [7, 10, 15, 20, 26, 18, 20, 24, 30, 18, 20, 24, 26, 30, 22, 24, 28, 30, 28, 28];
/**
 * Index 0 belongs to version 1. versionFor walks this array, so its length sets the largest
 * version.
 */
const BLOCKS = [1, 1, 1, 1, 1, 2, 2, 2, 2, 4, 4, 4, 4, 4, 6, 6, 6, 6, 7, 8];

type Modules = boolean[][];

interface Version {
  number: number;
  size: number;
  totalBytes: number;
  dataBytes: number;
  correctionBytes: number;
  blocks: number;
}

/**
 * The patterns must come first: they mark their modules in fixed, and drawData fills what is left.
 */
function layOut(bytes: Uint8Array): Modules {
  const version = versionFor(bytes.length);
  const dark: Modules = Array.from({ length: version.size }, () => Array(version.size).fill(false));
  const fixed: Modules = Array.from({ length: version.size }, () => Array(version.size).fill(false));
  const set = (x: number, y: number, value: boolean) => {
    const [row, fixedRow] = [dark[y], fixed[y]];
    // Squares reach past the edge: a finder centred on 3 with reach 4 starts at -1. Such modules
    // are dropped.
    if (!row || !fixedRow || x < 0 || x >= version.size) return;
    row[x] = value;
    fixedRow[x] = true;
  };
  drawPatterns(version, set);
  drawData(interleave(encode(bytes, version), version), version, dark, fixed);
  return dark;
}

/**
 * Picks the smallest version that holds the text, from the modules that the patterns leave free.
 * Version 1 has (16 + 128) * 1 + 64 = 208, or 26 bytes. Less 7 for correction that is 19, enough
 * for 17 bytes of text.
 */
function versionFor(length: number): Version {
  for (const [index, blocks] of BLOCKS.entries()) {
    const number = index + 1;
    const alignment = number === 1 ? 0 : Math.floor(number / 7) + 2;
    const free =
      (16 * number + 128) * number +
      64 -
      (alignment ? (25 * alignment - 10) * alignment - 55 : 0) -
      (number >= 7 ? 36 : 0);
    const totalBytes = Math.floor(free / 8);
    const correctionBytes = CORRECTION_BYTES[index] ?? 0;
    const dataBytes = totalBytes - correctionBytes * blocks;
    // The extra bytes hold the 4-bit mode, the length of 8 or 16 bits and 4 closing zeros, so
    // encode never cuts off content.
    if (length + (number < 10 ? 2 : 3) <= dataBytes)
      return { number, size: number * 4 + 17, totalBytes, dataBytes, correctionBytes, blocks };
  }
  throw new RangeError('The text is too long for a QR code.');
}

function encode(bytes: Uint8Array, version: Version): number[] {
  const length = bytes.length.toString(2).padStart(version.number < 10 ? 8 : 16, '0');
  const content = Array.from(bytes, (byte) => byte.toString(2).padStart(8, '0')).join('');
  const bits = `0100${length}${content}0000`.slice(0, version.dataBytes * 8);
  const data = (bits.match(/.{1,8}/g) ?? []).map((group) => Number.parseInt(group.padEnd(8, '0'), 2));
  // Padding alternates between 0xec and 0x11, because 0xec ^ 0xfd = 0x11.
  for (let pad = 0xec; data.length < version.dataBytes; pad ^= 0xfd) data.push(pad);
  return data;
}

/**
 * The longer blocks come last and take one more byte. Version 10 spreads 346 bytes over 4 blocks:
 * shortLength is 86 - 18 = 68, and 346 % 4 = 2 blocks hold 69.
 */
function interleave(data: number[], { blocks, totalBytes, correctionBytes }: Version): number[] {
  const shortLength = Math.floor(totalBytes / blocks) - correctionBytes;
  const shortBlocks = blocks - (totalBytes % blocks);
  const parts = Array.from({ length: blocks }, (_, index) => {
    const start = index * shortLength + Math.max(0, index - shortBlocks);
    return data.slice(start, start + shortLength + (index < shortBlocks ? 0 : 1));
  });
  const corrections = parts.map((part) => correctionOf(part, correctionBytes));
  // A short block has no byte in the last column, and flatMap drops the empty array that stands in
  // for it.
  const columns = (rows: number[][], length: number) =>
    Array.from({ length }, (_, column) => rows.flatMap((row) => row[column] ?? [])).flat();
  return [...columns(parts, shortLength + 1), ...columns(corrections, correctionBytes)];
}

/** The remainder of the data, read as a polynomial over GF(256), after division by the code's generator. */
function correctionOf(data: number[], length: number): number[] {
  let generator = [1];
  let root = 1;
  for (let degree = 0; degree < length; degree++) {
    const factor = root;
    // Multiplies the generator by (x + root), highest power first: [1] becomes [1, 1], then [1, 3,
    // 2] with root 2.
    generator = [...generator, 0].map((value, index) => value ^ multiply(generator[index - 1] ?? 0, factor));
    root = multiply(root, 2);
  }
  let remainder: number[] = Array(length).fill(0);
  for (const byte of data) {
    const factor = byte ^ (remainder[0] ?? 0);
    remainder = generator.slice(1).map((value, index) => (remainder[index + 1] ?? 0) ^ multiply(value, factor));
  }
  return remainder;
}

/**
 * Works from the highest bit down and reduces by 0x11d as soon as a product exceeds 8 bits: 0x80
 * times 2 gives 0x100 ^ 0x11d = 0x1d.
 */
function multiply(one: number, other: number): number {
  let product = 0;
  for (let bit = 7; bit >= 0; bit--) {
    product = (product << 1) ^ ((product >>> 7) * 0x11d);
    product ^= ((other >>> bit) & 1) * one;
  }
  return product;
}

function drawPatterns(version: Version, set: (x: number, y: number, value: boolean) => void) {
  const { number, size } = version;
  // The timing lines run across the whole code. The finders are drawn later and overwrite their
  // ends.
  for (let at = 0; at < size; at++) {
    set(6, at, at % 2 === 0);
    set(at, 6, at % 2 === 0);
  }
  const square = (x: number, y: number, reach: number, light: number[]) => {
    for (let dy = -reach; dy <= reach; dy++)
      for (let dx = -reach; dx <= reach; dx++)
        set(x + dx, y + dy, !light.includes(Math.max(Math.abs(dx), Math.abs(dy))));
  };
  for (const [x, y] of [
    [3, 3],
    [size - 4, 3],
    [3, size - 4],
  ] as const)
    square(x, y, 4, [2, 4]);
  const centres = alignmentCentres(version);
  const underFinder = (x: number, y: number) =>
    Math.min(x, y) === 6 && (Math.max(x, y) === 6 || Math.max(x, y) === size - 7);
  for (const x of centres) for (const y of centres) if (!underFinder(x, y)) square(x, y, 2, [1]);

  // Lowest correction (01) with mask 000, then the version, each with its own check bits.
  const format = 0x77c4;
  // Each bit is written twice, once along column 8 and once along row 8. The jumps in the
  // coordinates step over the timing lines at 6.
  for (let bit = 0; bit < 15; bit++) {
    const value = ((format >>> bit) & 1) === 1;
    set(8, bit < 6 ? bit : bit < 8 ? bit + 1 : size - 15 + bit, value);
    set(bit < 8 ? size - 1 - bit : bit < 9 ? 15 - bit : 14 - bit, 8, value);
  }
  set(8, size - 8, true);
  if (number < 7) return;
  let check = number;
  // Twelve steps of division by 0x1f25 leave the check bits. Version 7 gives 0xc94.
  for (let step = 0; step < 12; step++) check = (check << 1) ^ ((check >>> 11) * 0x1f25);
  for (let bit = 0; bit < 18; bit++) {
    const value = ((((number << 12) | check) >>> bit) & 1) === 1;
    const [near, far] = [Math.floor(bit / 3), size - 11 + (bit % 3)];
    set(near, far, value);
    set(far, near, value);
  }
}

/**
 * Counts back from the far edge, so that the gap after 6 absorbs the rounding. Version 7 has size
 * 45 and step 16, which gives 6, 38 and 22.
 */
function alignmentCentres({ number, size }: Version): number[] {
  if (number === 1) return [];
  const count = Math.floor(number / 7) + 2;
  const step = Math.ceil((number * 4 + 4) / (count * 2 - 2)) * 2;
  return [6, ...Array.from({ length: count - 1 }, (_, index) => size - 7 - index * step)];
}

/** Pairs of columns from right to left, upwards and downwards in turn, around what is fixed. */
function drawData(bytes: number[], { size }: Version, dark: Modules, fixed: Modules) {
  let bit = 0;
  for (let right = size - 1; right >= 1; right -= 2) {
    // Column 6 is a timing line. Without this shift, the pairs to its left would be off by one.
    if (right === 6) right = 5;
    const upwards = ((right + 1) & 2) === 0;
    for (let step = 0; step < size; step++)
      for (const x of [right, right - 1]) {
        const y = upwards ? size - 1 - step : step;
        const row = dark[y];
        if (!row || fixed[y]?.[x]) continue;
        const value = (((bytes[bit >>> 3] ?? 0) >>> (7 - (bit & 7))) & 1) === 1;
        // The mask inverts modules where x + y is even. Modules left after the last byte count as
        // zero bits and are masked too.
        row[x] = value !== ((x + y) % 2 === 0);
        bit++;
      }
  }
}
