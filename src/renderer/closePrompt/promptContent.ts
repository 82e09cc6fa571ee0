import type { CloseBlockedSituation } from '../../shared/constants/closeBlockedSituations.ts';
import {
  CLOSE_CHOICE_LABELS,
  CLOSE_SITUATION_TITLES,
  type PromptLanguage,
  type PromptText,
  promptLanguage,
  RECOVERY_PROMPTS,
  UNSENT_TEAM_CHANGES,
} from '../../shared/constants/closePromptTexts.ts';

export const PROMPT_BUTTONS = ['force', 'restart', 'wait'] as const;
export type PromptButton = (typeof PROMPT_BUTTONS)[number];

export interface PromptContent {
  language: PromptLanguage;
  theme: 'light' | 'dark';
  title: string;
  /** The warning about unsynced edits on a team board, or null. */
  team: string | null;
  /** Buttons without a label are hidden. */
  labels: Partial<Record<PromptButton, string>>;
  primary: PromptButton;
}

type Labels = Partial<Record<PromptButton, PromptText>>;

const CLOSE_LABELS: Labels = {
  wait: CLOSE_CHOICE_LABELS.retry,
  force: CLOSE_CHOICE_LABELS['emergency-exit'],
  restart: CLOSE_CHOICE_LABELS['emergency-restart'],
};

const RECOVERY: Readonly<Record<string, { title: PromptText; labels: Labels; primary: PromptButton }>> = {
  hang: {
    title: RECOVERY_PROMPTS.hang.title,
    labels: { wait: RECOVERY_PROMPTS.hang.labels.wait, restart: RECOVERY_PROMPTS.hang.labels.reload },
    primary: 'wait',
  },
  reloaded: {
    title: RECOVERY_PROMPTS.reloaded.title,
    labels: { wait: RECOVERY_PROMPTS.reloaded.labels.ok },
    primary: 'wait',
  },
  failed: {
    title: RECOVERY_PROMPTS.failed.title,
    labels: { force: RECOVERY_PROMPTS.failed.labels.exit, restart: RECOVERY_PROMPTS.failed.labels.restart },
    primary: 'restart',
  },
};

const DETAIL = /^[A-Za-z0-9_-]{1,40}$/;

/** Returns the texts and buttons of the prompt, from the query string of its window. */
export function promptContent(query: URLSearchParams): PromptContent {
  const language = promptLanguage(query.get('locale'));
  const mode = query.get('mode') ?? '';
  const recovery = Object.hasOwn(RECOVERY, mode) ? RECOVERY[mode] : undefined;
  const canRetry = query.get('retry') !== '0';
  const { wait: _, ...labelsWithoutRetry } = CLOSE_LABELS;
  const { title, labels, primary } = recovery ?? {
    title: CLOSE_SITUATION_TITLES[situationOf(query.get('situation'))],
    labels: canRetry ? CLOSE_LABELS : labelsWithoutRetry,
    primary: canRetry ? ('wait' as const) : ('force' as const),
  };
  const detail = query.get('detail') ?? '';
  return {
    language,
    theme: query.get('theme') === 'light' ? 'light' : 'dark',
    title: recovery && DETAIL.test(detail) ? `${title[language]} (${detail})` : title[language],
    team: query.get('team') === '1' ? UNSENT_TEAM_CHANGES[language] : null,
    labels: Object.fromEntries(Object.entries(labels).map(([button, text]) => [button, text[language]])),
    primary,
  };
}

function situationOf(name: string | null): CloseBlockedSituation {
  const worded = name !== null && Object.hasOwn(CLOSE_SITUATION_TITLES, name);
  return worded ? (name as CloseBlockedSituation) : 'savePending';
}
