/** A refusal, so that a page never waits for nothing. */
export function unavailableAnswer(area: string) {
  return { ok: false, success: false, error: `${area}_unavailable` };
}
