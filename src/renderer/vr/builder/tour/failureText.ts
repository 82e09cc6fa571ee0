import { i18n } from '../../../locales/index.ts';
import { commonFailureTextOr } from '../../../platform/errors/commonFailures.ts';

const KNOWN = {
  vr_panorama_type_unsupported: 'panoramaType',
  vr_panorama_damaged: 'panoramaDamaged',
  vr_panorama_dimensions_unavailable: 'panoramaDamaged',
  vr_info_image_dimensions_unavailable: 'panoramaDamaged',
  vr_floorplan_dimensions_unavailable: 'panoramaDamaged',
  panorama_file_required: 'emptyFile',
  vr_info_media_file_required: 'emptyFile',
  vr_floorplan_file_required: 'emptyFile',
  vr_audio_file_required: 'emptyFile',
  vr_panorama_file_bytes_unsafe: 'panoramaSize',
  vr_panorama_disk_space_insufficient: 'diskSpace',
  ENOSPC: 'diskSpace',
  EDQUOT: 'diskSpace',
  vr_info_video_file_too_large: 'videoSize',
  vr_floorplan_file_too_large: 'floorplanSize',
  vr_audio_file_too_large: 'audioSize',
  vr_info_image_type_unsupported: 'imageType',
  vr_info_video_type_unsupported: 'videoType',
  vr_floorplan_type_unsupported: 'floorplanType',
  vr_audio_type_unsupported: 'audioType',
  vr_media_pixel_limit_exceeded: 'pixelLimit',
  vr_team_source_asset_size_invalid: 'cloudFileSize',
  vr_team_source_lease_required: 'editedElsewhere',
  vr_personal_source_lease_required: 'editedElsewhere',
  vr_team_source_read_only: 'editedElsewhere',
  vr_personal_source_read_only: 'editedElsewhere',
  vr_team_source_forbidden: 'notMember',
  vr_team_source_not_found: 'notFound',
  vr_personal_source_not_found: 'notFound',
  vr_source_unreachable: 'offline',
  network_unavailable: 'offline',
  auth_session_unavailable: 'offline',
  paid_ai_server_timeout: 'offline',
  vr_project_not_found: 'notFound',
  vr_account_changed: 'accountChanged',
  vr_save_failed: 'unsaved',
  vr_files_left: 'filesLeft',
  vr_publish_already_running: 'publishing',
} as const;

/** Returns the message for the error code of a failed call. */
export function failureText(code: string): string {
  if (Object.hasOwn(KNOWN, code)) return i18n.t(`vrBuilder:failures.${KNOWN[code as keyof typeof KNOWN]}`);
  return commonFailureTextOr(code, i18n.t('vrBuilder:failures.unknown'));
}
