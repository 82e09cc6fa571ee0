/*
 * Checks that layers of one image survive when two people change them at the same time. A table
 * first passes base, own and other stacks straight to `mergeLayerStacks`, then a second one goes
 * through `withRowEdits` on whole boards. The last test runs random steps in two windows that
 * share a Yjs document state. Their updates travel from an outbox to a server list and from there
 * into the other window, while a list of own steps predicts the result. Both windows must have
 * exchanged everything before they are compared.
 */
import * as fc from 'fast-check';
import { expect, it } from 'vitest';
import * as Y from 'yjs';
import {
  applyRemoteUpdate,
  createCollaborationBinding,
  REMOTE_ORIGIN,
} from '../board/collaboration/collaborationBinding.ts';
import {
  commitCollaborationEnvelope,
  undoCollaborationStep,
  withRowEdits,
} from '../board/collaboration/collaborationCommits.ts';
import { createBoardCollaborationDocument } from '../board/collaboration/documentWriting.ts';
import { toBoardContent } from '../board/content/storedForm.ts';
import { isLayerImageOutdated, type Layer, type LayerStackSnapshot, layerImageOf, layersOf } from './layerStack.ts';
import { mergeLayerStacks } from './mergeLayerStacks.ts';
import { layerIdOf as idOf, imageOf, layer, PHOTO, stack } from './testLayers.ts';

const [a, b, c] = [layer('a'), layer('b'), layer('c')];
/**
 * The last row of the table below relies on 20 being the highest number of layers: `a` would be
 * the 21st, so it is dropped and their 20 stay.
 */
const many = Array.from({ length: 20 }, (_, index) => layer(`many${index}`));

// After the title come base, mine, theirs and the expected layers. Parentheses mark a hidden
// layer, and a number after the name is an opacity below 1. When one person keeps only `b` and the
// other only `a`, no layer remains, so the result is their stack with `a` hidden.
it.each([
  ['a new name and a new layer', stack([a]), stack([layer('a', { name: 'oak' })]), stack([a, b]), ['oak', 'b']],
  [
    'a hidden layer and another opacity',
    stack([a, b]),
    stack([a, b], ['a']),
    stack([a, layer('b', { opacity: 0.5 })]),
    ['(a)', 'b 0.5'],
  ],
  ['the first layers of both people', null, stack([a]), stack([b]), ['a', 'b']],
  ['a removed layer and a new one', stack([a, b]), stack([b]), stack([a, b, c]), ['b', 'c']],
  ['two removed layers, with which all are gone', stack([a, b]), stack([b]), stack([a]), ['(a)']],
  ['an undone first layer and the layer of somebody else', stack([a]), null, stack([a, b]), ['b']],
  ['a new layer and the first one, which somebody else has undone', stack([a]), stack([a, b]), null, ['b']],
  [
    'more layers than an image can have',
    stack(many.slice(1)),
    stack([...many.slice(1), a]),
    stack(many),
    many.map(({ name }) => name),
  ],
])('merges %s', (_case, base, mine, theirs, expected) => {
  const merged = mergeLayerStacks(base, mine, theirs);
  const shown = layersOf({ data: { layerStack: merged, assetId: PHOTO } });
  const words = shown?.layers.map(({ layerId, name, opacity }) => {
    const text = opacity < 1 ? `${name} ${opacity}` : name;
    return shown.view.visibleLayerIds.includes(layerId) ? text : `(${text})`;
  });
  expect(words).toEqual(expected);
  // Merging the same change into a result that already has it must alter nothing. With base a, b
  // and mine b, the result b, c neither gets `a` back nor loses `c`.
  expect(mergeLayerStacks(base, mine, merged)).toEqual(merged);
});

it.each([
  [
    'changed the same layer',
    stack([layer('a', { name: 'oak' })]),
    stack([layer('a', { name: 'ash' }), b]),
    ['oak', 'b'],
  ],
  ['removed the first layer', stack([a, b]), null, ['b']],
])(
  'keeps the layers of both when unsynced edits are added to a newer board, if others have %s',
  (_, mine, theirs, names) => {
    // Null leaves `layerStack` out of the data altogether, as for an image that never had layers.
    const boardWith = (layerStack: LayerStackSnapshot | null) =>
      toBoardContent({
        nodes: [{ id: 'photo', type: 'referenceNode', data: { assetId: PHOTO, ...(layerStack && { layerStack }) } }],
      });
    const edits = { base: boardWith(stack([a])), mine: boardWith(mine) };
    // Here the unsynced edits win a conflict: `oak` replaces `ash`, although `mergeLayerStacks`
    // itself prefers its third argument.
    const [photo] = withRowEdits(boardWith(theirs), edits).nodes;
    expect(photo && layersOf(photo)?.layers.map(({ name }) => name)).toEqual(names);
  },
);

/** Opens the board in a window that collects its updates in an outbox instead of sending them. */
function openWindow(state: Uint8Array, number: number) {
  const binding = createCollaborationBinding({ boardId: 'house', state });
  const outbox: Uint8Array[] = [];
  binding.doc.on('update', (update: Uint8Array, origin: unknown) => {
    // Updates that came from the server are left out, otherwise the window would send them back.
    if (origin !== REMOTE_ORIGIN) outbox.push(update);
  });
  // A window renames and fades only the layer with its own number. The two never compete for one
  // setting, so each can predict its layer without knowing the other's steps.
  const ownId = idOf(String(number));
  // A function, because the snapshot must be read anew after each edit, undo or received update.
  const data = () => binding.snapshot.nodes[0]?.data ?? {};
  const layers = () => layersOf({ data: data() })?.layers ?? [];
  function edit(command: object): void {
    const commands = [{ commandId: 'edit', ...command }] as never;
    // A rejected edit has to fail here, or `steps` would count a change that was never stored.
    expect(commitCollaborationEnvelope(binding, { boardId: 'house', commands })).toMatchObject({ ok: true });
  }
  /** Stores the changed layers and, like the program, an image that shows the layers that this window knows. */
  function show(changed: Layer[]): void {
    const next = stack(changed);
    // The id is derived from the fingerprint of the layers, which lets the end of the test tell
    // whether the image matches them.
    const assetId = imageOf(layerImageOf(next, '').fingerprint);
    const layerStack = { ...next, view: { ...next.view, assetId } };
    // Image, layers and fingerprint go into one patch, since the test counts them as a single step
    // to undo.
    const set = { data: { assetId, layerStack, layerImage: layerImageOf(next, assetId) } };
    edit({ type: 'nodes.patch', patches: [{ id: 'photo', set }] });
  }
  const change = (fields: Partial<Layer>) =>
    show(layers().map((each) => (each.layerId === ownId ? { ...each, ...fields } : each)));
  return {
    binding,
    outbox,
    received: 0,
    data,
    layers,
    /** What this window has changed, after each of its steps. */
    steps: [{ name: String(number), opacity: 1, added: 0, found: 0 }],
    act: {
      rename: (step: number) => change({ name: `${number} ${step}` }),
      fade: (step: number) => change({ opacity: 1 / (step + 1) }),
      add: (step: number) => show([...layers(), layer(`${number}_${step}`)]),
      // Writes the whole field with the entries known here, so entries added elsewhere in the
      // meantime survive only if the field is merged.
      analyze(step: number) {
        const value = { ...binding.snapshot.objectAnalysis, [`${number} ${step}`]: { items: [] } };
        edit({ type: 'shared.set', field: 'objectAnalysis', value });
      },
    },
  };
}

it('keeps the layers and found objects that two people change at the same time, and undoes only own steps', async () => {
  // `undo` and `receive` are listed twice to be drawn twice as often as the others.
  const what = fc.constantFrom('rename', 'fade', 'add', 'analyze', 'undo', 'undo', 'send', 'receive', 'receive');
  await fc.assert(
    fc.property(
      fc.array(fc.record({ number: fc.nat(1), what }), { minLength: 5, maxLength: 40 }),
      fc.nat(1),
      (actions, winner) => {
        const data = { assetId: PHOTO, layerStack: stack([layer('0'), layer('1')]) };
        const content = toBoardContent({
          nodes: [{ id: 'photo', type: 'referenceNode', position: { x: 0, y: 0 }, data }],
        });
        const documentId = 'board_collab_3f2c8a52-8d5e-4b1a-9c3d-0123456789ab';
        // Both windows start from the same encoded state. Two separately created documents would
        // have no common Yjs history to merge.
        const state = Y.encodeStateAsUpdate(
          createBoardCollaborationDocument({ boardId: 'house', documentId, content }),
        );
        const windows = [openWindow(state, 0), openWindow(state, 1)];
        // Yjs keeps the value of the larger client id.
        for (const [index, { binding }] of windows.entries()) binding.doc.clientID = index === winner ? 2 : 1;
        const server: Uint8Array[] = [];
        // `splice(0)` empties the outbox while returning its updates, so none is sent twice.
        const send = ({ outbox }: (typeof windows)[number]) => void server.push(...outbox.splice(0));
        const receive = (window: (typeof windows)[number]) => {
          // A window also gets its own updates back, which is harmless because Yjs ignores what a
          // document already contains.
          for (const update of server.slice(window.received)) applyRemoteUpdate(window.binding, update);
          window.received = server.length;
        };
        // Shared by both windows, so names, layer ids and analysis keys never repeat.
        let step = 0;
        for (const { number, what } of actions) {
          const window = windows[number] as (typeof windows)[number];
          const [last] = window.steps;
          if (what === 'send') send(window);
          else if (what === 'receive') receive(window);
          else if (what === 'undo') {
            // Drops the newest own step only if something was undone. After rename 1 and fade 2 in
            // window 0, one undo expects the name `0 1` with opacity 1 again, whatever the other
            // window did.
            if (undoCollaborationStep(window.binding)) window.steps.shift();
          } else if (last) {
            step += 1;
            window.act[what](step);
            const { added, found } = last;
            const changed = {
              rename: { name: `${number} ${step}` },
              fade: { opacity: 1 / (step + 1) },
              add: { added: added + 1 },
              analyze: { found: found + 1 },
            };
            // The newest state comes first and differs from the previous one in a single field.
            window.steps.unshift({ ...last, ...changed[what] });
          }
        }
        // One round isn't enough: whatever is sent at its end still has to be received in the
        // next.
        while (windows.some(({ outbox, received }) => outbox.length || received < server.length)) {
          windows.forEach(receive);
          windows.forEach(send);
        }
        const [first, second] = windows;
        expect(second?.binding.snapshot).toEqual(first?.binding.snapshot);
        const expected = windows.flatMap(({ steps: [last] }) => last ?? []);
        const shown = first?.layers() ?? [];
        // The layers are looked up in the order of the windows, so each is compared with the steps
        // of its owner.
        expect(['0', '1'].map((name) => shown.find(({ layerId }) => layerId === idOf(name)))).toMatchObject(
          expected.map(({ name, opacity }) => ({ name, opacity })),
        );
        const total = (key: 'added' | 'found') => expected.reduce((sum, last) => sum + last[key], 0);
        // The two layers from the start are not counted in `added`.
        expect(shown.length - 2).toBe(total('added'));
        expect(Object.keys(first?.binding.snapshot.objectAnalysis ?? {})).toHaveLength(total('found'));
        // The image must show exactly these layers, or be created again.
        const node = { data: first?.data() ?? {} };
        // If one window renames while the other adds a layer, neither stored image shows both
        // changes. Then the ids differ and the image must count as outdated.
        const isShown = node.data.assetId === imageOf(layerImageOf(stack(shown), '').fingerprint);
        expect(isShown || isLayerImageOutdated(node)).toBe(true);
      },
    ),
    { numRuns: 100 },
  );
});
