/**
 * Uploads to a signed URL of the object store. It is valid for some minutes and expires if other uploads take long or
 * the computer sleeps, so a refused upload is repeated once with a new URL. `put` must throw an error with the status
 * of the answer. `renew` returns null if the server has the bytes meanwhile.
 */
export async function putToSignedUrl<Target>(
  target: Target,
  put: (target: Target) => Promise<unknown>,
  renew: () => Promise<Target | null>,
): Promise<void> {
  try {
    await put(target);
  } catch (error) {
    if ((error as { status?: unknown } | null)?.status !== EXPIRED) throw error;
    const renewed = await renew();
    if (renewed) await put(renewed);
  }
}

const EXPIRED = 403;
