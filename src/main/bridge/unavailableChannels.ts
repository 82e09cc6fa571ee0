import type { Calls } from '../../shared/channels/index.ts';
import type { AppChannels } from './channels.ts';

/** Channels whose types say that nobody serves them yet. */
export type UnbuiltChannel = {
  [Name in keyof Calls]: [Calls[Name]['answer']] extends [never] ? Name : never;
}[keyof Calls];

/** A refusal, so that a page never waits for nothing. */
export function answerUnavailable(channels: AppChannels, area: string, names: readonly UnbuiltChannel[]): void {
  const refusal = Object.freeze({ ok: false, success: false, error: `${area}_unavailable` });
  for (const name of names) channels.handle(name, () => refusal as never);
}
