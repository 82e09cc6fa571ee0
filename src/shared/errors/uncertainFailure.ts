/**
 * Errors after which it is unknown whether the server has processed the request, such as a timeout. Repeat the request
 * with the same idempotency key or ask the server for the outcome. Don't treat it as completed or rejected.
 */
import { type CodedError, codedError, codeOf, type ErrorDetails } from './codedError.ts';

export interface UncertainFailure extends CodedError {
  mutationUncertain: true;
  /** The HTTP status, if there was a response. */
  status?: number;
}

export function isUncertain(error: unknown): error is UncertainFailure {
  return (error as Partial<UncertainFailure> | null | undefined)?.mutationUncertain === true;
}

/** Returns whether the request certainly had no effect: the server rejected it, or it was never sent. */
export function isDefiniteFailure(error: unknown, definiteCodes: readonly string[] = []): boolean {
  const status = statusOf(error);
  return (status !== undefined && status >= 400 && status < 500) || definiteCodes.includes(codeOf(error) ?? '');
}

export function uncertainFailure(code: string, details: ErrorDetails = {}): UncertainFailure {
  const status = statusOf(details.cause);
  const error = codedError(code, { ...(status !== undefined && { status }), ...details });
  return Object.assign(error, { mutationUncertain: true as const });
}

export interface RepeatOptions<Answer> {
  /** Throws if another account has signed in since the first request. */
  checkScope: () => void;
  applies?: (error: unknown) => boolean;
  /** Asks the server for the outcome. Returns null if the request had no effect and can be repeated. */
  readOutcome?: () => Promise<Answer | null>;
}

/** Repeats the request once after an uncertain failure. The second result or error is final. */
export async function retryWhenUncertain<Answer>(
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
