/**
 * Several people edit the same text, table and image, and lose their connections in between. `TEST_SEEDS=1000` tries more
 * orders of edits and updates.
 */
import { expect, it } from 'vitest';
import * as Y from 'yjs';
import { pickFrom, seededRandom } from '../../../../tests/support/seededRandom.ts';
import { layersOf } from '../../layers/layerStack.ts';
import type { PlainRecord, PlainValue } from '../model.ts';
import { applyTableCommand } from '../table/tableCommands.ts';
import { normalizeTable } from '../table/tableModel.ts';
import { BOARD_ID, board, node } from '../testBoards.ts';
import { applyRemoteUpdate, createCollaborationBinding, REMOTE_ORIGIN } from './collaborationBinding.ts';
import { commitCollaborationEnvelope } from './collaborationCommits.ts';
import { createBoardCollaborationDocument } from './documentWriting.ts';

const SEEDS = Number(process.env.TEST_SEEDS ?? 40);
const STEPS = 150;
const PHOTO = 'f'.padEnd(64, '0');
const FRAME = { width: 800, height: 600 };
const documentId = 'board_collab_3f2c8a52-8d5e-4b1a-9c3d-0123456789ab';
const content = board({
  nodes: [
    node('a', {
      data: {
        assetId: PHOTO,
        textHtml: '벽 바닥 창 문',
        textStyle: { fontSize: 16 },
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

function layerOf(name: string) {
  return {
    layerId: `layer_of_${name}`,
    createdAt: '2030-01-01T00:00:00.000Z',
    name,
    promptSummary: '',
    opacity: 1,
    resultAssetId: 'a'.padEnd(64, '0'),
    maskAssetId: 'b'.padEnd(64, '0'),
    align: { sx: 1, sy: 1, tx: 0, ty: 0 },
    sizeRule: 'same',
    boardId: BOARD_ID,
    nodeId: 'a',
  };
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
  const own = { typed: '', items: [] as string[], layers: [] as string[], style: 0 };
  const data = () => binding.snapshot.nodes[0]?.data ?? {};
  const set = (changed: PlainRecord) => {
    const patches = [{ id: 'a', set: { data: changed } }];
    const commands = [{ commandId: 'edit', type: 'nodes.patch' as const, patches }];
    expect(commitCollaborationEnvelope(binding, { boardId: BOARD_ID, commands })).toMatchObject({ ok: true });
  };
  const isOnline = () => server.inboxes.has(inbox);
  const place = PLACES[number] as (typeof PLACES)[0];

  return {
    own,
    data,
    type(): void {
      const count = own.typed.length;
      const letter = count % 5 === 4 ? ' ' : String.fromCharCode(0xac00 + number * 1000 + count);
      const [before, after] = [place(own.typed), place(own.typed + letter)];
      own.typed += letter;
      set({ textHtml: String(data().textHtml).replace(before, after) });
    },
    addItem(): void {
      if (own.items.length === 3) return;
      const name = `item ${number}${own.items.length}`;
      own.items.push(name);
      const { table } = data();
      const row = Math.floor(random() * normalizeTable(table).rows);
      const added = applyTableCommand(table, { row, column: 0 }, { action: 'insert-row' });
      const written = applyTableCommand(added?.model, added?.selection, {
        action: 'change-cells',
        payload: { text: name },
      });
      set({ table: written?.model as never });
    },
    addLayer(): void {
      if (own.layers.length === 3) return;
      const name = `${number}${own.layers.length}`;
      own.layers.push(name);
      const layers = [...(layersOf({ data: data() })?.layers ?? []), layerOf(name)];
      const ids = layers.map(({ layerId }) => layerId);
      const view = { assetId: PHOTO, versionLayerId: ids.at(-1), visibleLayerIds: ids };
      const stack = { schema: 'tarvexbrd.layer-stack.v1', stackId: 'stack_one', ownerUserId: 'mina', frame: FRAME };
      set({ layerStack: { ...stack, layers, base: { sourceAssetId: PHOTO, ...FRAME }, view } as never });
    },
    changeStyle(): void {
      own.style += 1;
      set({ textStyle: { ...(data().textStyle as PlainRecord), [`style${number}`]: own.style } });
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

it.each(Array.from({ length: SEEDS }, (_, index) => index))(
  'keeps each edit exactly once after people were offline (seed %i)',
  (seed) => {
    const random = seededRandom(`offline ${seed}`);
    const server = createServer();
    const windows = Array.from({ length: 3 + (seed % 2) }, (_, number) => openWindow(server, number, random));
    const actions = ['type', 'type', 'type', 'addItem', 'addLayer', 'changeStyle'] as const;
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
    const typed = windows.map(({ own }) => own.typed);
    expect(first?.textHtml).toBe(`${typed[0]}벽 ${typed[2]}바닥 ${typed[3] ?? ''}창 문${typed[1]}`);
    const cells = normalizeTable(first?.table).cells.flatMap((cell) => cell?.text || []);
    expect(cells.sort()).toEqual(['1', '2', ...windows.flatMap(({ own }) => own.items), 'lamp', 'sofa']);
    const layers = layersOf({ data: first ?? {} })?.layers ?? [];
    expect(layers.map(({ name }) => name).sort()).toEqual(windows.flatMap(({ own }) => own.layers));
    const styles = windows.flatMap(({ own }, number): [string, PlainValue][] =>
      own.style ? [[`style${number}`, own.style]] : [],
    );
    expect(first?.textStyle).toEqual({ fontSize: 16, ...Object.fromEntries(styles) });
  },
);
