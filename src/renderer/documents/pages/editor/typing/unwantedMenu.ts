/**
 * Closes the "/" menu when the slash is part of a text such as "600 / 3" or "거실 /방". Otherwise, Enter would replace the
 * text with a block, or do nothing because no block has this name.
 */
import { createExtension } from '@blocknote/core';
import { SuggestionMenu } from '@blocknote/core/extensions';

export const unwantedMenu = createExtension(({ editor }) => ({
  key: 'unwantedMenu',
  mount({ dom, signal }) {
    const onKeyDown = (event: KeyboardEvent) => {
      const menu = editor.getExtension(SuggestionMenu);
      if (!menu?.shown() || event.isComposing) return;
      const { $from } = editor.prosemirrorState.selection;
      if (event.key === ' ' && $from.nodeBefore?.text?.endsWith('/')) menu.closeMenu();
      if (event.key !== 'Enter' || document.querySelector('.bn-suggestion-menu [role=option]')) return;
      menu.closeMenu();
      // The menu still listens and would keep the key from the editor.
      event.preventDefault();
      event.stopImmediatePropagation();
      const view = editor.prosemirrorView;
      view.someProp('handleKeyDown', (handle) => handle(view, event));
    };
    dom.addEventListener('keydown', onKeyDown, { capture: true, signal });
  },
}));
