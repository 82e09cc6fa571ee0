import { textOf } from '../../../locales/index.ts';
import { addToast } from '../../../ui/index.ts';

/** Call it when a preset has replaced the prompt. Otherwise, a text that the user has typed would be lost. */
export function offerReplacedText(text: string, restore: () => void): void {
  if (!text.trim()) return;
  addToast({
    message: textOf('aiTools:presets.promptReplaced'),
    actions: [{ label: textOf('common:actions.undo'), onClick: restore }],
    replaceKey: 'prompt-replaced',
  });
}
