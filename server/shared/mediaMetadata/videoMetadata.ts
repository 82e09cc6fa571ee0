/** Finds the metadata in videos and sound recordings. Keeps only what is needed to play them. */
import type { ByteReader, Mask } from './metadataMasks.ts';

interface Box {
  type: string;
  start: number;
  /** The position after the header. */
  body: number;
  end: number;
}

/** All other boxes are metadata of cameras, phones and editors, in dozens of formats. */
const PLAYED_BOXES = {
  file: /^(ftyp|styp|moov|moof|mfra|mdat|sidx)$/,
  movie: /^(mvhd|iods|mvex|trak)$/,
  track: /^(tkhd|edts|tapt|mdia)$/,
};
/** Cameras and drones also record their position as a track of data or subtitles. */
const PLAYED_TRACKS = /^(vide|soun)$/;

/** AVIF and HEIC images have the same structure, but their "metadata" is needed to show them. */
const MP4_SIGNATURE = /^(moov|mdat|wide|free|skip|ftyp(?!avi[fs]|hei|hev|mif1|msf1))/;
const EBML = 0x1a45dfa3;
const SEGMENT = 0x18538067;
const TAGS = 0x1254c367;
const ATTACHMENTS = 0x1941a469;

export async function* videoMetadataIn(file: ByteReader): AsyncGenerator<Mask> {
  const signature = await file.read(0, 12);
  if (signature.length < 12) return;
  if (signature.readUInt32BE(0) === EBML) yield* webmMetadataIn(file);
  else if (MP4_SIGNATURE.test(signature.toString('latin1', 4))) yield* mp4MetadataIn(file);
}

async function* mp4MetadataIn(file: ByteReader): AsyncGenerator<Mask> {
  for await (const box of boxesIn(file, 0, file.size)) {
    if (!PLAYED_BOXES.file.test(box.type)) yield* freed(box);
    if (box.type !== 'moov') continue;
    for await (const part of boxesIn(file, box.body, box.end)) {
      if (!PLAYED_BOXES.movie.test(part.type)) yield* freed(part);
      if (part.type === 'trak') yield* trackMetadataIn(file, part);
    }
  }
}

async function* trackMetadataIn(file: ByteReader, track: Box): AsyncGenerator<Mask> {
  const media = await boxAt(file, track, ['mdia']);
  const handler = media && (await boxAt(file, media, ['hdlr']));
  const type = handler ? (await file.read(handler.body + 8, 4)).toString('latin1') : '';
  if (media && !PLAYED_TRACKS.test(type)) {
    yield* samplesOf(file, media);
    yield* freed(track);
    return;
  }
  for await (const part of boxesIn(file, track.body, track.end)) {
    if (!PLAYED_BOXES.track.test(part.type)) yield* freed(part);
  }
}

/** Finds the data of a track, which is stored in chunks between the images and sounds. */
async function* samplesOf(file: ByteReader, media: Box): AsyncGenerator<Mask> {
  const tableOf = async (type: string) => {
    const box = await boxAt(file, media, ['minf', 'stbl', type]);
    const data = box ? await file.read(box.body, box.end - box.body) : Buffer.alloc(0);
    return (position: number) => (position + 4 > data.length ? 0 : data.readUInt32BE(position));
  };
  const [sizes, runs, near, far] = [
    await tableOf('stsz'),
    await tableOf('stsc'),
    await tableOf('stco'),
    await tableOf('co64'),
  ];
  const sizeOf = (sample: number) => sizes(4) || sizes(12 + 4 * sample);
  // A damaged file can claim billions of samples and chunks. Reading them all would block the server.
  const sampleCount = Math.min(sizes(8), file.size);
  let [sample, run] = [0, 0];
  for (let chunk = 0; chunk < (near(4) || far(4)); chunk += 1) {
    const start = near(4) ? near(8 + 4 * chunk) : far(8 + 8 * chunk) * 2 ** 32 + far(12 + 8 * chunk);
    // The table has ended, because a file never begins with a chunk.
    if (start === 0) return;
    // Each run of chunks with the same number of samples has its first chunk, counted from one, and this number.
    if (run + 1 < runs(4) && runs(8 + 12 * (run + 1)) <= chunk + 1) run += 1;
    const next = Math.min(sample + runs(12 + 12 * run), sampleCount);
    let end = start;
    for (; sample < next; sample += 1) end += sizeOf(sample);
    yield { start, end };
  }
}

async function boxAt(file: ByteReader, parent: Box, path: readonly string[]): Promise<Box | null> {
  const [type, ...rest] = path;
  if (type === undefined) return parent;
  for await (const box of boxesIn(file, parent.body, parent.end)) if (box.type === type) return boxAt(file, box, rest);
  return null;
}

async function* boxesIn(file: ByteReader, from: number, to: number): AsyncGenerator<Box> {
  for (let start = from; start + 8 <= to; ) {
    const header = await file.read(start, 16);
    if (header.length < 8) return;
    const size = header.readUInt32BE(0);
    const isLarge = size === 1 && header.length === 16;
    const length = isLarge ? Number(header.readBigUInt64BE(8)) : size || to - start;
    const body = start + (isLarge ? 16 : 8);
    const end = start + length;
    if (end < body || end > to) return;
    yield { type: header.toString('latin1', 4, 8), start, body, end };
    start = end;
  }
}

/** Turns the box into unused space. */
function freed({ start, body, end }: Box): Mask[] {
  return [
    { start: start + 4, end: start + 8, content: Buffer.from('free') },
    { start: body, end },
  ];
}

async function* webmMetadataIn(file: ByteReader): AsyncGenerator<Mask> {
  for (let start = 0; start < file.size; ) {
    const header = await file.read(start, 12);
    const idLength = vintLength(header[0]);
    const sizeLength = vintLength(header[idLength]);
    if (header.length < idLength + sizeLength || idLength > 4 || sizeLength > 8) return;
    const id = header.readUIntBE(0, idLength);
    const body = start + idLength + sizeLength;
    const digits = header.subarray(idLength, idLength + sizeLength);
    const size = [...digits].reduce((sum, byte, at) => sum * 256 + (at === 0 ? byte & (0xff >> sizeLength) : byte), 0);
    // Recordings of live streams don't contain the size of their largest elements.
    const isUnknown = size >= 2 ** (7 * sizeLength) - 1;
    if (id === TAGS || id === ATTACHMENTS) yield voidElement(start, isUnknown ? file.size : body + size);
    start = id === SEGMENT || isUnknown ? body : body + size;
  }
}

/** The number of leading zeros is the number of further bytes. */
function vintLength(first = 0): number {
  return Math.clz32(first) - 23;
}

/** Returns an element of unused space. */
function voidElement(start: number, end: number): Mask {
  const length = end - start;
  if (length < 100) return { start, end, content: Buffer.from([0xec, 0x80 + length - 2]) };
  const content = Buffer.alloc(9);
  content.writeUInt8(0xec, 0);
  content.writeUInt8(1, 1);
  content.writeUIntBE(length - 9, 3, 6);
  return { start, end, content };
}
