/** The settings of the AI panel. They are kept while the panel is closed. */

import { createStore } from 'zustand/vanilla';
import type { PlainRecord } from '../../../shared/board/model.ts';
import type { ProjectId } from '../../../shared/ids.ts';
import type { ImageDocument } from '../../../shared/imageEditor/imageDocument.ts';
import type { AnalysisItem } from '../../ai/regions/analysis/analysisItems.ts';
import type { Quality } from '../../ai/tools/quality.ts';
import { readStylizeSettings, type StylizeSettings } from '../../ai/tools/stylize.ts';
import type { Selection } from '../document/selection.ts';
import type { EditReference } from './imageEditSettings.ts';
import type { Scope } from './startEditorRun.ts';

export const AI_TOOL_IDS = ['imgEdit', 'erase', 'cutOut', 'stylise', 'focusExtend', 'create'] as const;
export type AiToolId = (typeof AI_TOOL_IDS)[number];

/** A document can be saved in another project, which may not be able to read the references of its requests. */
export type DraftReference = EditReference & {
  /** The project that the picture was stored for. Null for the account's own pictures. */
  boardId: ProjectId | null;
};

export interface EditDraft {
  id: string;
  prompt: string;
  /** The selected area of the request. "current" means whatever is selected when the tool starts. */
  area: Selection | 'current' | null;
  reference: DraftReference | null;
}

export interface AiPanelState {
  /** The surfaces and objects that the analysis has found, and the document as it was then. */
  found: { doc: ImageDocument; items: readonly AnalysisItem[] } | null;
  /** The settings of a result whose source picture is being opened. Their areas are selected once it is open. */
  prepared: { settings: PlainRecord; boardId: ProjectId | null } | null;
  tool: AiToolId;
  scope: Scope;
  quality: Quality;
  /** False until the user has chosen a size. Until then, the size depends on the document. */
  isSizeChosen: boolean;
  requests: readonly EditDraft[];
  /** True while a layer is being stored as the reference of a request. Until then, the request must not be sent. */
  isStoringReference: boolean;
  /** The document and frame in which the areas of the requests were selected. */
  areasFrame: string | null;
  style: Omit<StylizeSettings, keyof Quality>;
  /** The prompt for "focus and extend". */
  framePrompt: string;
  createPrompt: string;
  /** The open document; see `openPanelFor`. */
  keys: readonly string[];
  /** What the user has asked for in the documents, by key. */
  drafts: Readonly<Record<string, Draft>>;
}

type Draft = Pick<AiPanelState, 'requests' | 'areasFrame' | 'style' | 'framePrompt' | 'createPrompt'>;

export const newRequest = (): EditDraft => ({ id: crypto.randomUUID(), prompt: '', area: 'current', reference: null });

/** A reference picture without a text is also a request. */
export const hasRequest = ({ prompt, reference }: EditDraft) => prompt.trim() !== '' || reference !== null;

const noSettings: PlainRecord = {};
const { tier, size, ...noStyle } = readStylizeSettings(noSettings);

const emptyDraft = (): Draft => ({
  requests: [newRequest()],
  areasFrame: null,
  style: noStyle,
  framePrompt: '',
  createPrompt: '',
});

export const aiPanel = createStore<AiPanelState>(() => ({
  found: null,
  prepared: null,
  tool: 'imgEdit',
  scope: 'picture',
  quality: { tier, size },
  isSizeChosen: false,
  isStoringReference: false,
  ...emptyDraft(),
  keys: [],
  drafts: {},
}));

/**
 * Each document gets its own requests back. Otherwise, those for one client's picture would be sent with the next one. A
 * photo is a new document each time until it is edited, so its requests are also kept by the key of the photo.
 */
export function openPanelFor(keys: readonly string[]): void {
  const { keys: before, requests, areasFrame, style, framePrompt, createPrompt, ...state } = aiPanel.getState();
  const left: Draft = { requests, areasFrame, style, framePrompt, createPrompt };
  const drafts = { ...state.drafts, ...Object.fromEntries(before.map((key) => [key, left])) };
  const own = keys.map((key) => drafts[key]).find(Boolean);
  aiPanel.setState({ keys, drafts, ...(own ?? emptyDraft()) });
}

/**
 * Call this when a document opens, and when it is cropped, resized or rotated. Otherwise, a request would change an area
 * that was selected elsewhere.
 */
export function resetPanelFor(frame: string): void {
  const { areasFrame, requests } = aiPanel.getState();
  if (areasFrame === frame) return;
  aiPanel.setState({ areasFrame: frame, requests: requests.map((each) => ({ ...each, area: 'current' })) });
}

export const frameOf = ({ docId, width, height, matrix }: ImageDocument) =>
  [docId, width, height, ...(matrix ?? [])].join(' ');

/** The key of `useIsStarting`: while a run of the document is being prepared, the editor is locked. */
export const startKeyOf = (docId: string) => `imageEditor ${docId}`;
