/**
 * Failures after which the server may or may not have acted. Whoever meets one sends the same request again, with the
 * same idempotency key, or asks first what became of it; it never counts as done or as refused.
 */
import { type CodedError, codedError, codeOf, type ErrorDetails } from './codedError.ts';

export interface UncertainFailure extends CodedError {
  mutationUncertain: true;
  /** The HTTP status, where the failure had one. */
  status?: number;
}

export function isUncertain(error: unknown): error is UncertainFailure {
  return (error as Partial<UncertainFailure> | null | undefined)?.mutationUncertain === true;
}

/** A refusal that the server stated, or a request that never left. */
export function isDefinite(error: unknown, definiteCodes: readonly string[] = []): boolean {
  const status = statusOf(error);
  return (status !== undefined && status >= 400 && status < 500) || definiteCodes.includes(codeOf(error) ?? '');
}

export function uncertainFailure(code: string, details: ErrorDetails = {}): UncertainFailure {
  const status = statusOf(details.cause);
  const error = codedError(code, { ...(status !== undefined && { status }), ...details });
  return Object.assign(error, { mutationUncertain: true as const });
}

export interface RepeatOptions<Answer> {
  /** Throws when the account that asked is no longer the one signed in. */
  checkScope: () => void;
  applies?: (error: unknown) => boolean;
  /** What became of the request: its answer, or null when nothing did and it may be sent again. */
  readOutcome?: () => Promise<Answer | null>;
}

/** Sends once more after an uncertain failure; the second answer or failure is final. */
export async function repeatWhenUncertain<Answer>(
  send: () => Promise<Answer>,
  { checkScope, applies = isUncertain, readOutcome }: RepeatOptions<Answer>,
): Promise<Answer> {
  try {
    return await send();
  } catch (error) {
    if (!applies(error)) throw error;
  }
  checkScope();
  if (readOutcome) {
    const outcome = await readOutcome();
    if (outcome !== null) return outcome;
    checkScope();
  }
  return send();
}

function statusOf(error: unknown): number | undefined {
  const status = (error as { status?: unknown } | null | undefined)?.status;
  return Number.isInteger(status) ? (status as number) : undefined;
}
