/** JSON of large records in slices: a page with thousands of strokes would hold up the event loop. */
import { setImmediate as nextTurn } from 'node:timers/promises';
import { isRecord } from '../../../shared/records/looseValues.ts';
import { slicesOf } from '../../../shared/records/slices.ts';

const SLICE_MS = 8;
/** Deep enough to reach the list of objects in the overlay of a page. */
const SLICED_LEVELS = 2;
const ITEMS_AT_ONCE = 50;

/** The same bytes as of `JSON.stringify(value, null, 2)`. Takes plain data only. */
export async function prettyJsonBytes(value: object): Promise<Buffer> {
  const chunks: Buffer[] = [];
  let texts: string[] = [];
  let sliceStart = performance.now();
  for (const text of prettyTexts(value, '', SLICED_LEVELS)) {
    texts.push(text);
    if (performance.now() - sliceStart < SLICE_MS) continue;
    chunks.push(Buffer.from(texts.join('')));
    texts = [];
    await nextTurn();
    sliceStart = performance.now();
  }
  return Buffer.concat([...chunks, Buffer.from(texts.join(''))]);
}

function* prettyTexts(value: unknown, indent: string, levels: number): Generator<string> {
  const inner = `${indent}  `;
  if (Array.isArray(value) && value.length > ITEMS_AT_ONCE) {
    for (const [index, items] of slicesOf(value, ITEMS_AT_ONCE).entries()) {
      // Without the brackets of the slice.
      yield (index ? ',' : '[') + prettyText(items, indent).slice(1, -indent.length - 2);
    }
    yield `\n${indent}]`;
    return;
  }
  const entries = levels > 0 && isRecord(value) ? Object.entries(value).filter(([, item]) => item !== undefined) : [];
  if (entries.length === 0) {
    yield prettyText(value, indent);
    return;
  }
  for (const [index, [key, item]] of entries.entries()) {
    yield `${index ? ',' : '{'}\n${inner}${JSON.stringify(key)}: `;
    yield* prettyTexts(item, inner, levels - 1);
  }
  yield `\n${indent}}`;
}

/** A line break in a text is escaped, so every raw one belongs to the layout. */
function prettyText(value: unknown, indent: string): string {
  return JSON.stringify(value, null, 2).replaceAll('\n', `\n${indent}`);
}
