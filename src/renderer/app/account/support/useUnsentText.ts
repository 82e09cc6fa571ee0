import { useState } from 'react';

/** The texts are only in memory, so that another user doesn't see them: signing in as someone else reloads the window. */
const kept = new Map<string, string>();

/** Keeps what the user has typed while they look something up on another page, for example the version of the program. */
export function useUnsentText<Text extends string = string>(
  field: string,
  initial = '' as Text,
): [text: Text, setText: (text: Text) => void] {
  const [text, setText] = useState((kept.get(field) as Text | undefined) ?? initial);
  const keep = (next: Text) => {
    if (next) kept.set(field, next);
    else kept.delete(field);
    setText(next);
  };
  return [text, keep];
}

export function hasUnsentText(...fields: string[]): boolean {
  return fields.some((field) => kept.has(field));
}
