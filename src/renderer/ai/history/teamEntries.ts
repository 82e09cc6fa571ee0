import type { HistoryEntry } from '../../../shared/history/historyEntry.ts';
import { readHistoryNameFields } from '../../../shared/history/historyFields.ts';
import type { TeamHistoryDetailItem } from '../../../shared/history/teamHistory.ts';
import { textOf } from '../../../shared/records/looseValues.ts';

/** Converts a team entry to the format of the account's own entries, so that the same tiles can show it. */
export function entryOfTeam({ recipe, result, ...item }: TeamHistoryDetailItem): HistoryEntry {
  return {
    id: item.historyId,
    type: item.type,
    status: item.status,
    createdAt: item.createdAt,
    userId: item.actorUserId,
    boardId: item.boardId,
    displayLabel: item.displayLabel,
    resultAssetId: result?.assetId ?? null,
    resultMime: result?.mimeType ?? null,
    previewAssetId: textOf(recipe?.thumbnailAssetId) || null,
    sourceAssetId: textOf(recipe?.sourceAssetId) || null,
    engineId: textOf(recipe?.model) || null,
    // Models are converted by the id of their job.
    apiGenerationId: textOf(recipe?.jobId) || null,
    prompt: textOf(recipe?.prompt) || null,
    options: recipe ?? {},
    ...readHistoryNameFields({ options: recipe }),
    connectedNodes: [],
    edges: [],
    hasLocalHistory: true,
    adminNote: '',
    isFavorite: false,
  };
}
