/** Persists the picture and the settings of a tool page on this computer, so that they survive a restart. */
import { useEffect, useRef } from 'react';
import type { PlainRecord } from '../../../../shared/board/model.ts';
import { recordOf, textOf } from '../../../../shared/records/looseValues.ts';
import { createDrafts } from '../../../platform/drafts/drafts.ts';
import { useDebouncedSave } from '../../../platform/drafts/useDebouncedSave.ts';
import { fillToolState, type ToolState } from './toolState.ts';

const SAVE_DELAY_MS = 600;
const drafts = createDrafts('ai-tool');

export function useToolDraft(toolId: string, { source, settings }: ToolState, isEnabled: boolean): void {
  const draft = useRef(drafts.of(toolId)).current;
  const isEmpty = !source && Object.keys(settings).length === 0;
  const wasFilled = useRef(false);
  const scheduleSave = useDebouncedSave(toolId, SAVE_DELAY_MS);
  wasFilled.current ||= !isEmpty;

  // biome-ignore lint/correctness/useExhaustiveDependencies: must only run when the page opens. Later, an empty page means that the user has removed everything.
  useEffect(() => {
    if (isEnabled && isEmpty) void draft.read().then((saved) => fillToolState(toolId, readDraft(saved)));
  }, []);

  useEffect(() => {
    if (!isEnabled || !wasFilled.current) return;
    scheduleSave(() => (isEmpty ? draft.remove() : draft.write({ source, settings })));
  }, [draft, source, settings, isEmpty, isEnabled, scheduleSave]);
}

function readDraft(saved: unknown): Pick<ToolState, 'source' | 'settings'> {
  const { source, settings } = recordOf(saved);
  const { assetId, name, boardId, nodeId } = recordOf(source);
  const picture = { name: textOf(name), boardId: textOf(boardId) || null, nodeId: textOf(nodeId) || null };
  return {
    source: textOf(assetId) ? { assetId: textOf(assetId), ...picture } : null,
    settings: recordOf(settings) as PlainRecord,
  };
}
