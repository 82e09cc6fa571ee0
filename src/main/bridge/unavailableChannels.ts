import type { Calls } from '../../shared/channels/index.ts';
import type { AppChannels } from './channels.ts';

/** Channels whose types say that nobody serves them yet. */
export type UnbuiltChannel = {
  [Name in keyof Calls]: [Calls[Name]['answer']] extends [never] ? Name : never;
}[keyof Calls];

export function answerUnavailable(channels: AppChannels, area: string, names: readonly UnbuiltChannel[]): void {
  for (const name of names) channels.handle(name, () => unavailableAnswer(area) as never);
}

/** A refusal, so that a page never waits for nothing. */
export function unavailableAnswer(area: string) {
  return { ok: false, success: false, error: `${area}_unavailable` };
}
