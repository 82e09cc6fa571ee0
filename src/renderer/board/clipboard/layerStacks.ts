/** An in-memory cache of the layers of edited images, separate for each account and board. */

import type { ProjectId } from '../../../shared/ids.ts';
import { isValidLayerStack, type LayerStack, type LayerStackVersion } from '../../../shared/layers/layerStack.ts';
import { textOf } from '../../../shared/records/looseValues.ts';

type HeldStack = Omit<LayerStack, 'version'>;

export interface LayerStackScope {
  userId: string;
  boardId: ProjectId;
}

interface HeldStacks {
  stacks: Map<string, HeldStack>;
  versions: Map<string, LayerStackVersion>;
  /** Maps the asset id of an image to the stack that it opens with, or to null if it has none. */
  defaults: Map<string, string | null>;
}

const held = new Map<string, HeldStacks>();

export function layerStacksOf({ userId, boardId }: LayerStackScope): HeldStacks {
  const key = JSON.stringify([userId, boardId]);
  const stacks = held.get(key) ?? { stacks: new Map(), versions: new Map(), defaults: new Map() };
  held.set(key, stacks);
  return stacks;
}

/**
 * Stores a layer stack unless the cache has a higher revision. Returns the stored stack, or null if the given one is
 * invalid.
 */
export function adoptLayerStack(
  scope: Partial<LayerStackScope> | null,
  stack: unknown,
  { boardId = scope?.boardId, defaults }: { boardId?: ProjectId; defaults?: HeldStacks['defaults'] } = {},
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
