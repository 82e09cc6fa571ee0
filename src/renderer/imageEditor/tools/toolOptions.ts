/** The settings of the tools. They are saved on this computer and apply to all documents. */
import { createStore } from 'zustand/vanilla';
import { isRecord } from '../../../shared/records/looseValues.ts';

export interface BrushOptions {
  size: number;
  /** In percent, like the following values. */
  hardness: number;
  opacity: number;
  flow: number;
}

const brush: BrushOptions = { size: 40, hardness: 80, opacity: 100, flow: 100 };

const DEFAULTS = {
  brush,
  eraser: { ...brush, size: 60 },
  clone: { ...brush, hardness: 50 },
  /** If true, clicking a layer on the canvas makes it active. */
  move: { autoSelect: true },
  wand: { tolerance: 32, isContiguous: true, allLayers: true },
  fill: { tolerance: 32, isContiguous: true, allLayers: true, opacity: 100 },
  gradient: { isRadial: false, isTransparent: true, opacity: 100 },
  shape: { isFilled: true, strokeWidth: 8, radius: 0 },
  text: { font: 'Pretendard', size: 48, leading: 130, align: 'left', bold: false, italic: false },
  crop: { ratio: '' },
};

export type ToolOptions = typeof DEFAULTS;

const KEY = 'sorn.imageEditor.tools';

export const toolOptions = createStore<ToolOptions>(() => readOptions(localStorage.getItem(KEY)));

export function setToolOptions<Tool extends keyof ToolOptions>(tool: Tool, changes: Partial<ToolOptions[Tool]>): void {
  toolOptions.setState((options) => ({ [tool]: { ...options[tool], ...changes } }) as Partial<ToolOptions>);
  localStorage.setItem(KEY, JSON.stringify(toolOptions.getState()));
}

/** Reads saved options. Invalid values are replaced by the defaults. */
function readOptions(text: string | null): ToolOptions {
  let saved: unknown;
  try {
    saved = JSON.parse(text ?? '');
  } catch {
    return DEFAULTS;
  }
  const merge = (defaults: object, values: unknown): object =>
    Object.fromEntries(
      Object.entries(defaults).map(([name, value]) => {
        const known = isRecord(values) ? values[name] : undefined;
        if (isRecord(value)) return [name, merge(value, known)];
        return [name, typeof known === typeof value ? known : value];
      }),
    );
  return merge(DEFAULTS, saved) as ToolOptions;
}
