/** Counts images that are being added. Until they are saved on this computer, closing the window would lose them. */
export function createArrivals(onChange: () => void) {
  let arriving = 0;
  const waiting: (() => void)[] = [];

  return {
    isEmpty: () => arriving === 0,
    async bringIn<Result>(work: () => Promise<Result>): Promise<Result> {
      arriving += 1;
      onChange();
      try {
        return await work();
      } finally {
        arriving -= 1;
        onChange();
        if (!arriving) for (const tell of waiting.splice(0)) tell();
      }
    },
    /** Waits until all images are saved. Returns false after the timeout. */
    async arrived(patienceMs: number): Promise<boolean> {
      if (arriving) {
        await new Promise<void>((resolve) => {
          waiting.push(resolve);
          setTimeout(resolve, patienceMs);
        });
      }
      return arriving === 0;
    },
  };
}
