/**
 * The selection belongs to a single window and must not be written to shared records. An update may only remove a
 * `selected` field that an older version has left behind. The rules check how the update is written, because writing
 * the same value again also counts as a change.
 */
import * as Y from 'yjs';
import { contractError } from './contractError.ts';

const GUARDED_MAPS = ['boardNodes', 'boardEdges'] as const;

export interface SelectionWatch {
  /** Call this right after the update has been applied. */
  stop(): void;
  /** Throws if the update changed a selection. `current` is the document before the update. */
  assertAllowed(effectiveUpdate: Uint8Array, current: Y.Doc): void;
}

interface ChangeEvent {
  mapName: string;
  /** The path from the top-level map to the changed type. */
  path: readonly unknown[];
  keys: ReadonlySet<unknown>;
}

type ItemPath = readonly string[];

/** The ids of the records that contain a selection, for each map. */
export type SelectedRecords = Record<(typeof GUARDED_MAPS)[number], ReadonlySet<string>>;

/** Returns sets that stay up to date, so that not every update has to check all records of the board. */
export function trackSelectedRecords(document: Y.Doc): SelectedRecords {
  const track = (mapName: string): Set<string> => {
    const records = document.getMap(mapName);
    const selected = new Set([...records.keys()].filter((id) => containsSelection(records.get(id))));
    records.observeDeep((changes) => {
      for (const event of changes) {
        const [id] = event.path;
        const ids = id === undefined && event instanceof Y.YMapEvent ? event.keysChanged : [id];
        for (const changed of [...ids].map(String)) {
          if (containsSelection(records.get(changed))) selected.add(changed);
          else selected.delete(changed);
        }
      }
    });
    return selected;
  };
  return { boardNodes: track('boardNodes'), boardEdges: track('boardEdges') };
}

/** Must be called before the update is applied. */
export function watchSelection(document: Y.Doc, selected = trackSelectedRecords(document)): SelectionWatch {
  const events: ChangeEvent[] = [];
  const watched = GUARDED_MAPS.map((mapName) => {
    const records = document.getMap(mapName);
    const selectedBefore = new Set(selected[mapName]);
    const record = (changes: Y.YEvent<Y.AbstractType<unknown>>[]) => {
      for (const event of changes) {
        const keys = event instanceof Y.YMapEvent ? event.keysChanged : new Set();
        events.push({ mapName, path: event.path, keys });
      }
    };
    records.observeDeep(record);
    return { mapName, records, selectedBefore, stop: () => records.unobserveDeep(record) };
  });

  function isCleanup({ mapName, path: [id, ...deeper], keys }: ChangeEvent): boolean {
    const map = watched.find((candidate) => candidate.mapName === mapName);
    if (!map || id === undefined || deeper.length || !keys.has('selected')) return false;
    return map.selectedBefore.has(String(id)) && !containsSelection(map.records.get(String(id)));
  }

  function isForbidden(event: ChangeEvent): boolean {
    const map = watched.find(({ mapName }) => mapName === event.mapName);
    const { path, keys } = event;
    if (!path.length) {
      // Records were added, replaced or removed. Removing a record also removes its selection.
      return [...keys].map(String).some((id) => {
        const record = map?.records.get(id);
        return record !== undefined && (containsSelection(record) || map?.selectedBefore.has(id) === true);
      });
    }
    return path[1] === 'selected' || (path.length === 1 && keys.has('selected') && !isCleanup(event));
  }

  return {
    stop() {
      for (const map of watched) map.stop();
    },
    assertAllowed(effectiveUpdate, current) {
      assertNoEmbeddedSelection(effectiveUpdate, current, events.some(isCleanup));
      if (events.some(isForbidden)) throw selectionForbidden();
    },
  };
}

/** Finds writes that don't appear in the change events, such as a value that was written and removed again. */
function assertNoEmbeddedSelection(effectiveUpdate: Uint8Array, current: Y.Doc, isCleanup: boolean): void {
  const { structs } = Y.decodeUpdate(effectiveUpdate);
  // It is impossible to find out where deleted and garbage-collected items were.
  if (isCleanup && structs.some((struct) => struct instanceof Y.GC)) throw selectionForbidden();
  const items = structs.filter((struct) => struct instanceof Y.Item);
  const pathOf = createPathFinder(items, current);
  for (const item of items) {
    const path = pathOf(item);
    if (path?.[2] === 'selected' && GUARDED_MAPS.some((mapName) => mapName === path[0])) throw selectionForbidden();
  }
}

/** Returns a function that finds the path of an item, starting with the name of the top-level type. */
function createPathFinder(items: readonly Y.Item[], current: Y.Doc): (item: Y.Item) => ItemPath | null {
  const findInUpdate = createItemIndex(items);
  const paths = new Map<Y.Item, ItemPath | null>();

  function placeOf(id: Y.ID | null): Place | null {
    const next = id && findInUpdate(id);
    if (next) return { next };
    const path = id && pathInDocument(current, id);
    return path && { path };
  }

  /** The first item of a type refers to its parent; other items refer only to their neighbors. */
  function linkOf({ parent, parentSub, origin, rightOrigin }: Y.Item): Place & { key?: string | null } {
    const named: unknown = parent;
    if (typeof named === 'string') return { path: [named], key: parentSub };
    const holder = named instanceof Y.ID ? placeOf(named) : null;
    return holder ? { ...holder, key: parentSub } : (placeOf(origin) ?? placeOf(rightOrigin) ?? {});
  }

  // Uses a loop instead of recursion, because items of long lists are linked in long chains.
  return (item) => {
    const climbed: { passed: Y.Item; key: string | null }[] = [];
    let path: ItemPath | null = null;
    for (let next: Y.Item | undefined = item; next; ) {
      const known = paths.get(next);
      if (known !== undefined) {
        path = known;
        break;
      }
      // An invalid update may contain a cycle. It ends here, and its items have no path.
      paths.set(next, null);
      const link = linkOf(next);
      climbed.push({ passed: next, key: link.key ?? null });
      path = link.path ?? null;
      next = link.next;
    }
    for (const { passed, key } of climbed.reverse()) {
      path = path && keyed(path, key);
      paths.set(passed, path);
    }
    return path;
  };
}

interface Place {
  /** The item in the same update to continue with. */
  next?: Y.Item;
  path?: ItemPath;
}

function pathInDocument({ store }: Y.Doc, id: Y.ID): ItemPath | null {
  let item: unknown = id.clock < Y.getState(store, id.client) ? Y.getItem(store, id) : null;
  const path: string[] = [];
  while (item instanceof Y.Item) {
    if (item.parentSub !== null) path.unshift(item.parentSub);
    const { parent } = item;
    if (!(parent instanceof Y.AbstractType)) return null;
    if (!parent._item) return [Y.findRootTypeKey(parent), ...path];
    item = parent._item;
  }
  return null;
}

/** Returns a function that finds an item by any of the clock values that it covers. */
function createItemIndex(items: readonly Y.Item[]): (id: Y.ID) => Y.Item | undefined {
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

function containsSelection(record: unknown): boolean {
  return record instanceof Y.Map && record.has('selected');
}

function selectionForbidden() {
  return contractError('board_collaboration_renderer_selection_forbidden');
}
