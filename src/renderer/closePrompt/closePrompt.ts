/**
 * Lets the user close a window whose board page no longer responds. This page has no bridge: each button navigates to
 * an address that the window intercepts.
 */
import { PROMPT_INTENT_ORIGIN } from '../../shared/constants/promptIntents.ts';
import { PROMPT_BUTTONS, promptContent } from './promptContent.ts';

const content = promptContent(new URLSearchParams(location.search));
document.documentElement.lang = content.language;
document.documentElement.dataset.theme = content.theme;
element('title').textContent = content.title;
element('team').textContent = content.team;
element('team').hidden = content.team === null;

for (const id of PROMPT_BUTTONS) {
  const button = element(id);
  const label = content.labels[id];
  button.hidden = label === undefined;
  button.textContent = label ?? '';
  button.classList.toggle('primary', id === content.primary);
  button.addEventListener('click', () => location.assign(`${PROMPT_INTENT_ORIGIN}/${id}`));
}
element(content.primary).focus();

function element(id: string): HTMLElement {
  const found = document.getElementById(id);
  if (!found) throw new Error(`The prompt has no element "${id}"`);
  return found;
}
