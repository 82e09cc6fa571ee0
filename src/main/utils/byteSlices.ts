/** Processes large files in slices that take about a millisecond, so that the event loop isn't blocked. */
import { setImmediate } from 'node:timers/promises';

export const SLICE_BYTES = 1024 * 1024;

let lastTurn: Promise<void> = Promise.resolve();

/**
 * All callers share one queue. However many files are processed at once, each turn of the event loop handles only one
 * slice.
 */
function nextTurn(): Promise<void> {
  lastTurn = lastTurn.then(() => setImmediate());
  return lastTurn;
}

export async function* slicesOf(bytes: Uint8Array): AsyncGenerator<Uint8Array> {
  for (let start = 0; start < bytes.length; start += SLICE_BYTES) {
    if (bytes.length > SLICE_BYTES) await nextTurn();
    yield bytes.subarray(start, start + SLICE_BYTES);
  }
}

/** Returns the bytes that a page sent, or null if the value isn't binary data. */
export function bytesOf(value: unknown): Uint8Array | null {
  if (ArrayBuffer.isView(value)) return new Uint8Array(value.buffer, value.byteOffset, value.byteLength);
  return value instanceof ArrayBuffer ? new Uint8Array(value) : null;
}

export async function copyOf(bytes: Uint8Array): Promise<Buffer<ArrayBuffer>> {
  const copy = Buffer.allocUnsafeSlow(bytes.length);
  let offset = 0;
  for await (const slice of slicesOf(bytes)) {
    copy.set(slice, offset);
    offset += slice.length;
  }
  return copy;
}

export async function decodeBase64(text: string): Promise<Buffer> {
  const bytes = Buffer.allocUnsafeSlow(Buffer.byteLength(text, 'base64'));
  let length = 0;
  for (let start = 0; start < text.length; start += SLICE_BYTES) {
    if (start > 0) await nextTurn();
    length += bytes.write(text.slice(start, start + SLICE_BYTES), length, 'base64');
  }
  // Whitespace in the text shifts the groups of four characters between slices, so decode the text as a whole.
  return length === bytes.length ? bytes : Buffer.from(text, 'base64');
}

/** Returns a stream for a request body. Set "Content-Length" in the headers, otherwise it is sent in chunks. */
export function streamOf(bytes: Uint8Array): ReadableStream<Uint8Array> {
  const slices = slicesOf(bytes);
  return new ReadableStream({
    async pull(controller) {
      const { value, done } = await slices.next();
      if (done) controller.close();
      else controller.enqueue(value);
    },
  });
}
