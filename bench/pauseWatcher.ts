/**
 * Is loaded into the program's main process and writes the length of each pause of the event loop to a file, one per
 * line.
 */
import { appendFileSync } from 'node:fs';

const file = process.env.BENCH_PAUSES;
const SHORTEST_MS = 5;

// Child processes load this file as well, because they inherit the environment.
if (file && process.argv[1]?.endsWith('main.js')) {
  let before = threadTime();
  // Uses the thread's processor time, so that a busy computer doesn't count as a pause.
  setInterval(() => {
    const pause = threadTime() - before;
    if (pause >= SHORTEST_MS) appendFileSync(file, `${pause}\n`);
    before = threadTime();
  }, 1).unref();
}

function threadTime(): number {
  const { user, system } = process.threadCpuUsage();
  return (user + system) / 1000;
}
