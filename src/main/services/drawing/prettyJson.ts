/** JSON of large records in slices: a page with thousands of strokes would hold up the event loop. */
import { setImmediate as nextTurn } from 'node:timers/promises';

const SLICE_MS = 8;
/** Deep enough to reach the single objects of a page: page, overlay, list of objects. */
const SLICED_LEVELS = 3;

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
  const isContainer = typeof value === 'object' && value !== null;
  const entries = isContainer ? Object.entries(value).filter(([, item]) => Array.isArray(value) || isStored(item)) : [];
  if (levels === 0 || entries.length === 0) {
    // A line break in a text is escaped, so every raw one belongs to the layout.
    yield (JSON.stringify(value, null, 2) ?? 'null').replaceAll('\n', `\n${indent}`);
    return;
  }
  const [open, close] = Array.isArray(value) ? '[]' : '{}';
  const inner = `${indent}  `;
  for (const [index, [key, item]] of entries.entries()) {
    yield `${index ? ',' : open}\n${inner}${Array.isArray(value) ? '' : `${JSON.stringify(key)}: `}`;
    yield* prettyTexts(item, inner, levels - 1);
  }
  yield `\n${indent}${close}`;
}

function isStored(value: unknown): boolean {
  return value !== undefined && typeof value !== 'function' && typeof value !== 'symbol';
}
