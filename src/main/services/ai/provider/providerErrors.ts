/** Classifies errors of a provider by what they mean for the user. */
import { codeOf } from '../../../../shared/errors/codedError.ts';
import { recordOf } from '../../../../shared/records/looseValues.ts';

export const RENDER_TRANSIENT_PROVIDER_MESSAGE =
  'The image generation service is temporarily unavailable. Please try again in a moment.';

const TRANSIENT_WORDS =
  /"code":503|code 503|status 503|unavailable|deadline_exceeded|deadline exceeded|deadline expired|timeout|fetch failed/;

/** Joins all messages of an error, including its causes, into one text. */
export function getRenderProviderErrorSummary(error: unknown): string {
  const { name, code, status, statusText, message, cause } = Object(error) as Record<string, unknown>;
  const from = Object(cause) as Record<string, unknown>;
  let fields = '';
  try {
    fields = JSON.stringify({ ...Object(error), message });
  } catch {
    // Some errors refer to themselves. The messages collected so far are enough.
  }
  return [name, code, status, statusText, message, from.name, from.code, from.message, fields]
    .filter(Boolean)
    .join(' ');
}

export function isRetryableRenderProviderError(error: unknown): boolean {
  const { status, code } = Object(error) as Record<string, unknown>;
  if (Number(status) === 503 || Number(code) === 503) return true;
  const summary = getRenderProviderErrorSummary(error).toLowerCase();
  const isOverloaded = summary.includes('503') && /overloaded|high demand/.test(summary);
  return isOverloaded || TRANSIENT_WORDS.test(summary);
}

export function getFriendlyRenderErrorMessage(error: unknown): string {
  if (codeOf(error) === 'render_provider_transient' || isRetryableRenderProviderError(error)) {
    return RENDER_TRANSIENT_PROVIDER_MESSAGE;
  }
  const message = error instanceof Error ? error.message : recordOf(error).message;
  return typeof message === 'string' && message ? message : 'Render failed';
}
