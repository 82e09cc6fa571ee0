import { useState } from 'react';

/** In memory, because the window reloads when another user signs in. */
const kept = new Map<string, string>();

/** Keeps what the user has typed while they look something up on another page, for example the version of the program. */
export function useUnsentText(field: string): [text: string, setText: (text: string) => void] {
  const [text, setText] = useState(kept.get(field) ?? '');
  const keep = (next: string) => {
    if (next) kept.set(field, next);
    else kept.delete(field);
    setText(next);
  };
  return [text, keep];
}

export function hasUnsentText(...fields: string[]): boolean {
  return fields.some((field) => kept.has(field));
}
