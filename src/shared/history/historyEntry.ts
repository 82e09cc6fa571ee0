/** What one AI generation leaves behind: what was made, from what, how, and where it stands. */
import type { LooseRecord } from '../records/looseValues.ts';

/** Derived from whatever the feature that made the entry filled in; lists and filters work on these alone. */
export interface CanonicalHistoryMetadata {
  historyFeature: string | null;
  imageEditDomain: HistoryDomain | null;
  detailEditVariant: HistoryDomain | null;
  /** The section of the history: "image-edit", "texture", "upscaler", "video" … */
  historySurface: string | null;
  displayLabel: string | null;
  engineLabel: string | null;
  previewAssetId: string | null;
  /** "image", "video" or "model". */
  resultKind: string | null;
  resultMime: string | null;
}

export type HistoryDomain = 'architecture' | 'interior';

/** Names an adjusted render and a focus or extend edit in lists, which come without the options. */
export interface HistoryNameFields {
  adjustRealismVersion?: 1;
  focusExtendMode?: 'focus' | 'extend';
}

/**
 * Lists may leave out the large fields: `prompt`, `sourceImageUrl`, and in the shortest forms more, are absent then,
 * while `options`, `connectedNodes` and `edges` are empty.
 */
export interface HistoryEntry extends Partial<CanonicalHistoryMetadata>, HistoryNameFields {
  id: string;
  type: string;
  status: string;
  /** ISO time in UTC. */
  createdAt: string;
  updatedAt?: string | null;
  /** The board node that shows the result; several entries may name one node. */
  nodeId?: string | null;
  userId?: string | null;
  boardId?: string | null;
  sourceAssetId?: string | null;
  resultAssetId?: string | null;
  sourceNodeId?: string | null;
  engineId?: string | null;
  engineName?: string | null;
  prompt?: string | null;
  options: LooseRecord;
  error?: string | null;
  /** The server's job that made the result. */
  apiGenerationId?: string | null;
  connectedNodes: readonly LooseRecord[];
  edges: readonly LooseRecord[];
  /** False once the entry was removed from the lists. */
  hasLocalHistory: boolean;
  adminNote: string;
  isFavorite: boolean;
  thumbnailUrl?: string | null;
  sourceImageUrl?: string | null;
  /** Videos whose end frame was found again on the server. */
  endAssetId?: string;
}

/** What a writer may leave out gets its default when it is stored. */
export type HistoryEntryDraft = { [Field in keyof HistoryEntry]?: HistoryEntry[Field] | null };

/** Fields of an entry that may change after it was written; all others of a given record are passed over. */
export type HistoryEntryUpdates = Omit<
  HistoryEntryDraft,
  'id' | 'userId' | 'boardId' | 'sourceNodeId' | 'type' | 'createdAt' | 'updatedAt' | 'endAssetId'
>;

/** One entry as the detail view shows it: flat, with a few options in place of all. */
export interface HistoryDisplayEntry extends CanonicalDisplayFields, HistoryNameFields {
  isHistoryDisplayEntry: true;
  id: string | null;
  nodeId: string | null;
  boardId: string | null;
  sourceAssetId: string | null;
  resultAssetId: string | null;
  sourceNodeId: string | null;
  type: string;
  engineId: string | null;
  engineName: string | null;
  status: string | null;
  error: string | null;
  apiGenerationId: string | null;
  thumbnailUrl: string | null;
  sourceImageUrl: string | null;
  createdAt: string | null;
  updatedAt: string | null;
  options: HistoryDisplayOptions;
  /** What the user typed, for the kinds of generation that show it. */
  userPrompt?: string;
  endAssetId?: string;
  taskId?: string;
  providerTaskId?: string;
  modelUrl?: string;
  glbUrl?: string;
  fbxUrl?: string;
  objUrl?: string;
  path?: string;
  format?: string;
  modelFormat?: string;
  thumbnailAssetId?: string;
  resultImageUrl?: string;
  /** The model that ran, its quality and its size. */
  engineModelId?: string;
  engineQuality?: string;
  engineSize?: string;
}

type CanonicalDisplayFields = { [Field in keyof CanonicalHistoryMetadata]: string | null };

export interface HistoryDisplayOptions {
  endAssetId?: string;
  sourceContract?: { endAssetId: string };
  sourceMode?: string;
  directorBoard?: { mode: string };
  taskId?: string;
  providerTaskId?: string;
  modelUrl?: string;
  glbUrl?: string;
  fbxUrl?: string;
  objUrl?: string;
  path?: string;
  modelFormat?: string;
  format?: string;
  thumbnailAssetId?: string;
  renderedImageUrl?: string;
  quadMesh?: boolean;
  providerOutput?: { taskId?: string; providerTaskId?: string; jobId?: string; renderedImageUrl?: string };
}
