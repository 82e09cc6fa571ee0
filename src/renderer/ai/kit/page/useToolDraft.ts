/** Persists the picture and the settings of a tool page on this computer, so that they survive a restart. */
import { useEffect, useState } from 'react';
import type { PlainRecord } from '../../../../shared/board/model.ts';
import { isRecord, recordOf, textOf } from '../../../../shared/records/looseValues.ts';
import { turnsOf } from '../../../board/nodes/picture/pictureOf.ts';
import { createDrafts, type Draft } from '../../../platform/drafts/drafts.ts';
import { useDebouncedSave } from '../../../platform/drafts/useDebouncedSave.ts';
import type { SourcePicture } from '../source/sourcePicture.ts';
import { fillToolState, type SavedToolState, type ToolState, unfinishedWork } from './toolState.ts';

const SAVE_DELAY_MS = 600;
const NO_SETTINGS = {};
const toolDrafts = createDrafts('ai-tool');
/** The tools whose draft was read. Until then, it must not be overwritten. */
const readTools = new Set<string>();

export const draftOfTool = (toolId: string): Draft => toolDrafts.of(toolId);

/** Brings back the work of the last session, unless this has already happened. */
export async function readToolDraft(toolId: string, draft = draftOfTool(toolId)): Promise<void> {
  if (readTools.has(toolId)) return;
  const saved = await draft.read();
  if (!readTools.has(toolId)) fillToolState(toolId, readDraft(saved));
  readTools.add(toolId);
}

/** `draft` must stay the same between renders. Null if the page persists its settings itself. */
export function useToolDraft(toolId: string, state: ToolState, draft: Draft | null): void {
  const work = unfinishedWork(state);
  const { source, settings, pictureSettings = NO_SETTINGS } = work;
  // The user has changed a reopened result. The work that it has replaced is still unfinished.
  const replaced = work.replaced && unfinishedWork(work.replaced);
  const [isRead, setRead] = useState(readTools.has(toolId));
  const scheduleSave = useDebouncedSave(toolId, SAVE_DELAY_MS);
  const isEmpty = !source && !replaced && [settings, pictureSettings].every((each) => Object.keys(each).length === 0);

  useEffect(() => {
    if (!draft || isRead) return;
    void readToolDraft(toolId, draft).then(() => setRead(true));
  }, [draft, toolId, isRead]);

  useEffect(() => {
    if (draft && isRead)
      scheduleSave(() => {
        const earlier = replaced && contentOf(replaced);
        return isEmpty ? draft.remove() : draft.write({ source, settings, pictureSettings, replaced: earlier });
      });
  }, [draft, source, settings, pictureSettings, replaced, isEmpty, isRead, scheduleSave]);
}

const contentOf = ({ source, settings, pictureSettings }: ToolState) => ({ source, settings, pictureSettings });

function readDraft(saved: unknown): SavedToolState {
  const { replaced } = recordOf(saved);
  return { ...readWork(saved), ...(isRecord(replaced) && { replaced: { ...readWork(replaced), shown: null } }) };
}

function readWork(saved: unknown): SavedToolState {
  const { source, settings, pictureSettings } = recordOf(saved);
  return {
    source: readSource(source),
    settings: recordOf(settings) as PlainRecord,
    pictureSettings: recordOf(pictureSettings) as Record<string, PlainRecord>,
  };
}

function readSource(saved: unknown): SourcePicture | null {
  const { assetId, name, boardId, nodeId, photo, madeFrom } = recordOf(saved);
  if (!textOf(assetId)) return null;
  const { tool, source } = recordOf(madeFrom);
  const earlier = readSource(source);
  return {
    assetId: textOf(assetId),
    name: textOf(name),
    boardId: textOf(boardId) || null,
    nodeId: textOf(nodeId) || null,
    ...readPhoto(photo),
    ...(earlier && { madeFrom: { tool: textOf(tool), source: earlier } }),
  };
}

export function readPhoto(saved: unknown): Pick<SourcePicture, 'photo'> {
  const { assetId, turns } = recordOf(saved);
  return textOf(assetId) ? { photo: { assetId: textOf(assetId), turns: turnsOf(Number(turns) * 90) } } : {};
}
