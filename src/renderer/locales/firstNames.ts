import { textOf } from './index.ts';

/** For messages, which can't show a long list. Returns a text such as "Oak, Ash, Elm, and 4 more". */
export function firstNames(names: readonly string[], maxShown = 3): string {
  const shown = names.slice(0, maxShown).join(', ');
  const count = names.length - maxShown;
  return count > 0 ? textOf('common:list.andMore', { names: shown, count }) : shown;
}
