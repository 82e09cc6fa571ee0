/** What the AI panel is set to. It stays while the panel shows something else. */

import { createStore } from 'zustand/vanilla';
import type { PlainRecord } from '../../../shared/board/model.ts';
import type { AnalysisItem } from '../../ai/regions/analysis/analysisItems.ts';
import type { Quality } from '../../ai/tools/quality.ts';
import { readStyliseSettings, type StyliseSettings } from '../../ai/tools/stylise.ts';
import type { Selection } from '../document/selection.ts';
import type { EditReference } from './imageEditSettings.ts';
import type { Scope } from './startEditorRun.ts';

export const AI_TOOL_IDS = ['imgEdit', 'erase', 'cutOut', 'stylise', 'focusExtend', 'create'] as const;
export type AiToolId = (typeof AI_TOOL_IDS)[number];

export interface EditDraft {
  id: string;
  prompt: string;
  /** "current" is whatever is selected when the tool starts. */
  area: Selection | 'current' | null;
  reference: EditReference | null;
}

export interface AiPanelState {
  /** What the analysis has seen in a document. */
  found: { docId: string; items: readonly AnalysisItem[] } | null;
  /** The layer whose settings were opened. The next run is made without it, so that it starts from the same picture. */
  reopenedId: string | null;
  tool: AiToolId;
  scope: Scope;
  quality: Quality;
  /** Until somebody has chosen a size, it follows the document. */
  isSizeChosen: boolean;
  requests: readonly EditDraft[];
  style: Omit<StyliseSettings, keyof Quality>;
  /** For focus and extend. */
  framePrompt: string;
  createPrompt: string;
}

export const newRequest = (): EditDraft => ({ id: crypto.randomUUID(), prompt: '', area: 'current', reference: null });

const noSettings: PlainRecord = {};
const { tier, size, ...noStyle } = readStyliseSettings(noSettings);

export const aiPanel = createStore<AiPanelState>(() => ({
  found: null,
  reopenedId: null,
  tool: 'imgEdit',
  scope: 'picture',
  quality: { tier, size },
  isSizeChosen: false,
  requests: [newRequest()],
  style: noStyle,
  framePrompt: '',
  createPrompt: '',
}));
