/** Error messages for AI jobs that were rejected or failed. They tell the user what to do. */
import { i18n, type TextKey, textOf } from '../../locales/index.ts';

const TEXTS: readonly (readonly [codes: RegExp, text: TextKey])[] = [
  [/ai_request_never_sent/, 'activity:failures.neverSent'],
  [/video_engine_unavailable/, 'video:validation.engineUnavailable'],
  [/quota|credit|insufficient|billing|402/i, 'activity:failures.quota'],
  [
    /write.lease|fetch.failed|fetch_unavailable|network|offline|timeout|timed out|not_configured|server_required/i,
    'activity:failures.offline',
  ],
  [/image_shape_unsupported|aspect_mismatch/, 'activity:failures.shape'],
  [/input_too_large|bytes_invalid/, 'activity:failures.tooLarge'],
  [/(^|_)(source|asset|mask)(_|$)/i, 'activity:failures.source'],
  [/safety|policy|moderat|blocked|prohibited/i, 'activity:failures.refused'],
  [/prompt/i, 'activity:failures.prompt'],
  [/read_only/i, 'activity:failures.readOnly'],
  [/account|not_authenticated|session/i, 'activity:failures.account'],
];

/** The server sends some messages in Korean. They are only shown if the window is in Korean. */
export function failureText(reason: string, otherwise: TextKey = 'activity:failures.unknown'): string {
  const isKorean = /[가-힣]/.test(reason);
  if (isKorean && i18n.language === 'ko') return reason;
  const [, text] = TEXTS.find(([codes]) => codes.test(reason)) ?? [];
  return textOf(text ?? otherwise);
}
