/** Answers every call with an error, so that a page never waits for ever. */
export function unavailableAnswer(area: string) {
  return { ok: false, success: false, error: `${area}_unavailable` };
}
