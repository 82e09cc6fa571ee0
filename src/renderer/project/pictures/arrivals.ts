/** Pictures that somebody is just bringing: nothing but this window holds them until they stand on this computer. */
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
    /** False when some are still on their way after this time. */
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
