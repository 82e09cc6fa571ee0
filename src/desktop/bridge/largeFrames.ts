/** Photos arrive in frames of many megabytes. Joining all fragments in one step would block the event loop. */
import { setImmediate } from 'node:timers/promises';

const JOINED_AT_ONCE = 512 * 1024;

/** Joins the fragments of each frame and passes complete frames to `take` in the order of their arrival. */
export function createFrameJoiner(take: (frame: Buffer) => void): (fragments: readonly Buffer[]) => void {
  let waiting = 0;
  let last: Promise<void> = Promise.resolve();
  return (fragments) => {
    const length = fragments.reduce((sum, fragment) => sum + fragment.length, 0);
    if (waiting === 0 && length <= JOINED_AT_ONCE) {
      take(fragments.length === 1 && fragments[0] ? fragments[0] : Buffer.concat(fragments));
      return;
    }
    waiting += 1;
    last = last.then(async () => {
      const frame = await join(fragments, length);
      waiting -= 1;
      take(frame);
    });
  };
}

async function join(fragments: readonly Buffer[], length: number): Promise<Buffer> {
  const frame = Buffer.allocUnsafeSlow(length);
  let offset = 0;
  let pause = JOINED_AT_ONCE;
  for (const fragment of fragments) {
    for (let start = 0; start < fragment.length; start += JOINED_AT_ONCE) {
      offset += fragment.copy(frame, offset, start, start + JOINED_AT_ONCE);
      if (offset < pause) continue;
      await setImmediate();
      pause = offset + JOINED_AT_ONCE;
    }
  }
  return frame;
}
