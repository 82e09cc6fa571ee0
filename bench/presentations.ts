/** Reads presentations, compared with only unzipping the files and parsing their XML. */
import { XMLParser } from 'fast-xml-parser';
import { unzipSync } from 'fflate';
import { createSlideReader, openPptxPackage } from '../src/renderer/documents/presentation/nalvePptxReader.ts';
import { zipParts } from '../src/renderer/documents/presentation/testDecks.ts';
import { richDeckParts } from '../src/renderer/documents/presentation/testRichDeck.ts';
import { type Measured, median, timed } from './table.ts';

/**
 * The two lengths show whether the time for a slide grows with the length of the deck.
 */
const SLIDES = { short: 50, long: 500 };
const ROUNDS = 21;

export async function measurePresentations(): Promise<Measured[]> {
  // The argument is half the slide count, 25 and 250. The divisions by SLIDES below are right only
  // as long as each unit gives two slides.
  const short = zipParts(richDeckParts(SLIDES.short / 2));
  const long = zipParts(richDeckParts(SLIDES.long / 2));
  const times = { bare: [] as number[], short: [] as number[], long: [] as number[] };
  // The three measurements take turns, so a slow phase of the computer or the warm-up of the
  // engine doesn't fall on one of them alone.
  for (let round = 0; round < ROUNDS; round++) {
    times.bare.push(await timed(() => parseParts(short)));
    times.short.push(await timed(() => readSlides(short)));
    times.long.push(await timed(() => readSlides(long)));
  }
  // With medians of 100 ms for 50 slides and 1,500 ms for 500, a slide takes 2 ms and 3 ms, which
  // is 1.5 times as long.
  const each = { short: median(times.short) / SLIDES.short, long: median(times.long) / SLIDES.long };
  return [
    { what: `read ${SLIDES.short} slides`, ours: median(times.short), bare: median(times.bare), unit: 'ms', goal: 3 },
    {
      what: `a slide of ${SLIDES.long}, beside one of ${SLIDES.short}`,
      ours: each.long,
      bare: each.short,
      unit: 'ms',
      goal: 1.5,
    },
  ];
}

function parseParts(bytes: Uint8Array): void {
  const parser = new XMLParser({ ignoreAttributes: false });
  for (const [path, part] of Object.entries(unzipSync(bytes))) {
    // Other parts, such as images, are unzipped but not decoded.
    if (/\.(xml|rels)$/.test(path)) parser.parse(new TextDecoder().decode(part));
  }
}

async function readSlides(bytes: Uint8Array): Promise<void> {
  const { presentation, readSlide } = createSlideReader(await openPptxPackage(bytes));
  for (const path of presentation.slidePaths) readSlide(path);
}
