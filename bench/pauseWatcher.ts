/** Loaded into the program's main process. Writes down how long the process did nothing else, a line for each time. */
import { appendFileSync } from 'node:fs';

const file = process.env.BENCH_PAUSES;
const SHORTEST_MS = 5;

// The main process starts others, which inherit this file.
if (file && process.argv[1]?.endsWith('main.js')) {
  let before = threadTime();
  // By the thread's own time: waiting for a busy computer is no fault of the program.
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
