/*
 * Exercises the bridge from end to end: scripts evaluated in a real page call handlers registered
 * in this process, and the answers come back through the same transport. The tests share one
 * desktop and one window, which are set up once, with the handlers in place before the page opens.
 * Only the test of queued messages opens a window of its own, because it has to send before
 * anything is loaded.
 */
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import type { AppWindow, ChannelEvent, Data } from '../contract.ts';
import { startTestDesktop } from '../testDesktop.ts';

const MEGABYTES_50 = 50 * 1024 * 1024;

let desktop: Awaited<ReturnType<typeof startTestDesktop>>;
let window: AppWindow;

beforeAll(async () => {
  desktop = await startTestDesktop({
    'index.html': `<title>Page</title><script>
      received = [];
      transport.on('news', (...args) => received.push(args));
    </script><iframe src="inner.html"></iframe><iframe srcdoc="<script>parent.fromSrcdoc = typeof transport</script>"></iframe>`,
    'inner.html': `<script>parent.fromInner = typeof transport</script>`,
  });
  const { channels } = desktop;
  channels.handle('echo', (_event, ...args: Data[]) => args);
  channels.handle('refuse', () => {
    // The bridge passes on only the message and the code of an error, so `secret` stays in this
    // process.
    throw Object.assign(new Error('board_locked'), { code: 'locked', secret: 1 });
  });
  // The bytes lie on both sides of 127, because a detour through UTF-8 text would garble 128 and
  // 255.
  channels.handleSync('who', ({ sender, senderFrame }: ChannelEvent) => ({
    url: senderFrame?.url ?? '',
    isTopFrame: senderFrame === sender.topFrame,
    id: sender.id,
    bytes: new Uint8Array([0, 127, 128, 255]),
  }));
  channels.handleSync('refuse', () => {
    throw new Error('not_now');
  });
  window = await desktop.open('index.html?mode=x');
});

afterAll(() => desktop.stop());

test('carries calls and their answers', async () => {
  const answer = await window.page.evaluate(`(async () => {
    const [text, nothing, record] = await transport.invoke('echo', 'text', undefined, { list: [1, null] });
    return { text, isMissing: nothing === undefined, record };
  })()`);
  expect(answer).toEqual({ text: 'text', isMissing: true, record: { list: [1, null] } });
});

test('carries 50 megabytes in each direction', async () => {
  const answer = await window.page.evaluate(`(async () => {
    const sent = new Uint8Array(${MEGABYTES_50});
    sent[0] = 1;
    sent[sent.length - 1] = 2;
    const [{ received }] = await transport.invoke('echo', { received: sent });
    return [received.length, received[0], received.at(-1), received.buffer.byteLength];
  })()`);
  // A buffer as long as the array shows that the page holds its own copy, not a view into a frame
  // that also contains the JSON head.
  expect(answer).toEqual([MEGABYTES_50, 1, 2, MEGABYTES_50]);
});

test('keeps the order of calls when a large one comes first', async () => {
  const { channels } = desktop;
  const taken: Data[] = [];
  channels.handle('take', (_event, name) => taken.push(name as Data));
  // The calls start without waiting for each other. The first carries 5,242,880 bytes, so a small
  // call could overtake it if large messages took a slower path.
  await window.page.evaluate(`Promise.all([
    transport.invoke('take', 'large', new Uint8Array(${MEGABYTES_50 / 10})),
    transport.invoke('take', 'small'),
    transport.invoke('take', 'middle', new Uint8Array(1_000_000)),
    transport.invoke('take', 'last'),
  ])`);
  expect(taken).toEqual(['large', 'small', 'middle', 'last']);
});

test.each([
  [`transport.invoke('refuse')`, { message: 'board_locked', code: 'locked' }],
  [`transport.invoke('nobody')`, { message: 'channel_unavailable', code: 'channel_unavailable' }],
  [`(async () => transport.sendSync('refuse'))()`, { message: 'not_now' }],
])('rejects %s with the thrown error', async (call, failure) => {
  // sendSync throws instead of returning a promise, which is why its case is wrapped in an async
  // function: the same catch then works for every case.
  const caught = await window.page.evaluate(`${call}.catch(({ message, code }) => ({ message, code }))`);
  // toEqual treats an undefined property like a missing one, so "not_now", which has no code,
  // matches.
  expect(caught).toEqual(failure);
});

test('answers a synchronous call and identifies the calling window', async () => {
  const answer = await window.page.evaluate(`(({ bytes, ...who }) => [who, [...bytes]])(transport.sendSync('who'))`);
  const who = { url: 'http://app.localhost/index.html?mode=x', isTopFrame: true, id: window.page.id };
  expect(answer).toEqual([who, [0, 127, 128, 255]]);
});

test('gives inner frames no bridge, whatever their address', async () => {
  // inner.html has the same origin as the page, so an origin check alone wouldn't keep the bridge
  // from it.
  expect(await window.page.evaluate('[fromInner, fromSrcdoc]')).toEqual(['undefined', 'undefined']);
});

test('queues messages until the page connects and keeps their order, also after a reload', async () => {
  // The bridge script holds the transport in a local constant, so the page's own scripts see it
  // only if this script publishes it.
  const other = desktop.windows.create({ width: 300, height: 200, prePageScript: 'window.transport = transport' });
  // No page is connected yet, so both messages have to wait on the server side until the socket
  // opens.
  other.page.send('news', 1);
  other.page.send('news', 2, { bytes: new Uint8Array([9]) });
  await other.page.load('index.html');
  const received = () => other.page.evaluate('JSON.stringify(received.map(([first]) => first))');
  await vi.waitFor(async () => expect(await received()).toBe('[1,2]'));
  other.page.reload();
  await new Promise<void>((resolve) => void other.page.once('did-finish-load', resolve));
  other.page.send('news', 3);
  // The reload runs the page's script again, which empties `received`. Exactly [3] therefore also
  // proves that the first two messages aren't delivered twice.
  await vi.waitFor(async () => expect(await received()).toBe('[3]'));
  other.destroy();
});
