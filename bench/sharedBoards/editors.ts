/**
 * Ten clients that have the same shared board open. They run in a process of their own, so that the work of the cloud
 * can be measured separately.
 */
import { setTimeout as wait } from 'node:timers/promises';
import { connectCloud } from '../../cloud/control.ts';
import { makeTestFolder } from '../../src/desktop/testFolders.ts';
import { openLiveBoard } from '../../tests/support/liveBoard.ts';
import { shareNewBoard } from '../../tests/support/sharedBoard.ts';
import { connectToCloud, signInAs } from '../../tests/support/signedInAccount.ts';
import { textNodes } from '../board/textNodes.ts';

const EDITORS = 10;
/** Together long enough for the cloud to save a large board to the database. */
const [EDITS, BETWEEN_EDITS_MS] = [40, 500];
const SETTLED_MS = 3_000;

const [cloudFolder = '', ...sizes] = process.argv.slice(2);
for (const method of ['log', 'info', 'warn'] as const) console[method] = () => undefined;
const cloud = await connectCloud(cloudFolder);
connectToCloud(cloud, makeTestFolder('tarvexbrd-editors'));
const session = await signInAs(cloud, 'bench@example.com');
for (const size of sizes) await shareNewBoard(cloud, session, `board_${size}`, textNodes(Number(size)));
process.send?.('ready');

/** Replies with the time that each edit took to reach all clients. */
process.on('message', async (size: string) => {
  const editors = await Promise.all(Array.from({ length: EDITORS }, () => openLiveBoard(session, `board_${size}`)));
  const [author, ...others] = editors;
  const received = () => others.map(({ events }) => events.filter(({ type }) => type === 'document-update').length);
  await wait(SETTLED_MS);
  process.send?.('opened');
  const times: number[] = [];
  for (let x = 0; x < EDITS; x += 1) {
    const before = received();
    const start = performance.now();
    author?.edit({ type: 'nodes.patch', patches: [{ id: 'node_7', set: { position: { x, y: x } } }] });
    while (received().some((count, index) => count === before[index])) await wait(1);
    times.push(performance.now() - start);
    await wait(BETWEEN_EDITS_MS);
  }
  process.send?.(times);
  await Promise.all(editors.map(({ leave }) => leave()));
  process.send?.('left');
});
