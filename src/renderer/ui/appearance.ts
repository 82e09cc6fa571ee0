import { createStoredChoice, useStoredChoice } from './storedChoice.ts';

export type Theme = 'dark' | 'light';

const prefersLight = matchMedia('(prefers-color-scheme: light)');

/** index.html reads the same key, so that the theme is set before the first paint. */
export const themeSetting = createStoredChoice<Theme>({
  key: 'sorn.theme',
  values: ['dark', 'light'],
  system: () => (prefersLight.matches ? 'light' : 'dark'),
  watchSystem: (changed) => prefersLight.addEventListener('change', changed),
});

export function useBoardTheme() {
  const { value: theme, choice, choose: setTheme } = useStoredChoice(themeSetting);
  return { theme, choice, setTheme };
}
