/**
 * Gives update failures a fixed code, which serves as both the error's message and its `code`.
 */
export type UpdateErrorCode =
  | 'update_feed_unreachable'
  | 'update_feed_untrusted'
  | 'update_download_failed'
  | 'update_package_damaged'
  | 'update_folder_not_writable'
  | 'update_not_ready';

export function updateError(code: UpdateErrorCode, cause?: unknown) {
  return Object.assign(new Error(code, { cause }), { code });
}
