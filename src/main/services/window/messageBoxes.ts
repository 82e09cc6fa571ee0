/** System dialogs that replace the prompts about an unresponsive window if the prompt page can't be shown. */
import type { AppWindow, Dialogs, MessageBox } from '../../../desktop/contract.ts';
import type { CloseBlockedSituation } from '../../../shared/constants/closeBlockedSituations.ts';
import {
  CLOSE_CHOICE_LABELS,
  CLOSE_SITUATION_TITLES,
  type PromptLanguage,
  promptLanguage,
  RECOVERY_PROMPTS,
  UNSENT_TEAM_CHANGES,
} from '../../../shared/constants/closePromptTexts.ts';

export type CloseRecoveryChoice = keyof typeof CLOSE_CHOICE_LABELS;
export type RendererRecoveryMode = keyof typeof RECOVERY_PROMPTS;

interface RecoveryBox {
  window: AppWindow;
  locale: string;
  signal: AbortSignal;
  /** True if a team board has edits that the server has not confirmed. */
  team: boolean;
}

export function showCloseRecoveryMessageBox(
  dialogs: Dialogs,
  input: RecoveryBox & { situation: CloseBlockedSituation; choices: readonly CloseRecoveryChoice[] },
): Promise<number> {
  const language = promptLanguage(input.locale);
  return dialogs.message({
    ...recoveryBox(input, language),
    message: CLOSE_SITUATION_TITLES[input.situation][language],
    buttons: input.choices.map((choice) => CLOSE_CHOICE_LABELS[choice][language]),
    cancelId: Math.max(0, input.choices.indexOf('cancel')),
  });
}

export function showRendererRecoveryMessageBox(
  dialogs: Dialogs,
  input: RecoveryBox & { mode: RendererRecoveryMode; choices: readonly string[] },
): Promise<number> {
  const { title, labels } = RECOVERY_PROMPTS[input.mode];
  const language = promptLanguage(input.locale);
  const words: Readonly<Record<string, Readonly<Record<PromptLanguage, string>>>> = labels;
  return dialogs.message({
    ...recoveryBox(input, language),
    message: title[language],
    buttons: input.choices.map((choice) => words[choice]?.[language] ?? choice),
    // For a crashed page, Escape must not choose a button: an index after the last button means no answer.
    cancelId: input.mode === 'failed' ? input.choices.length : 0,
  });
}

function recoveryBox(
  { window, signal, team }: RecoveryBox,
  language: PromptLanguage,
): Omit<MessageBox, 'message' | 'buttons'> {
  return {
    type: 'warning',
    title: 'Tarvexbrd',
    window,
    signal,
    defaultId: 0,
    ...(team && { detail: UNSENT_TEAM_CHANGES[language] }),
  };
}
