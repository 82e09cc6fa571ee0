/** Compares calls and data between a page and the main process with a plain WebSocket. */
import { once } from 'node:events';
import { WebSocketServer } from 'ws';
import { startProgram } from '../tests/support/program.ts';
import type { Measured } from './table.ts';

/**
 * Must be a multiple of `AT_ONCE`. The loop in `rate` works in whole batches, here 40 batches of
 * 50, and a remainder would send more calls than the result counts.
 */
const CALLS = 2_000;
const AT_ONCE = 50;
const LARGE_BYTES = 20 * 1024 * 1024;

export async function measureBridge(): Promise<Measured[]> {
  const program = await startProgram();
  const page = await program.page('main');
  // The program's content policy allows no connections to our server.
  const session = await page.context().newCDPSession(page);
  // A page's content policy is set up while it loads, so the bypass works only after the reload
  // that follows.
  await session.send('Page.setBypassCSP', { enabled: true });
  await page.reload();
  // Port 0 lets the system pick a free port, which is read from `address()` once the server
  // listens. The payload limit is twice the large message, so the message is accepted whole.
  const server = new WebSocketServer({ port: 0, host: '127.0.0.1', maxPayload: 2 * LARGE_BYTES });
  await once(server, 'listening');
  server.on('connection', (socket) =>
    socket.on('message', (data, isBinary) => socket.send(data, { binary: isBinary })),
  );
  const { port } = server.address() as { port: number };

  // This function runs in the page and can't see the constants of this module, so they are passed
  // as an argument.
  const measured = await page.evaluate(
    async ({ port, calls, atOnce, largeBytes }) => {
      const socket = new WebSocket(`ws://127.0.0.1:${port}`);
      socket.binaryType = 'arraybuffer';
      await new Promise((resolve) => socket.addEventListener('open', resolve));
      // Echoes carry no id. A WebSocket keeps the order of messages and the server answers each as
      // it arrives, so the oldest waiting call belongs to the next reply.
      const waiting: (() => void)[] = [];
      socket.addEventListener('message', () => waiting.shift()?.());
      const echo = (data: string | Uint8Array<ArrayBuffer>) =>
        new Promise<void>((resolve) => {
          waiting.push(resolve);
          socket.send(data);
        });
      const bridge = globalThis.tarvexbrdBridge;
      if (!bridge) throw new Error('The page has no bridge.');
      // Returns calls per second. A batch starts only when the whole previous one has been
      // answered, so its slowest call sets the pace. 2,000 calls in 500 ms give 4,000.
      const rate = async (call: () => Promise<unknown>) => {
        const start = performance.now();
        for (let done = 0; done < calls; done += atOnce) await Promise.all(Array.from({ length: atOnce }, call));
        return (calls / (performance.now() - start)) * 1000;
      };
      // The array is allocated before the clock starts, so only the transfer counts. 20 MiB in 100
      // ms give 200.
      const speed = async (send: (bytes: Uint8Array<ArrayBuffer>) => Promise<unknown>) => {
        const bytes = new Uint8Array(largeBytes);
        const start = performance.now();
        await send(bytes);
        return largeBytes / 1024 / 1024 / ((performance.now() - start) / 1000);
      };
      // The result of this first run is dropped. It warms up the page and the bridge, so that the
      // measured run doesn't include one-time costs.
      await rate(() => bridge.invoke('app:get-version'));
      return {
        calls: await rate(() => bridge.invoke('app:get-version')),
        bareCalls: await rate(() => echo('{"id":1,"channel":"app:get-version"}')),
        // An unknown name: the bytes are transferred but not processed.
        speed: await speed((bytes) => bridge.invoke('app:startup-mark', { name: 'bench', bytes })),
        bareSpeed: await speed(echo),
      };
    },
    { port, calls: CALLS, atOnce: AT_ONCE, largeBytes: LARGE_BYTES },
  );
  server.close();
  await program.quit();
  return [
    { what: 'calls, 50 at once', ours: measured.calls, bare: measured.bareCalls, unit: '/s', moreIsBetter: true },
    // The plain socket echoes every message, so it transfers the data twice.
    {
      what: 'large messages out',
      ours: measured.speed,
      bare: measured.bareSpeed * 2,
      unit: 'MB/s',
      moreIsBetter: true,
    },
  ];
}
