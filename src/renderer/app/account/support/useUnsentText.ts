import { createStore, useStore } from 'zustand';
import { recordOf } from '../../../../shared/records/looseValues.ts';
import { currentExpectedUserId } from '../../../bridge/index.ts';
import { recall, remember } from '../../../bridge/remembered.ts';

/** On this computer, because many users restart the program while they describe a problem. Each account has its own. */
const keyOf = () => `tarvexbrd.support-texts.${currentExpectedUserId()}`;

/** Read only once: this module is loaded after the sign-in, and signing in as another user reloads the window. */
const kept = createStore<Readonly<Record<string, string>>>(() => {
  return recordOf(recall(keyOf())) as Readonly<Record<string, string>>;
});
kept.subscribe((texts) => remember(keyOf(), texts));

/** Keeps what the user has typed while they look something up on another page, for example the version of the program. */
export function useUnsentText<Text extends string = string>(
  field: string,
  initial = '' as Text,
): [text: Text, setText: (text: Text) => void] {
  const text = useStore(kept, (texts) => texts[field] as Text | undefined);
  return [text ?? initial, (next) => kept.setState({ [field]: next })];
}

/**
 * Call it with the texts as they were typed. If the user has left the form and opened it again while they were sent, it
 * becomes empty too, unless the user has changed it. Returns false in that case.
 */
export function removeSentText(sent: Readonly<Record<string, string>>): boolean {
  const isUnchanged = Object.entries(sent).every(([field, text]) => kept.getState()[field] === text);
  if (isUnchanged) kept.setState(Object.fromEntries(Object.keys(sent).map((field) => [field, ''])));
  return isUnchanged;
}

export function hasUnsentText(...fields: string[]): boolean {
  return fields.some((field) => kept.getState()[field]);
}
