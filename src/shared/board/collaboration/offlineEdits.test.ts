/**
 * Several people edit the same text, table and image, undo some of it, and lose their connections in between.
 * `TEST_SEEDS=1000` tries more orders of edits and updates.
 */
import { expect, it } from 'vitest';
import * as Y from 'yjs';
import { pickFrom, seededRandom } from '../../../../tests/support/seededRandom.ts';
import { layersOf, visibleLayers } from '../../layers/layerStack.ts';
import { layer, PHOTO, stack } from '../../layers/testLayers.ts';
import type { PlainRecord, PlainValue } from '../model.ts';
import { applyTableCommand } from '../table/tableCommands.ts';
import { normalizeTable } from '../table/tableModel.ts';
import { BOARD_ID, board, node } from '../testBoards.ts';
import { applyRemoteUpdate, createCollaborationBinding, REMOTE_ORIGIN } from './collaborationBinding.ts';
import { commitCollaborationEnvelope, undoCollaborationStep } from './collaborationCommits.ts';
import { createBoardCollaborationDocument } from './documentWriting.ts';

const SEEDS = Number(process.env.TEST_SEEDS ?? 40);
const STEPS = 150;
const documentId = 'board_collab_3f2c8a52-8d5e-4b1a-9c3d-0123456789ab';
const content = board({
  nodes: [
    node('a', {
      data: {
        assetId: PHOTO,
        textHtml: '벽 바닥 창 문',
        table: normalizeTable({
          rows: 2,
          columns: 2,
          cells: ['sofa', '1', 'lamp', '2'].map((text) => ({ text })),
        }) as never,
      },
    }),
  ],
});
/** Each person types at another place of the text. */
const PLACES = [
  (typed: string) => `${typed}벽`,
  (typed: string) => `문${typed}`,
  (typed: string) => `${typed}바닥`,
  (typed: string) => `${typed}창`,
] as const;

/** What a person has added and not undone. */
interface Own {
  typed: string;
  items: readonly string[];
  layers: readonly string[];
  style: number;
}

function createServer() {
  const document = new Y.Doc();
  const state = Y.encodeStateAsUpdate(createBoardCollaborationDocument({ boardId: BOARD_ID, documentId, content }));
  Y.applyUpdate(document, state);
  const inboxes = new Set<Uint8Array[]>();
  return {
    document,
    state,
    inboxes,
    send(update: Uint8Array, sender: Uint8Array[]): void {
      Y.applyUpdate(document, update);
      for (const inbox of inboxes) if (inbox !== sender) inbox.push(update);
    },
  };
}

function openWindow(server: ReturnType<typeof createServer>, number: number, random: () => number) {
  const binding = createCollaborationBinding({ boardId: BOARD_ID, documentId, state: server.state });
  // Yjs decides by these ids which of two simultaneous values it keeps.
  for (const document of [binding.doc, binding.validationDoc]) document.clientID = 1 + Math.floor(random() * 2 ** 31);
  const inbox: Uint8Array[] = [];
  let outbox: Uint8Array[] = [];
  server.inboxes.add(inbox);
  binding.doc.on('update', (update: Uint8Array, origin: unknown) => {
    if (origin !== REMOTE_ORIGIN) outbox.push(update);
  });
  let own: Own = { typed: '', items: [], layers: [], style: 0 };
  const undone: Own[] = [];
  /** Undone words and layers are never added again. */
  let count = 0;
  const data = () => binding.snapshot.nodes[0]?.data ?? {};
  const set = (changed: PlainRecord, next: Partial<Own>) => {
    undone.push(own);
    own = { ...own, ...next };
    count += 1;
    const patches = [{ id: 'a', set: { data: changed } }];
    const commands = [{ commandId: 'edit', type: 'nodes.patch' as const, patches }];
    expect(commitCollaborationEnvelope(binding, { boardId: BOARD_ID, commands })).toMatchObject({ ok: true });
  };
  const isOnline = () => server.inboxes.has(inbox);
  const place = PLACES[number] as (typeof PLACES)[0];

  return {
    own: () => own,
    data,
    type(): void {
      const letter = count % 5 === 4 ? ' ' : String.fromCharCode(0xac00 + number * 1000 + count);
      const typed = own.typed + letter;
      set({ textHtml: String(data().textHtml).replace(place(own.typed), place(typed)) }, { typed });
    },
    addItem(): void {
      if (own.items.length === 3) return;
      const name = `item ${number}_${count}`;
      const { table } = data();
      const row = Math.floor(random() * normalizeTable(table).rows);
      const added = applyTableCommand(table, { row, column: 0 }, { action: 'insert-row' });
      const written = applyTableCommand(added?.model, added?.selection, {
        action: 'change-cells',
        payload: { text: name },
      });
      set({ table: written?.model as never }, { items: [...own.items, name] });
    },
    addLayer(): void {
      if (own.layers.length === 3) return;
      const name = `${number}_${count}`;
      const known = layersOf({ data: data() });
      const { layers = [] } = known ?? {};
      const shown = known ? visibleLayers(known) : [];
      const hidden = layers.flatMap((one) => (shown.includes(one) ? [] : (one.name ?? [])));
      set({ layerStack: stack([...layers, layer(name)], hidden) as never }, { layers: [...own.layers, name] });
    },
    changeStyle(): void {
      const style = own.style + 1;
      set({ textStyle: { ...(data().textStyle as PlainRecord), [`style${number}`]: style } }, { style });
    },
    undo(): void {
      if (undoCollaborationStep(binding)) own = undone.pop() ?? own;
    },
    send(): void {
      const update = isOnline() && outbox.shift();
      if (update) server.send(update, inbox);
    },
    receive(): void {
      const updates = inbox.splice(0, 1 + Math.floor(random() * 3));
      if (updates.length) applyRemoteUpdate(binding, Y.mergeUpdates(updates));
    },
    switchConnection(): void {
      if (server.inboxes.delete(inbox)) {
        inbox.length = 0;
        return;
      }
      const known = Y.encodeStateVector(server.document);
      const missed = Y.encodeStateAsUpdate(server.document, Y.encodeStateVector(binding.doc));
      applyRemoteUpdate(binding, missed, { isReconnected: true });
      outbox = [Y.encodeStateAsUpdate(binding.doc, known)];
      server.inboxes.add(inbox);
    },
    isOnline,
    isBusy: () => inbox.length + outbox.length > 0,
  };
}

/** In this run, somebody receives a table row from others after its author has undone it. */
const SEED_WITH_LATE_UNDO = 563;

it.each([...Array.from({ length: SEEDS }, (_, index) => index), SEED_WITH_LATE_UNDO])(
  'keeps each edit exactly once after people were offline (seed %i)',
  (seed) => {
    const random = seededRandom(`offline ${seed}`);
    const server = createServer();
    const windows = Array.from({ length: 3 + (seed % 2) }, (_, number) => openWindow(server, number, random));
    const actions = ['type', 'type', 'type', 'addItem', 'addLayer', 'changeStyle', 'undo'] as const;
    for (let step = 0; step < STEPS; step += 1) {
      const window = windows[Math.floor(random() * windows.length)] as (typeof windows)[0];
      const action = random() < 0.4 ? pickFrom(actions, random) : pickFrom(['send', 'receive'] as const, random);
      window[random() < 0.05 ? 'switchConnection' : action]();
    }
    for (const window of windows) if (!window.isOnline()) window.switchConnection();
    while (windows.some(({ isBusy }) => isBusy())) {
      for (const window of windows) window.receive();
      for (const window of windows) window.send();
    }

    const [first, ...others] = windows.map(({ data }) => data());
    for (const other of others) expect(other).toEqual(first);
    const typed = windows.map(({ own }) => own().typed);
    expect(first?.textHtml).toBe(`${typed[0]}벽 ${typed[2]}바닥 ${typed[3] ?? ''}창 문${typed[1]}`);
    const cells = normalizeTable(first?.table).cells.flatMap((cell) => cell?.text || []);
    expect(cells.sort()).toEqual(['1', '2', 'lamp', 'sofa', ...windows.flatMap(({ own }) => own().items)].sort());
    const shown = layersOf({ data: first ?? {} });
    // If each person has undone the layers of the others, those layers are only hidden.
    const layers = shown ? visibleLayers(shown) : [];
    expect(layers.map(({ name }) => name).sort()).toEqual(windows.flatMap(({ own }) => own().layers).sort());
    const styles = windows.flatMap(({ own }, number): [string, PlainValue][] =>
      own().style ? [[`style${number}`, own().style]] : [],
    );
    expect(first?.textStyle ?? {}).toEqual(Object.fromEntries(styles));
  },
);
