import { useEffect, useState } from 'react';
import { textOf } from '../../../../shared/records/looseValues.ts';
import { useDebouncedSave } from '../../../platform/drafts/useDebouncedSave.ts';
import { draftOfTool } from '../../kit/page/useToolDraft.ts';
import { changeSettings, generateDock } from '../generateDock.ts';

const SAVE_DELAY_MS = 600;
const DOCK = 'dock';
let isRestored = false;

/**
 * Persists the prompt of the dock, so that a restart or a crash doesn't lose it. Call it before the dock opens: the dock
 * selects its prompt then, so that the next one replaces it.
 */
export function usePromptDraft(): void {
  const [draft] = useState(() => draftOfTool(DOCK));
  const scheduleSave = useDebouncedSave(DOCK, SAVE_DELAY_MS);

  useEffect(() => {
    if (isRestored) return;
    isRestored = true;
    void draft.read().then((saved) => {
      const { prompt } = generateDock.getState().settings;
      if (!prompt) changeSettings({ prompt: textOf(saved) });
    });
  }, [draft]);

  useEffect(
    () =>
      generateDock.subscribe(({ settings: { prompt } }, { settings: before }) => {
        if (prompt !== before.prompt) scheduleSave(() => (prompt ? draft.write(prompt) : draft.remove()));
      }),
    [draft, scheduleSave],
  );
}
