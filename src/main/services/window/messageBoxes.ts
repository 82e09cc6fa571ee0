/** Native stand-ins of the prompts about a screen in trouble, used when the prompt page cannot be shown. */
import type { AppWindow, Dialogs, MessageBox } from '../../../desktop/contract.ts';

type Texts = Record<'ko' | 'en', string>;

export type CloseRecoveryChoice = 'retry' | 'emergency-exit' | 'emergency-restart' | 'cancel';
export type RendererRecoveryMode = 'hang' | 'reloaded' | 'failed';

const CLOSE_RECOVERY_CHOICE_ORDER: readonly CloseRecoveryChoice[] = [
  'retry',
  'emergency-exit',
  'emergency-restart',
  'cancel',
];

const CLOSE_RECOVERY_LABELS: Record<CloseRecoveryChoice, Texts> = {
  retry: { ko: '기다리기', en: 'Wait and try again' },
  'emergency-exit': { ko: '그래도 닫기', en: 'Close anyway' },
  'emergency-restart': { ko: '닫고 다시 열기', en: 'Close and reopen' },
  cancel: { ko: '돌아가기', en: 'Go back' },
};

const SITUATION_TITLES = {
  savePending: { ko: '저장 확인이 아직 끝나지 않았어요', en: 'The save check has not finished yet' },
  rendererUnresponsive: { ko: '화면이 응답하지 않아요', en: 'The screen is not responding' },
  collaborationSyncPending: {
    ko: '팀 보드 변경을 아직 보내는 중이에요',
    en: 'Team board changes are still being sent',
  },
  imagePreparationPending: {
    ko: '이미지 저장 준비가 아직 끝나지 않았어요',
    en: 'Image save preparation has not finished yet',
  },
  unsavableChanges: {
    ko: '이 버전으로 저장할 수 없는 변경이 있어요',
    en: 'There are changes this version cannot save',
  },
  boardNotLoaded: { ko: '보드 내용을 아직 불러오지 못했어요', en: "This board's content has not arrived yet" },
  localWriteFailed: { ko: '이 PC에 저장하지 못했어요', en: 'Your work could not be saved on this computer' },
  accountChanged: { ko: '계정이 바뀌었어요', en: 'The account changed' },
  leaseWritePending: { ko: '보드 저장이 아직 진행 중이에요', en: 'A board save is still running' },
  leaseHandoffFailed: { ko: '저장 잠금 정보를 기록하지 못했어요', en: 'The save-lock note could not be written' },
} as const satisfies Record<string, Texts>;

const RENDERER_RECOVERY_BOXES: Record<RendererRecoveryMode, { message: Texts; labels: Record<string, Texts> }> = {
  hang: {
    message: { ko: '화면이 응답하지 않아요', en: 'The screen is not responding' },
    labels: { wait: { ko: '기다리기', en: 'Wait' }, reload: { ko: '다시 불러오기', en: 'Reload' } },
  },
  reloaded: {
    message: { ko: '화면에 문제가 생겨 다시 불러왔어요', en: 'The screen had a problem and was reloaded' },
    labels: { ok: { ko: '확인', en: 'OK' } },
  },
  failed: {
    message: { ko: '화면을 다시 불러오지 못했어요', en: 'The screen could not be reloaded' },
    labels: { restart: { ko: '닫고 다시 열기', en: 'Close and reopen' }, exit: { ko: '닫기', en: 'Close' } },
  },
};

const UNSENT_TEAM_CHANGES: Texts = {
  ko: '보내지 못한 팀 보드 변경은 사라질 수 있어요.',
  en: 'Team board changes that were not sent can be lost.',
};

interface RecoveryBox {
  window?: AppWindow | null;
  locale?: string;
  signal?: AbortSignal;
  /** Team board edits wait that the server has not confirmed. */
  team?: boolean;
}

export function languageOf(locale: string): 'ko' | 'en' {
  return locale.toLowerCase().startsWith('ko') ? 'ko' : 'en';
}

export function showCloseRecoveryMessageBox(
  dialogs: Dialogs,
  input: RecoveryBox & { situation?: string; choices?: readonly CloseRecoveryChoice[] },
): Promise<number> {
  const { situation = 'savePending', choices = CLOSE_RECOVERY_CHOICE_ORDER } = input;
  const language = languageOf(input.locale ?? 'en');
  const title = Object.hasOwn(SITUATION_TITLES, situation)
    ? SITUATION_TITLES[situation as keyof typeof SITUATION_TITLES]
    : SITUATION_TITLES.savePending;
  return dialogs.message({
    ...recoveryBox(input, language),
    message: title[language],
    buttons: choices.map((choice) => CLOSE_RECOVERY_LABELS[choice][language]),
    cancelId: Math.max(0, choices.indexOf('cancel')),
  });
}

/** Escape leaves a dead page as it is: it answers a position past the last button, which callers read as "cancel". */
export function showRendererRecoveryMessageBox(
  dialogs: Dialogs,
  input: RecoveryBox & { mode: string; choices: readonly string[] },
): Promise<number> {
  const mode = Object.hasOwn(RENDERER_RECOVERY_BOXES, input.mode) ? (input.mode as RendererRecoveryMode) : 'hang';
  const { message, labels } = RENDERER_RECOVERY_BOXES[mode];
  const language = languageOf(input.locale ?? 'en');
  return dialogs.message({
    ...recoveryBox(input, language),
    message: message[language],
    buttons: input.choices.map((choice) => labels[choice]?.[language] ?? choice),
    cancelId: mode === 'failed' ? input.choices.length : 0,
  });
}

function recoveryBox(
  { window, signal, team }: RecoveryBox,
  language: 'ko' | 'en',
): Omit<MessageBox, 'message' | 'buttons'> {
  return {
    type: 'warning',
    title: 'Tarvexbrd',
    defaultId: 0,
    ...(window && { window }),
    ...(signal && { signal }),
    ...(team && { detail: UNSENT_TEAM_CHANGES[language] }),
  };
}
