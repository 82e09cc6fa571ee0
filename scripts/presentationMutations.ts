/**
 * Reads, converts and writes damaged presentations. Each must either be rejected with an error code or open with the
 * readable parts. `npx node scripts/presentationMutations.ts [seed] [count] [PPTX files to damage]`; 10,000 take a few
 * minutes.
 */
import { readFileSync } from 'node:fs';
import { unzipSync } from 'fflate';
import type { DeckParts } from '../src/renderer/documents/presentation/testDecks.ts';
import { exerciseDeck, mutateDeck } from '../src/renderer/documents/presentation/testMutations.ts';
import { richDeckParts } from '../src/renderer/documents/presentation/testRichDeck.ts';
import { seededRandom } from '../tests/support/seededRandom.ts';

const [seed = '1', count = '10000', ...files] = process.argv.slice(2);
const decks = files.length > 0 ? files.map(partsOf) : [richDeckParts()];
const outcomes = { refused: 0, partial: 0, whole: 0 };
let slowest = { ms: 0, number: 0 };
let most = 0;
for (let number = 0; number < Number(count); number++) {
  const bytes = mutateDeck(decks[number % decks.length] ?? {}, seededRandom(`${seed}.${number}`));
  const start = performance.now();
  try {
    outcomes[await exerciseDeck(bytes)] += 1;
  } catch (error) {
    console.error(`Deck ${number}:`, error);
    process.exitCode = 1;
  }
  const ms = performance.now() - start;
  if (ms > slowest.ms) slowest = { ms, number };
  most = Math.max(most, process.memoryUsage().rss);
}
console.log(outcomes, `slowest: deck ${slowest.number}, ${Math.round(slowest.ms)} ms; memory: ${most >> 20} MiB`);

function partsOf(file: string): DeckParts {
  const parts = Object.entries(unzipSync(readFileSync(file)));
  const isText = (path: string) => /\.(xml|rels|vml)$/.test(path);
  return Object.fromEntries(
    parts.map(([path, bytes]) => [path, isText(path) ? new TextDecoder().decode(bytes) : bytes]),
  );
}
