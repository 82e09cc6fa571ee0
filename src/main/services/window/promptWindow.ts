/**
 * The small sandboxed window for all questions about an unresponsive window. It has no bridge: its page answers by
 * navigating to an invalid URL, which this module intercepts.
 */
import type { AppWindow, Off, Windows } from '../../../desktop/contract.ts';
import { closeBlockedSituationFor } from '../../../shared/constants/closeBlockedSituations.ts';
import { PAGE_FILES } from '../../../shared/constants/pageFiles.ts';
import { PROMPT_INTENT_ORIGIN } from '../../../shared/constants/promptIntents.ts';
import { markSelfManagedNavigation } from '../../security/windowNavigationGuard.ts';

import type { CloseRecoveryChoice, RendererRecoveryMode } from './messageBoxes.ts';

/**
 * Starts hidden and is shown on `ready-to-show`, so that no half-drawn window appears.
 * `askInPromptWindow` adds the parent.
 */
const PROMPT_WINDOW = {
  title: 'Tarvexbrd',
  width: 520,
  height: 200,
  frame: false,
  transparent: true,
  backgroundColor: '#00000000',
  show: false,
  resizable: false,
  minimizable: false,
  maximizable: false,
  skipTaskbar: true,
  modal: true,
  partition: 'close-recovery',
} as const;

/** Maps the buttons of the page to answers. Going back has no button: the user presses Escape or closes the prompt. */
export const CLOSE_RECOVERY_CHOICES: Readonly<Record<string, CloseRecoveryChoice>> = Object.freeze({
  cancel: 'cancel',
  wait: 'retry',
  force: 'emergency-exit',
  restart: 'emergency-restart',
});

/**
 * The order of the buttons in the system dialog, which reports its answer as an index into this
 * order.
 */
export const NATIVE_CLOSE_RECOVERY_CHOICE_ORDER = Object.freeze<CloseRecoveryChoice[]>([
  'retry',
  'emergency-exit',
  'emergency-restart',
  'cancel',
]);

/**
 * `intents` maps button ids of the prompt page to answers, and `choices` lists the same answers in
 * the button order of the system dialog. An id can mean different things: `restart` answers
 * "reload" for a hang but "restart" after repeated crashes.
 */
export const RENDERER_RECOVERY_MODES = Object.freeze({
  hang: { intents: { wait: 'wait', restart: 'reload' }, choices: ['wait', 'reload'] },
  reloaded: { intents: { wait: 'ok' }, choices: ['ok'] },
  failed: { intents: { restart: 'restart', force: 'exit' }, choices: ['restart', 'exit'] },
} as const satisfies Record<RendererRecoveryMode, { intents: Record<string, string>; choices: readonly string[] }>);

/**
 * Limits what reaches the page's query to 1 to 40 ASCII letters, digits, "_" and "-". For example,
 * `render_gone_crashed` passes with 19 characters; a detail that doesn't match is left out.
 */
const DETAIL = /^[A-Za-z0-9_-]{1,40}$/;
const UNSENT_TEAM_EDITS_CODE = 'close_collaboration_sync_pending';

interface Prompt {
  windows: Windows;
  window: AppWindow;
  signal: AbortSignal;
  locale?: string;
  theme?: string;
}

/** Returns the index of the clicked button. */
type NativeBox<Input> = (input: Input) => Promise<number>;

/**
 * Without "retry" the indexes shift: "cancel" moves from 3 to 2. The dialog and the code that
 * decodes its answer must therefore use the same filtered list.
 */
export function closeRecoveryChoicesFor(canRetry: boolean): readonly CloseRecoveryChoice[] {
  return NATIVE_CLOSE_RECOVERY_CHOICE_ORDER.filter((choice) => canRetry || choice !== 'retry');
}

/**
 * Resolves to "cancel" if the question is dismissed or withdrawn, so callers need no separate case
 * for that.
 */
export function showCloseRecoveryDialog({
  code,
  canRetry = true,
  unconfirmedTeamChanges = false,
  showNativeMessageBox,
  ...prompt
}: Prompt & {
  code: string;
  canRetry?: boolean;
  unconfirmedTeamChanges?: boolean;
  showNativeMessageBox?: NativeBox<{
    window: AppWindow;
    code: string;
    situation: ReturnType<typeof closeBlockedSituationFor>;
    locale: string;
    signal: AbortSignal;
    choices: readonly CloseRecoveryChoice[];
    team: boolean;
  }>;
}): Promise<CloseRecoveryChoice> {
  const { window, signal, locale = 'en' } = prompt;
  const situation = closeBlockedSituationFor(code);
  // This code alone implies unsent team edits, even if the caller did not set the flag.
  const team = unconfirmedTeamChanges || code === UNSENT_TEAM_EDITS_CODE;
  const choices = closeRecoveryChoicesFor(canRetry);
  return askInPromptWindow<CloseRecoveryChoice>({
    ...prompt,
    query: { situation, retry: canRetry ? '1' : '0', team: team ? '1' : '0' },
    intents: CLOSE_RECOVERY_CHOICES,
    choices,
    showNativeMessageBox:
      showNativeMessageBox && (() => showNativeMessageBox({ window, code, situation, locale, signal, choices, team })),
  });
}

export function showRendererRecoveryDialog({
  mode,
  team = false,
  detail = '',
  showNativeMessageBox,
  ...prompt
}: Prompt & {
  mode: string;
  team?: boolean;
  detail?: string;
  showNativeMessageBox?: NativeBox<{
    window: AppWindow;
    mode: RendererRecoveryMode;
    locale: string;
    signal: AbortSignal;
    choices: readonly string[];
    team: boolean;
  }>;
}): Promise<string> {
  // An unknown mode opens no window. `hasOwn` also rejects inherited names such as "toString",
  // which a plain lookup would find.
  if (!Object.hasOwn(RENDERER_RECOVERY_MODES, mode)) return Promise.resolve('cancel');
  const known = mode as RendererRecoveryMode;
  const { window, signal, locale = 'en' } = prompt;
  const { intents, choices } = RENDERER_RECOVERY_MODES[known];
  return askInPromptWindow<string>({
    ...prompt,
    query: { mode, team: team ? '1' : '0', ...(DETAIL.test(detail) && { detail }) },
    intents,
    choices,
    showNativeMessageBox:
      showNativeMessageBox && (() => showNativeMessageBox({ window, mode: known, locale, signal, choices, team })),
  });
}

/**
 * `choices` must have the order of the system dialog's buttons, because the pressed index is
 * looked up in it.
 */
interface Question<Choice extends string> extends Prompt {
  query: Record<string, string>;
  intents: Readonly<Record<string, Choice>>;
  choices: readonly Choice[];
  showNativeMessageBox?: (() => Promise<number>) | undefined;
}

/**
 * Opens the prompt and waits for the first of several endings: a button, Escape, an abort, a
 * closed parent or a lost prompt. They all end in `settle`. If the page can't be loaded,
 * `failOver` asks the same question in a system dialog.
 */
function askInPromptWindow<Choice extends string>(question: Question<Choice>): Promise<Choice | 'cancel'> {
  const { windows, window: parent, signal, locale = 'en', theme } = question;
  // A signal that is already aborted fires no further `abort` event, so the listener below would
  // miss it.
  if (signal.aborted || parent.destroyed) return Promise.resolve('cancel');
  return new Promise((resolve) => {
    const prompt = windows.create({ ...PROMPT_WINDOW, parent });
    let settled = false;
    let nativeBoxOpen = false;

    // The first answer wins. `settled` is set before the prompt is destroyed, because destroying
    // it can report `closed` and lead back here. An abort overrides the given answer.
    const settle = (answer: Choice | 'cancel'): void => {
      if (settled) return;
      settled = true;
      for (const off of listeners) off();
      if (!prompt.destroyed) prompt.destroy();
      resolve(signal.aborted ? 'cancel' : answer);
    };
    const cancel = (): void => settle('cancel');
    /** Ignore that the prompt has closed if the system dialog has replaced it. */
    const cancelUnlessReplaced = (): void => {
      if (!nativeBoxOpen) cancel();
    };

    const failOver = async (): Promise<void> => {
      // A failed load can arrive twice, as `did-fail-load` and as the rejected `load` promise. The
      // second call must not open another dialog.
      if (settled || nativeBoxOpen) return;
      if (!question.showNativeMessageBox || signal.aborted || parent.destroyed) return cancel();
      // Must be set before the prompt is destroyed. Otherwise its `closed` event would settle the
      // question as "cancel" before the system dialog is answered.
      nativeBoxOpen = true;
      prompt.destroy();
      // A failed dialog gives -1, which is no index of `choices` and so becomes "cancel". The same
      // happens to an index after the last button, such as 2 with two choices.
      const pressed = await question.showNativeMessageBox().catch(() => -1);
      settle(question.choices[pressed] ?? 'cancel');
    };

    markSelfManagedNavigation(prompt.page);
    signal.addEventListener('abort', cancel, { once: true });
    // `settle` goes through this list, so nothing may call it before the list is complete. The
    // entries remove the listeners from the parent and the signal, which can outlive the prompt.
    const listeners: Off[] = [
      () => signal.removeEventListener('abort', cancel),
      parent.once('closed', cancel),
      prompt.once('closed', cancelUnlessReplaced),
      prompt.page.once('gone', cancelUnlessReplaced),
      prompt.once('ready-to-show', () => {
        if (!settled) prompt.show();
      }),
      prompt.page.on('will-redirect', (request) => request.prevent()),
      prompt.page.on('will-navigate', (request) => {
        // Blocked before the URL is examined, so the prompt stays on its page whatever the URL is.
        // Only an exact match answers: the path `/wait` gives "retry" in a close prompt and "ok"
        // in a reload notice. Any other URL leaves the question open.
        request.prevent();
        const button = Object.keys(question.intents).find((id) => request.url === `${PROMPT_INTENT_ORIGIN}/${id}`);
        if (button) settle(question.intents[button] as Choice);
      }),
      prompt.page.on('key-down', ({ key }) => {
        if (key === 'Escape') cancel();
      }),
      prompt.page.once('did-fail-load', () => void failOver()),
    ];
    prompt.page
      .load(PAGE_FILES.closePrompt, { locale, theme: theme === 'light' ? 'light' : 'dark', ...question.query })
      .catch(failOver);
  });
}
