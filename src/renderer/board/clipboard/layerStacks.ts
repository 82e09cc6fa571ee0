/** The layers of edited pictures, as this window knows them: one store an account and board. */

import type { PlainRecord } from '../../../shared/board/model.ts';
import { isRecord, textOf } from '../../../shared/records/looseValues.ts';

export interface LayerStack {
  stackId: string;
  revision: number;
  isDefault: boolean;
  sourceAssetId: string;
  version?: PlainRecord & { versionLayerId: string };
}

type HeldStack = Omit<LayerStack, 'version'>;

export interface LayerStackScope {
  userId: string;
  boardId: string;
}

interface HeldStacks {
  stacks: Map<string, HeldStack>;
  versions: Map<string, PlainRecord>;
  /** The stack that a picture opens with. */
  defaults: Map<string, string>;
}

const held = new Map<string, HeldStacks>();

export function layerStacksOf({ userId, boardId }: LayerStackScope): HeldStacks {
  const key = JSON.stringify([userId, boardId]);
  const stacks = held.get(key) ?? { stacks: new Map(), versions: new Map(), defaults: new Map() };
  held.set(key, stacks);
  return stacks;
}

/** Of two copies of a stack the newer one stays; the given one counts when neither is. */
export function adoptLayerStack(
  scope: Partial<LayerStackScope> | null,
  stack: unknown,
  { boardId = scope?.boardId, defaults }: { boardId?: string; defaults?: Map<string, string> } = {},
): HeldStack | null {
  const userId = textOf(scope?.userId);
  if (!userId || !textOf(boardId) || !isLayerStack(stack)) return null;
  const store = layerStacksOf({ userId, boardId: textOf(boardId) });
  if (stack.isDefault) (defaults ?? store.defaults).set(stack.sourceAssetId, stack.stackId);
  const current = store.stacks.get(stack.stackId);
  if (current && current.revision > stack.revision) return current;
  const { version, ...kept } = stack;
  store.stacks.set(stack.stackId, kept);
  if (version) store.versions.set(`${stack.stackId}:${version.versionLayerId}`, version);
  return kept;
}

function isLayerStack(value: unknown): value is LayerStack {
  return (
    isRecord(value) &&
    textOf(value.stackId) !== '' &&
    textOf(value.sourceAssetId) !== '' &&
    Number.isSafeInteger(value.revision) &&
    typeof value.isDefault === 'boolean' &&
    (value.version === undefined || (isRecord(value.version) && textOf(value.version.versionLayerId) !== ''))
  );
}
