import type { CollaborationPresence } from '../../../channels/boardCollaboration.ts';

/** The server rejects larger states. */
const MAX_AWARENESS_STATE_BYTES = 4_096;

const sizeOf = (value: unknown) => new TextEncoder().encode(JSON.stringify(value)).length;

/** Adds the drag and the selection to a presence state, shortened so that it stays below the server's size limit. */
export function fitPresence<State extends object>(
  state: State,
  { selection, drag }: Pick<CollaborationPresence, 'selection' | 'drag'>,
): State & Pick<CollaborationPresence, 'selection' | 'drag'> {
  const fitted: State & Pick<CollaborationPresence, 'selection' | 'drag'> = { ...state, selection: [] };
  if (drag) {
    const nodes = takeFitting(drag.nodes, sizeOf({ ...fitted, drag: { ...drag, nodes: [] } }));
    if (nodes.length) fitted.drag = { ...drag, nodes };
  }
  return { ...fitted, selection: takeFitting(selection, sizeOf(fitted)) };
}

function takeFitting<Item>(items: readonly Item[], usedBytes: number): Item[] {
  const fitting: Item[] = [];
  let size = usedBytes;
  for (const item of items) {
    size += sizeOf(item) + (fitting.length ? 1 : 0);
    if (size > MAX_AWARENESS_STATE_BYTES) break;
    fitting.push(item);
  }
  return fitting;
}
