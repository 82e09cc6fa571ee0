import { textOf } from '../../../locales/index.ts';
import { addToast } from '../../../ui/index.ts';

/** Call it when a preset or an earlier prompt has replaced the text that the user has typed, which would otherwise be lost. */
export function offerReplacedText(text: string, restore: () => void): void {
  if (!text.trim()) return;
  addToast({
    message: textOf('aiTools:presets.promptReplaced'),
    actions: [{ label: textOf('common:actions.undo'), onClick: restore }],
    replaceKey: 'prompt-replaced',
  });
}
