/** What work in this process costs the others: its memory, and how long it kept the event loop. */
export interface Costs {
  memoryMb: number;
  /** The longest time in which this process did nothing else. */
  pauseMs: number;
}

export async function watched(work: () => Promise<unknown>): Promise<Costs> {
  const start = process.memoryUsage().rss;
  let most = start;
  let longest = 0;
  let before = threadTime();
  // By the thread's own time: waiting for a busy computer is no fault of the work.
  const timer = setInterval(() => {
    const now = threadTime();
    longest = Math.max(longest, now - before);
    before = now;
    most = Math.max(most, process.memoryUsage().rss);
  }, 1);
  await work();
  clearInterval(timer);
  return { memoryMb: (most - start) / 1e6, pauseMs: longest };
}

function threadTime(): number {
  const { user, system } = process.threadCpuUsage();
  return (user + system) / 1000;
}
