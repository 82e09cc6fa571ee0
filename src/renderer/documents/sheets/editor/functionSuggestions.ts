/**
 * Accepts a suggested function only for the text that it was suggested for. The editor updates its list 300 ms after
 * the last key. If somebody types "=B2*C2" and presses Tab at once, the list still belongs to "C", and the formula
 * would become "=B2*COUPDAYBS(".
 */
import { IDescriptionService, IEditorService, IShortcutService, KeyCode } from '@univerjs/preset-sheets-core';
import type { Injector } from '@univerjs/presets';

const SUGGESTION_KEYS = 'sheet.formula-embedding-editor.search_function.';

export function refuseOutdatedSuggestions(injector: Injector): void {
  const editors = injector.get(IEditorService);
  const descriptions = injector.get(IDescriptionService);
  const shortcuts = injector.get(IShortcutService);
  const typedText = () => editors.getFocusEditor()?.getDocumentData().body?.dataStream;
  let searchedText: string | undefined;

  // The editor searches functions only for this list. It has no event for that.
  const search = descriptions.getSearchListByNameFirstLetter.bind(descriptions);
  descriptions.getSearchListByNameFirstLetter = (name) => {
    searchedText = typedText();
    return search(name);
  };

  const register = shortcuts.registerShortcut.bind(shortcuts);
  shortcuts.registerShortcut = (shortcut) => {
    const accepts = shortcut.binding === KeyCode.TAB || shortcut.binding === KeyCode.ENTER;
    if (!accepts || !shortcut.id.startsWith(SUGGESTION_KEYS)) return register(shortcut);
    // Otherwise, the key finishes the cell, as it does without a list.
    return register({ ...shortcut, preconditions: () => typedText() === searchedText });
  };
}
