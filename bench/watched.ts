/** What the measured work costs this process: additional memory, and the longest time it blocks the event loop. */
export interface Costs {
  memoryMb: number;
  /** The longest time in which the event loop was blocked. */
  pauseMs: number;
}

export async function watched(work: () => Promise<unknown>): Promise<Costs> {
  const start = process.memoryUsage().rss;
  let most = start;
  let longest = 0;
  let before = threadTime();
  // Uses the thread's processor time, so that a busy computer doesn't count as a pause.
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
