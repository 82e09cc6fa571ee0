import { useEffect } from 'react';
import { TEXT_FIELD } from '../../../board/keyboard/isEditableTarget.ts';
import { undoOrRedo } from '../../../board/keyboard/shortcuts.ts';
import { redoRestore, undoRestore } from './toolState.ts';

/** With Ctrl+Z, the user gets back the work that was replaced by the settings of a result, and can redo that. */
export function useRestoreUndo(toolId: string): void {
  useEffect(() => {
    const press = (event: KeyboardEvent) => {
      const isTyping = event.target instanceof Element && event.target.closest(TEXT_FIELD);
      const step = undoOrRedo(event);
      if (isTyping || event.isComposing || !step) return;
      // The editors of the page undo their own changes first, because those are newer. They mark the event as handled.
      setTimeout(() => {
        if (!event.defaultPrevented) (step === 'undo' ? undoRestore : redoRestore)(toolId);
      });
    };
    addEventListener('keydown', press, { capture: true });
    return () => removeEventListener('keydown', press, { capture: true });
  }, [toolId]);
}
