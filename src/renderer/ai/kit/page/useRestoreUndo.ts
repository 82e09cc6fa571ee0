import { useEffect } from 'react';
import { undoOrRedo } from '../../../board/keyboard/shortcuts.ts';
import { WRITTEN_IN } from '../../retouch/useSettingsHistory.ts';
import { undoRestore } from './toolState.ts';

/** With Ctrl+Z, the user gets back the work that was replaced by the settings of a result. */
export function useRestoreUndo(toolId: string): void {
  useEffect(() => {
    const press = (event: KeyboardEvent) => {
      const isTyping = event.target instanceof Element && event.target.closest(WRITTEN_IN);
      if (isTyping || event.isComposing || undoOrRedo(event) !== 'undo') return;
      // The editors of the page undo their own changes first, because those are newer. They mark the event as handled.
      setTimeout(() => {
        if (!event.defaultPrevented) undoRestore(toolId);
      });
    };
    addEventListener('keydown', press, { capture: true });
    return () => removeEventListener('keydown', press, { capture: true });
  }, [toolId]);
}
