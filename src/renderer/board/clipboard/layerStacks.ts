/** The layers of edited pictures, as this window knows them: one store for each account and board. */

import { isValidLayerStack, type LayerStack, type LayerStackVersion } from '../../../shared/layers/layerStack.ts';
import { textOf } from '../../../shared/records/looseValues.ts';

type HeldStack = Omit<LayerStack, 'version'>;

export interface LayerStackScope {
  userId: string;
  boardId: string;
}

interface HeldStacks {
  stacks: Map<string, HeldStack>;
  versions: Map<string, LayerStackVersion>;
  /** The stack that a picture opens with, by the picture. Null if it has none. */
  defaults: Map<string, string | null>;
}

const held = new Map<string, HeldStacks>();

export function layerStacksOf({ userId, boardId }: LayerStackScope): HeldStacks {
  const key = JSON.stringify([userId, boardId]);
  const stacks = held.get(key) ?? { stacks: new Map(), versions: new Map(), defaults: new Map() };
  held.set(key, stacks);
  return stacks;
}

/** Keeps the newer copy of a stack. Of two copies with the same revision, the given one counts. */
export function adoptLayerStack(
  scope: Partial<LayerStackScope> | null,
  stack: unknown,
  { boardId = scope?.boardId, defaults }: { boardId?: string; defaults?: HeldStacks['defaults'] } = {},
): HeldStack | null {
  const userId = textOf(scope?.userId);
  if (!userId || !textOf(boardId) || !isValidLayerStack(stack)) return null;
  const store = layerStacksOf({ userId, boardId: textOf(boardId) });
  if (stack.isDefault) (defaults ?? store.defaults).set(stack.sourceAssetId, stack.stackId);
  const current = store.stacks.get(stack.stackId);
  if (current && current.revision > stack.revision) return current;
  const { version, ...kept } = stack;
  store.stacks.set(stack.stackId, kept);
  if (version) store.versions.set(`${stack.stackId}:${version.versionLayerId}`, version);
  return kept;
}
