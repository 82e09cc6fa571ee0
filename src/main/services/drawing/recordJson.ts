/** Converts stored records to JSON in slices, because a page with thousands of strokes would block the event loop. */
import { setImmediate as nextTurn } from 'node:timers/promises';
import { codedError } from '../../../shared/errors/codedError.ts';
import { isRecord } from '../../../shared/records/looseValues.ts';
import { slicesOf } from '../../../shared/records/slices.ts';

const SLICE_MS = 8;
/** Deep enough to reach the list of objects in the overlay of a page. */
const SLICED_LEVELS = 2;
const ITEMS_AT_ONCE = 50;

/** The indentation at the start of a line, or null for JSON without line breaks. */
type Indent = string | null;

/**
 * Returns the record as indented JSON, or as compact JSON if only that is within the limit. Indentation triples the
 * size of drawn paths, so a page with many strokes could not be saved otherwise.
 */
export async function recordBytes(record: object, { maxBytes, tooLarge }: { maxBytes: number; tooLarge: string }) {
  const indented = await jsonBytes(record, '');
  if (indented.length <= maxBytes) return indented;
  const compact = await jsonBytes(record, null);
  if (compact.length > maxBytes) throw codedError(tooLarge);
  return compact;
}

/** Returns the same bytes as `JSON.stringify(value, null, 2)`, or as without indentation. Accepts plain data only. */
export async function jsonBytes(value: object, indent: Indent = ''): Promise<Buffer> {
  const chunks: Buffer[] = [];
  let texts: string[] = [];
  let sliceStart = performance.now();
  for (const text of jsonTexts(value, indent, SLICED_LEVELS)) {
    texts.push(text);
    if (performance.now() - sliceStart < SLICE_MS) continue;
    chunks.push(Buffer.from(texts.join('')));
    texts = [];
    await nextTurn();
    sliceStart = performance.now();
  }
  const last = Buffer.from(texts.join(''));
  return chunks.length > 0 ? Buffer.concat([...chunks, last]) : last;
}

function* jsonTexts(value: unknown, indent: Indent, levels: number): Generator<string> {
  const end = indent === null ? '' : `\n${indent}`;
  if (Array.isArray(value) && value.length > ITEMS_AT_ONCE) {
    for (const [index, items] of slicesOf(value, ITEMS_AT_ONCE).entries()) {
      // Leave out the brackets of the slice.
      yield (index ? ',' : '[') + jsonText(items, indent).slice(1, -1 - end.length);
    }
    yield `${end}]`;
    return;
  }
  const entries = levels > 0 && isRecord(value) ? Object.entries(value).filter(([, item]) => item !== undefined) : [];
  if (entries.length === 0) {
    yield jsonText(value, indent);
    return;
  }
  const inner = indent === null ? null : `${indent}  `;
  for (const [index, [key, item]] of entries.entries()) {
    yield (index ? ',' : '{') + (inner === null ? `${JSON.stringify(key)}:` : `\n${inner}${JSON.stringify(key)}: `);
    yield* jsonTexts(item, inner, levels - 1);
  }
  yield `${end}}`;
}

function jsonText(value: unknown, indent: Indent): string {
  if (indent === null) return JSON.stringify(value);
  // Line breaks inside strings are escaped, so every real one belongs to the layout.
  return JSON.stringify(value, null, 2).replaceAll('\n', `\n${indent}`);
}
