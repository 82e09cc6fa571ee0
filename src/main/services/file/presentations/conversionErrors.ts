/** Decides after which errors a conversion is tried again or with another program. */
import { type CodedError, codedError, codeOf } from '../../../../shared/errors/codedError.ts';

const PROCESS_FAILED = 'drawing_ppt_conversion_process_failed';
const OUTPUT_FAILURES = ['drawing_ppt_conversion_output_missing', 'drawing_ppt_conversion_output_invalid'];
const POWERPOINT_FALLBACK_CODES = [
  'drawing_ppt_powerpoint_unavailable',
  'drawing_ppt_powerpoint_open_failed',
  'drawing_ppt_powerpoint_export_failed',
  'drawing_ppt_powerpoint_conversion_failed',
  ...OUTPUT_FAILURES,
];
const RETRYABLE_CODES = [PROCESS_FAILED, ...OUTPUT_FAILURES];

/** After a timeout, PowerPoint may still be using the file, so LibreOffice is not tried. */
export function isPowerPointFallbackError(error: unknown): boolean {
  return POWERPOINT_FALLBACK_CODES.includes(codeOf(error) ?? '');
}

export function isRetryablePptConversionError(error: unknown): boolean {
  return RETRYABLE_CODES.includes(codeOf(error) ?? '');
}

/** Creates an error with both causes in its message, because a window receives only the message. */
export function combinedPresentationConversionError(
  code: 'drawing_ppt_conversion_failed' | 'drawing_ppt_converter_unavailable',
  powerPointError: unknown,
  fallbackError: unknown,
): CodedError {
  const reasons = [
    `powerpoint=${codeOf(powerPointError) ?? 'drawing_ppt_powerpoint_unavailable'}`,
    `fallback=${codeOf(fallbackError) ?? PROCESS_FAILED}`,
  ];
  return codedError(code, { message: `${code}:${reasons.join(';')}`, cause: powerPointError ?? fallbackError });
}
