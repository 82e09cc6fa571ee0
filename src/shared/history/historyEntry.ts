/** A history entry describes one AI generation: its result, its source, its settings and its status. */
import type { ProjectId } from '../ids.ts';
import type { LooseRecord } from '../records/looseValues.ts';

/** Derived from the other fields of the entry. Lists and filters use only these values. */
export interface CanonicalHistoryMetadata {
  historyFeature: string | null;
  imageEditDomain: HistoryDomain | null;
  detailEditVariant: HistoryDomain | null;
  /** The section of the history, such as "image-edit", "texture", "upscaler" or "video". */
  historySurface: string | null;
  displayLabel: string | null;
  engineLabel: string | null;
  previewAssetId: string | null;
  /** "image", "video" or "model". */
  resultKind: string | null;
  resultMime: string | null;
}

export type HistoryDomain = 'architecture' | 'interior';

/** Needed to name Adjust and Focus & Extend results in lists, which are loaded without the options. */
export interface HistoryNameFields {
  adjustRealismVersion?: 1;
  focusExtendMode?: 'focus' | 'extend';
}

/**
 * Lists can omit large fields. `prompt`, `sourceImageUrl` and others are then missing, while `options`,
 * `connectedNodes` and `edges` are empty.
 */
export interface HistoryEntry extends Partial<CanonicalHistoryMetadata>, HistoryNameFields {
  id: string;
  type: string;
  status: string;
  /** An ISO 8601 time in UTC. */
  createdAt: string;
  updatedAt?: string | null;
  /** The board node that shows the result. Several entries can have the same node. */
  nodeId?: string | null;
  userId?: string | null;
  boardId?: ProjectId | null;
  sourceAssetId?: string | null;
  resultAssetId?: string | null;
  sourceNodeId?: string | null;
  engineId?: string | null;
  engineName?: string | null;
  prompt?: string | null;
  options: LooseRecord;
  error?: string | null;
  /** The id of the server job that created the result. */
  apiGenerationId?: string | null;
  connectedNodes: readonly LooseRecord[];
  edges: readonly LooseRecord[];
  /** False if the entry was removed from the lists. */
  hasLocalHistory: boolean;
  adminNote: string;
  isFavorite: boolean;
  thumbnailUrl?: string | null;
  sourceImageUrl?: string | null;
  /** Set for videos whose end frame was found on the server. */
  endAssetId?: string;
}

/** Missing fields get default values when the entry is saved. */
export type HistoryEntryDraft = { [Field in keyof HistoryEntry]?: HistoryEntry[Field] | null };

/** The fields that can be changed later. All others are ignored in updates. */
export type HistoryEntryUpdates = Omit<
  HistoryEntryDraft,
  'id' | 'userId' | 'boardId' | 'sourceNodeId' | 'type' | 'createdAt' | 'updatedAt' | 'endAssetId'
>;

/** An entry as shown in the detail view, with only a few of the options. */
export interface HistoryDisplayEntry extends CanonicalDisplayFields, HistoryNameFields {
  isHistoryDisplayEntry: true;
  id: string | null;
  nodeId: string | null;
  boardId: ProjectId | null;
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
  /** The text that the user typed, if this kind of generation shows it. */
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
  /** The model that was used, with its quality and size. */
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
