/** Error messages for AI jobs that were rejected or failed. They tell the user what to do. */
import type { RendererJob } from '../../../shared/channels/job.ts';
import { i18n, type TextKey, textOf } from '../../locales/index.ts';
import { commonFailureKeyOf } from '../../platform/errors/commonFailures.ts';

/**
 * Codes that are missing here get a neutral text. List a code if the user can do something about it, and name the
 * network only if the network has failed.
 */
export const FAILURES: Readonly<Record<string, TextKey>> = {
  ai_request_never_sent: 'activity:failures.neverSent',
  generation_quota_exceeded: 'activity:failures.quota',
  network_unavailable: 'activity:failures.offline',
  auth_session_unavailable: 'activity:failures.offline',
  paid_ai_server_timeout: 'activity:failures.offline',
  http_500: 'activity:failures.serverBusy',
  http_502: 'activity:failures.serverBusy',
  http_503: 'activity:failures.serverBusy',
  http_504: 'activity:failures.serverBusy',
  paid_ai_server_not_configured: 'activity:failures.notSetUp',
  paid_ai_server_required: 'activity:failures.notSetUp',
  text_to_image_server_not_configured: 'activity:failures.notSetUp',
  video_engine_unavailable: 'video:validation.engineUnavailable',
  gpt_image_25_edit_not_enabled: 'video:validation.engineUnavailable',
  team_img_edit_model_unsupported: 'video:validation.engineUnavailable',
  unsupported_text_to_image_model: 'video:validation.engineUnavailable',
  unsupported_option: 'activity:failures.settings',
  gpt_image_25_references_not_enabled: 'activity:failures.noReferences',
  too_many_reference_images: 'activity:failures.tooManyReferences',
  too_many_edit_requests: 'activity:failures.tooManyAreas',
  too_many_manual_edit_masks: 'activity:failures.tooManyAreas',
  picture_not_uploaded: 'aiTools:source.notUploaded',
  team_storage_quota_exceeded: 'canvas:picture.teamFull',
  ai_source_missing: 'activity:failures.source',
  source_asset_not_found: 'activity:failures.source',
  source_asset_not_materialized: 'activity:failures.source',
  source_asset_not_readable: 'activity:failures.source',
  source_asset_not_server_readable: 'activity:failures.source',
  prepared_source_asset_not_found: 'activity:failures.source',
  prepared_source_asset_not_materialized: 'activity:failures.source',
  prepared_source_asset_not_readable: 'activity:failures.source',
  local_library_not_server_readable: 'activity:failures.source',
  magic_erase_asset_not_server_readable: 'activity:failures.source',
  seamless_texture_source_asset_not_server_readable: 'activity:failures.source',
  selected_crop_asset_not_server_readable: 'activity:failures.source',
  mask_asset_not_readable: 'activity:failures.source',
  missing_source_asset: 'activity:failures.source',
  local_asset_missing: 'activity:failures.source',
  picture_missing: 'activity:failures.source',
  decode_failed: 'activity:failures.unreadable',
  invalid_image_buffer: 'activity:failures.unreadable',
  invalid_image_input: 'activity:failures.unreadable',
  picture_not_readable: 'activity:failures.unreadable',
  picture_unreadable: 'activity:failures.unreadable',
  prepared_source_image_invalid: 'activity:failures.unreadable',
  gpt_image_25_source_invalid: 'activity:failures.unreadable',
  layer_picture_changed: 'activity:failures.pictureChanged',
  layer_picture_gone: 'activity:failures.pictureGone',
  image_shape_unsupported: 'activity:failures.shape',
  gpt_image_25_source_aspect_mismatch: 'activity:failures.shape',
  gpt_image_25_guide_aspect_mismatch: 'activity:failures.shape',
  gpt_image_25_input_too_large: 'activity:failures.tooLarge',
  gpt_image_25_padding_too_large: 'activity:failures.tooLarge',
  prepared_source_image_too_large_after_normalization: 'activity:failures.tooLarge',
  reconcile_required: 'activity:failures.beingChecked',
  missing_prompt: 'activity:failures.prompt',
  board_not_found: 'activity:failures.boardDeleted',
  board_read_only: 'activity:failures.readOnly',
  team_ai_access_denied: 'activity:failures.readOnly',
  team_ai_job_unavailable: 'activity:failures.readOnly',
  team_ai_runtime_disabled: 'activity:failures.teamDisabled',
  team_asset_access_denied: 'activity:failures.readOnly',
  auth_session_expired: 'activity:failures.signInAgain',
  not_authenticated: 'activity:failures.signInAgain',
  auth_account_changed: 'activity:failures.account',
  asset_write_account_changed: 'activity:failures.account',
  job_account_changed: 'activity:failures.account',
  paid_ai_account_changed: 'activity:failures.account',
  ENOSPC: 'activity:failures.diskSpace',
};

export type FailedJob = Pick<RendererJob, 'error' | 'failureCode' | 'failureMessageForUser'>;

/** The same request would fail again. */
const FINAL: readonly TextKey[] = [
  'activity:failures.beingChecked',
  'activity:failures.quota',
  'activity:failures.notSetUp',
  'activity:failures.teamDisabled',
  'video:validation.engineUnavailable',
  'activity:failures.settings',
  'activity:failures.noReferences',
  'activity:failures.tooManyReferences',
  'activity:failures.tooManyAreas',
  'activity:failures.unreadable',
  'activity:failures.pictureChanged',
  'activity:failures.pictureGone',
  'activity:failures.shape',
  'activity:failures.tooLarge',
  'activity:failures.prompt',
];

/** The server sends some messages in Korean. They are only shown if the window is in Korean. */
export function failureText(reason: string, otherwise: TextKey = 'activity:failures.unknown'): string {
  const isKorean = /[가-힣]/.test(reason);
  if (isKorean && i18n.language === 'ko') return reason;
  return textOf(textFor(reason) ?? commonFailureKeyOf(reason) ?? otherwise);
}

/** The same for a failed job. `reason` comes from `failureReason`, so it may be a text that the server has written. */
export function jobFailureText(reason: string): string {
  return isUserText(reason) ? reason : failureText(reason);
}

/** Returns what to save and to show about a failed job: a code, or the server's text if the user can read it. */
export function failureReason({ error, failureCode, failureMessageForUser }: FailedJob): string {
  // Our own texts say what to do instead of trying again, and exist in both languages.
  if (failureCode && !canRetry(failureCode)) return failureCode;
  if (failureMessageForUser && isUserText(failureMessageForUser)) return failureMessageForUser;
  return failureCode || error || 'failed';
}

/** Returns true for a sentence in the language of the window, and false for codes and messages of exceptions. */
function isUserText(text: string): boolean {
  if (/[가-힣]/.test(text)) return i18n.language === 'ko';
  return i18n.language === 'en' && /^\p{Lu}.*\s.*[.!?]$/su.test(text);
}

/** Whether repeating the same request can help. */
export function canRetry(reason: string): boolean {
  const text = textFor(reason);
  return !text || !FINAL.includes(text);
}

function textFor(code: string): TextKey | undefined {
  return Object.hasOwn(FAILURES, code) ? FAILURES[code] : undefined;
}
