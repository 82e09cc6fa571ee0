/*
 * Compares edits on a large shared board with edits on a small one. A child process plays the
 * editors and reports how long each edit took to arrive, while this process counts its own
 * processor time. Both sides go through a fixed order of messages: one when the boards exist, then
 * for each size one when the editors are in, one with the times and one when they have left. Each
 * wait here takes exactly one message, so a change to that order has to be made on both sides.
 */
import { fork } from 'node:child_process';
import { once } from 'node:events';
import { startLocalCloud } from '../../tests/support/program.ts';
import { type Measured, median } from '../table.ts';

const SIZES = { small: 100, large: 4_000 } as const;
type Size = keyof typeof SIZES;
const ROUNDS = 2;

/** Measures how much an edit of a shared board costs the cloud, and how long it takes to reach ten people. */
export async function measureSharedBoards(): Promise<Measured[]> {
  const cloud = await startLocalCloud();
  const folder = cloud.environment.TARVEXBRD_LOCAL_CLOUD;
  const editors = fork(new URL('./editors.ts', import.meta.url), [folder, ...Object.values(SIZES).map(String)]);
  await once(editors, 'message');
  const arrivals = { small: [] as number[], large: [] as number[] };
  const cloudWork = { small: [] as number[], large: [] as number[] };
  for (let round = 0; round < ROUNDS; round += 1) {
    for (const size of Object.keys(SIZES) as Size[]) {
      editors.send(String(SIZES[size]));
      await once(editors, 'message');
      // Counting starts once the editors are in, so opening the board isn't included.
      const before = process.cpuUsage();
      const [times] = (await once(editors, 'message')) as [number[]];
      const { user, system } = process.cpuUsage(before);
      arrivals[size].push(...times);
      // Converts microseconds to milliseconds for each edit: 2,000,000 over 40 edits are 50 ms.
      cloudWork[size].push((user + system) / 1_000 / times.length);
      await once(editors, 'message');
    }
  }
  editors.kill();
  await cloud.stop();
  const mean = (values: number[]) => values.reduce((sum, value) => sum + value, 0) / values.length;
  return [
    {
      what: 'a shared edit, in the cloud',
      ours: mean(cloudWork.large),
      bare: mean(cloudWork.small),
      unit: 'ms',
      goal: 2,
    },
    {
      what: 'until ten editors have it',
      ours: median(arrivals.large),
      bare: median(arrivals.small),
      unit: 'ms',
      goal: 2,
    },
  ];
}
