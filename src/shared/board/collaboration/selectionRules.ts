/**
 * Selection is one window's state and never enters a shared record. An update may take away a `selected` that an older
 * program left behind, and nothing else. The rules read how the update is written: the same value written again is a
 * write, too.
 */
import * as Y from 'yjs';
import { contractError } from './contractError.ts';

const GUARDED_MAPS = ['boardNodes', 'boardEdges'] as const;

export interface SelectionWatch {
  /** To be called as soon as the update is applied. */
  stop(): void;
  /** Refuses what the update did to a selection. */
  assertAllowed(effectiveUpdate: Uint8Array, currentState: Uint8Array): void;
}

interface ChangeEvent {
  mapName: string;
  /** From the top-level map to the changed type. */
  path: readonly unknown[];
  keys: ReadonlySet<unknown>;
}

type ItemPath = readonly string[];

/** Begin before the update is applied to the document. */
export function watchSelection(document: Y.Doc): SelectionWatch {
  const events: ChangeEvent[] = [];
  const watched = GUARDED_MAPS.map((mapName) => {
    const records = document.getMap(mapName);
    const heldBefore = new Set([...records.keys()].filter((id) => holdsSelection(records.get(id))));
    const record = (changes: Y.YEvent<Y.AbstractType<unknown>>[]) => {
      for (const event of changes) {
        const keys = event instanceof Y.YMapEvent ? event.keysChanged : new Set();
        events.push({ mapName, path: event.path, keys });
      }
    };
    records.observeDeep(record);
    return { mapName, records, heldBefore, stop: () => records.unobserveDeep(record) };
  });

  function isCleanup({ mapName, path: [id, ...deeper], keys }: ChangeEvent): boolean {
    const map = watched.find((candidate) => candidate.mapName === mapName);
    if (!map || id === undefined || deeper.length || !keys.has('selected')) return false;
    return map.heldBefore.has(String(id)) && !holdsSelection(map.records.get(String(id)));
  }

  function isForbidden(event: ChangeEvent): boolean {
    const map = watched.find(({ mapName }) => mapName === event.mapName);
    const { path, keys } = event;
    if (!path.length) {
      // Added, replaced or removed records: a removed one may take its selection with it.
      return [...keys].map(String).some((id) => {
        const record = map?.records.get(id);
        return record !== undefined && (holdsSelection(record) || map?.heldBefore.has(id) === true);
      });
    }
    return path[1] === 'selected' || (path.length === 1 && keys.has('selected') && !isCleanup(event));
  }

  return {
    stop() {
      for (const map of watched) map.stop();
    },
    assertAllowed(effectiveUpdate, currentState) {
      assertNoEmbeddedSelection(effectiveUpdate, currentState, events.some(isCleanup));
      if (events.some(isForbidden)) throw selectionForbidden();
    },
  };
}

/** Finds writes that leave no trace in the change events, such as a value written and removed again. */
function assertNoEmbeddedSelection(effectiveUpdate: Uint8Array, currentState: Uint8Array, isCleanup: boolean): void {
  const { structs } = Y.decodeUpdate(effectiveUpdate);
  // Nobody can tell where a collected range stood.
  if (isCleanup && structs.some((struct) => struct instanceof Y.GC)) throw selectionForbidden();
  const pathOf = createPathFinder(structs, currentState);
  for (const struct of structs) {
    const path = struct instanceof Y.Item ? pathOf(struct) : null;
    if (path && path[2] === 'selected' && GUARDED_MAPS.some((mapName) => mapName === path[0])) {
      throw selectionForbidden();
    }
  }
}

function createPathFinder(structs: readonly (Y.Item | Y.GC | Y.Skip)[], currentState: Uint8Array) {
  const updateItems = createItemIndex(structs);
  let stateItems: ReturnType<typeof createItemIndex> | null = null;
  const findItem = (id: Y.ID) => {
    const found = updateItems(id);
    if (found) return found;
    stateItems ??= createItemIndex(currentState.length ? Y.decodeUpdate(currentState).structs : []);
    return stateItems(id);
  };
  const paths = new Map<Y.Item, ItemPath | null>();

  /** A new type's members name it as their parent; what stands beside another item names only that. */
  function linkOf({ parent, parentSub, origin, rightOrigin }: Y.Item) {
    const named: unknown = parent;
    if (typeof named === 'string') return { path: keyed([named], parentSub), next: undefined, key: null };
    const holder = named instanceof Y.ID ? findItem(named) : undefined;
    if (holder) return { path: null, next: holder, key: parentSub };
    const neighbour = (origin && findItem(origin)) ?? (rightOrigin && findItem(rightOrigin));
    return { path: null, next: neighbour ?? undefined, key: null };
  }

  // Long lists are chains of neighbours, so the way up is walked, not called.
  return (item: Y.Item): ItemPath | null => {
    const climbed: { item: Y.Item; key: string | null }[] = [];
    let path: ItemPath | null = null;
    for (let current: Y.Item | undefined = item; current; ) {
      const known = paths.get(current);
      if (known !== undefined) {
        path = known;
        break;
      }
      // A forged ring of items ends here and has no path.
      paths.set(current, null);
      const link = linkOf(current);
      climbed.push({ item: current, key: link.key });
      path = link.path;
      current = link.next;
    }
    for (const { item: passed, key } of climbed.reverse()) {
      path = path && keyed(path, key);
      paths.set(passed, path);
    }
    return path;
  };
}

/** Items by any of the clocks that they cover. */
function createItemIndex(structs: readonly (Y.Item | Y.GC | Y.Skip)[]): (id: Y.ID) => Y.Item | undefined {
  const items = structs.filter((struct) => struct instanceof Y.Item);
  const byClient = Map.groupBy(items, ({ id }) => id.client);
  return ({ client, clock }) => {
    const list = byClient.get(client) ?? [];
    let [low, high] = [0, list.length - 1];
    while (low <= high) {
      const middle = (low + high) >> 1;
      const item = list[middle] as Y.Item;
      if (clock < item.id.clock) high = middle - 1;
      else if (clock >= item.id.clock + item.length) low = middle + 1;
      else return item;
    }
    return undefined;
  };
}

function keyed(path: ItemPath, key: string | null): ItemPath {
  return key === null ? path : [...path, key];
}

function holdsSelection(record: unknown): boolean {
  return record instanceof Y.Map && record.has('selected');
}

function selectionForbidden() {
  return contractError('board_collaboration_renderer_selection_forbidden');
}
