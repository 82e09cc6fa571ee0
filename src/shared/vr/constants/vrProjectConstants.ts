/** The defaults of a new tour for its menu, notice and lead form, and the limits of the form. */
import { deepFreeze } from '../../records/exactRecord.ts';

/** The maximum width of a panorama. */
export const VR_MAX_EQUIRECT_WIDTH = 8192;
export const VR_SCENE_THUMBNAIL_WIDTH = 320;
export const VR_SCENE_THUMBNAIL_HEIGHT = 240;

export const VR_PROJECT_DEFAULT_MENU_ENABLED = true;
export const VR_PROJECT_DEFAULT_MENU_SHOW_TYPE_SELECTOR = true;
export const VR_PROJECT_DEFAULT_MENU_SHOW_SCENE_MENU = true;
export const VR_PROJECT_DEFAULT_NOTICE_ENABLED = false;
export const VR_PROJECT_DEFAULT_NOTICE_TEXT = '';

export const VR_PROJECT_FORM_FIELD_KEYS = deepFreeze(['name', 'phone', 'email', 'message'] as const);
export const VR_PROJECT_FORM_TITLE_MAX_LENGTH = 60;
export const VR_PROJECT_FORM_SUBMIT_LABEL_MAX_LENGTH = 30;
export const VR_PROJECT_FORM_CONSENT_PURPOSE_MAX_LENGTH = 500;
export const VR_PROJECT_FORM_CONSENT_LABEL_MAX_LENGTH = 200;
export const VR_PROJECT_FORM_RETENTION_DAYS_MIN = 1;
export const VR_PROJECT_FORM_RETENTION_DAYS_MAX = 1825;

export const VR_PROJECT_DEFAULT_FORM_CONFIG = deepFreeze({
  enabled: false,
  title: '상담 신청',
  submitLabel: '신청하기',
  fabBackgroundColor: '#3A64CC',
  fabTextColor: '#FFFFFF',
  fields: {
    name: { enabled: true, required: true },
    phone: { enabled: true, required: true },
    email: { enabled: true, required: false },
    message: { enabled: true, required: false },
  },
  reservation: { enabled: false, dateEnabled: true, timeEnabled: true },
  // The author of the tour must state why the data is collected, so there is no default.
  consent: { purposeText: '', label: '개인정보 수집 및 이용에 동의합니다.', retentionDays: 365 },
});
