/** Layer commands for the menus, the keyboard and the layers panel. Each command is one undo step. */
import { type Rect, unionOf } from '../../../shared/board/geometry/rects.ts';
import type { Point, Size } from '../../../shared/board/model.ts';
import { type AdjustmentKind, defaultAdjustmentParams } from '../../../shared/imageEditor/adjustments.ts';
import type { BlendMode } from '../../../shared/imageEditor/blendModes.ts';
import {
  type AdjustmentLayer,
  findLayer,
  type GroupLayer,
  type ImageLayer,
  type LayerMask,
  MAX_LAYER_NAME_LENGTH,
  type Matrix,
  mapLayers,
  type RasterLayer,
  walkLayers,
} from '../../../shared/imageEditor/imageDocument.ts';
import { cutText } from '../../../shared/records/texts.ts';
import { i18n } from '../../locales/index.ts';
import { confirm } from '../../ui/index.ts';
import { composeDocument } from '../document/compositing/composeDocument.ts';
import { mergeVisibleLayers, shownLayers, surfaceAlphaBounds } from '../document/documentActions.ts';
import type { ChangeOptions } from '../document/editorDocument.ts';
import { selectionOutlinePath } from '../document/selection.ts';
import { type Canvas, copyCanvas, createCanvas, penOf, type SurfaceField } from '../document/surfaces.ts';
import { contentBoxes } from './hitLayers.ts';
import { type FreeTransform, type ImageEditor, unlessBusy } from './imageEditor.ts';
import {
  activateLayer,
  addLayerAbove,
  changeLayer,
  changeLayers,
  copyOfLayer,
  groupLayers,
  type LayerPlace,
  moveLayers,
  placeOf,
  removeLayers,
  shiftLayer,
  shiftLayers,
  topLayers,
  unclipped,
  ungroupLayer,
  withLayers,
} from './layerEdits.ts';
import { COMMON_FIELDS, newLayerId, newRasterLayer, numberedName } from './newLayers.ts';
import { notifyEditor } from './notices.ts';
import {
  boxAfter,
  IDENTITY,
  moveBy,
  multiply,
  roundedOut,
  type SurfaceChange,
  transformLayers,
  withinCanvasLimit,
} from './transformLayer.ts';
import { liftPixels, visiblePixels } from './transformPixels.ts';

export type LayerCommands = ReturnType<typeof createLayerCommands>;

const FLIPS = { x: [-1, 0, 0, 1, 0, 0], y: [1, 0, 0, -1, 0, 0] } as const;
const TRANSFORM_STEPS = {
  flipX: FLIPS.x,
  flipY: FLIPS.y,
  rotateRight: [0, 1, -1, 0, 0, 0],
  rotateLeft: [0, -1, 1, 0, 0, 0],
} as const;
type LayerLook = Pick<RasterLayer, 'opacity' | 'visible'>;
export type TransformStep = keyof typeof TRANSFORM_STEPS;

function aboutMiddle({ x, y, width, height }: Rect, matrix: Matrix): Matrix {
  const middle = { x: x + width / 2, y: y + height / 2 };
  return multiply(moveBy(middle.x, middle.y), multiply(matrix, moveBy(-middle.x, -middle.y)));
}

export function createLayerCommands(editor: ImageEditor) {
  const { document, ui, doc } = editor;
  const chosen = () => ui.getState().selectedIds;

  /** Returns a transform of the selected pixels, or null if the active layer has none and is transformed as a whole. */
  function transformOfPixels(): FreeTransform | null {
    const { selection } = document.state.getState();
    if (!selection || ui.getState().editsMask || chosen().size !== 1) return null;
    const pixels = liftPixels(editor, selection);
    const seen = pixels && surfaceAlphaBounds(pixels.canvas);
    if (!seen) return null;
    const box = { ...seen, x: seen.x + pixels.box.x, y: seen.y + pixels.box.y };
    return { layerIds: chosen(), box, matrix: IDENTITY, pixels };
  }

  /** Returns a transform of the selected layers, or null if they are empty. */
  function transformOfLayers(): FreeTransform | null {
    const layers = topLayers(doc().layers, chosen());
    const box = unionOf(layers.flatMap((layer) => contentBoxes(layer, document.surfaces)));
    return box && { layerIds: new Set(layers.map(({ id }) => id)), box, matrix: IDENTITY };
  }

  /** Returns a mask that shows only the selection, or null if nothing is selected. */
  function maskOfSelection(layerId: string): { mask: LayerMask; change: ChangeOptions } | null {
    const { selection } = document.state.getState();
    if (!selection) return null;
    const { width, height } = doc();
    const canvas = createCanvas(width, height);
    const pen = penOf(canvas);
    pen.fillStyle = 'black';
    pen.fillRect(0, 0, width, height);
    pen.fillStyle = 'white';
    pen.fill(new Path2D(selectionOutlinePath(selection)));
    return {
      mask: { fill: 0, enabled: true, x: 0, y: 0, width, height },
      change: { surfaces: [[layerId, 'maskCanvas', canvas]], selection: null },
    };
  }

  /** Adds a layer, optionally with pixels, and makes it active. */
  function add(layer: ImageLayer, options: ChangeOptions = {}): void {
    const { activeLayerId } = doc();
    document.change((each) => addLayerAbove(each, activeLayerId, layer), options);
    editor.chooseLayer(layer.id);
  }

  function patch(id: string, changes: Partial<Pick<ImageLayer, 'name' | 'visible'>>): void {
    document.change((each) => changeLayer(each, id, (layer) => ({ ...layer, ...changes }) as ImageLayer));
  }

  /** Returns false if the user wants to keep the hidden layers, which a merge deletes. Groups often contain some. */
  async function canMerge(merged: readonly ImageLayer[]): Promise<boolean> {
    const count = [...walkLayers(merged)].filter(({ visible }) => !visible).length;
    if (count === 0) return true;
    const { layers } = doc();
    const title = i18n.t('imageEditor:layers.mergeHidden', { count });
    const message = i18n.t('imageEditor:layers.mergeHiddenDetail');
    const isConfirmed = await confirm({
      title,
      message,
      confirmLabel: i18n.t('imageEditor:layers.remove'),
      danger: true,
    });
    // An AI result that has arrived in the meantime would be lost.
    return isConfirmed && doc().layers === layers;
  }

  /** The user may move the merged layer later, so it keeps what is outside of the document. */
  function wholeBoxOf(layers: readonly ImageLayer[]): Rect {
    const frame = { x: 0, y: 0, width: doc().width, height: doc().height };
    const content = layers.flatMap((layer) => contentBoxes(layer, document.surfaces));
    return withinCanvasLimit(roundedOut(unionOf([frame, ...content]) ?? frame), frame);
  }

  /**
   * Merges several layers into one raster layer, at the position of the topmost one. It keeps the blend mode of the lowest
   * one. Otherwise, merged shadows would become gray patches.
   */
  async function merge(
    merged: readonly ImageLayer[],
    name: string,
    { box, ...look }: Partial<LayerLook> & { box?: Rect } = {},
  ): Promise<void> {
    const [lowest, top] = [merged.find(({ visible }) => visible), merged.at(-1)];
    if (!top || !(await canMerge(merged))) return;
    const current = doc();
    const { x, y, width, height } = box ?? wholeBoxOf(merged);
    // Without the layer that they are clipped to, clipped layers are drawn whole. The merged one is clipped instead.
    const isClipped = merged.every(({ clipped }) => clipped);
    const layers = merged.map((each) => shiftLayer(isClipped ? unclipped(each) : each, { x: -x, y: -y }));
    const canvas = composeDocument({ ...current, width, height }, document.surfaces, { layers });
    const layer: RasterLayer = {
      ...newRasterLayer(current, name),
      ...{ x, y, width, height },
      // Only groups can have "pass-through".
      blend: !lowest || lowest.blend === 'pass-through' ? 'normal' : lowest.blend,
      ...(isClipped && { clipped: true }),
      ...look,
    };
    const ids = new Set(merged.map(({ id }) => id));
    document.change(
      (each) => {
        const replaced = mapLayers(each.layers, (one) => (one.id === top.id ? layer : ids.has(one.id) ? [] : one));
        return { ...withLayers(each, replaced), activeLayerId: layer.id };
      },
      { surfaces: [[layer.id, 'canvas', canvas]] },
    );
    editor.chooseLayer(layer.id);
  }

  return {
    add,
    patch,
    addEmpty: () => add(newRasterLayer(doc())),
    addAdjustment(kind: AdjustmentKind): void {
      const addLayer = () => {
        const name = i18n.t(`imageEditor:adjust.kinds.${kind}`);
        const params = defaultAdjustmentParams(kind);
        const id = newLayerId();
        const { mask, change } = maskOfSelection(id) ?? {};
        // The kind and its parameters always match, which TypeScript can't see here.
        const layer = { ...COMMON_FIELDS, id, type: 'adjustment', name, kind, params, ...(mask && { mask }) };
        add(layer as AdjustmentLayer, change);
      };
      unlessBusy(editor, addLayer);
    },
    /** Changes all selected layers. */
    setOpacity(opacity: number): void {
      const ids = chosen();
      document.change((each) => changeLayers(each, ids, (layer) => ({ ...layer, opacity })), {
        mergeKey: `opacity-${[...ids].join()}`,
      });
    },
    /** Changes all selected layers that support the blend mode. */
    setBlend(blend: BlendMode): void {
      const canBlend = ({ type }: ImageLayer) =>
        type === 'group' || (type !== 'adjustment' && blend !== 'pass-through');
      document.change((each) =>
        changeLayers(each, chosen(), (layer) => (canBlend(layer) ? ({ ...layer, blend } as ImageLayer) : layer)),
      );
    },
    rename(id: string, name: string): void {
      const clean = cutText(name.trim(), MAX_LAYER_NAME_LENGTH);
      if (clean) patch(id, { name: clean });
    },
    remove(): void {
      // An open text would stay open, and the next letters would create it again.
      ui.setState({ textId: null });
      document.change((each) => removeLayers(each, chosen()));
    },
    move: (ids: ReadonlySet<string>, place: LayerPlace) => document.change((each) => moveLayers(each, ids, place)),
    /** Moves the layer one step up or down among its siblings. */
    shift(by: 1 | -1): void {
      const id = doc().activeLayerId;
      const place = id ? placeOf(doc(), id) : null;
      if (!id || !place) return;
      const index = place.index + (by > 0 ? 2 : -1);
      if (index >= 0) document.change((each) => moveLayers(each, new Set([id]), { ...place, index }));
    },
    duplicate(): void {
      const surfaces: SurfaceChange[] = [];
      let last: string | null = null;
      document.change(
        (each) =>
          topLayers(each.layers, chosen()).reduce((next, layer) => {
            const copied = new Map<string, string>();
            const copy = copyOfLayer(layer, newLayerId, copied);
            for (const [from, to] of copied) surfaces.push(...copiesOf(from, to));
            last = copy.id;
            const name = cutText(i18n.t('imageEditor:layers.copyOf', { name: layer.name }), MAX_LAYER_NAME_LENGTH);
            return addLayerAbove(next, layer.id, { ...copy, name });
          }, each),
        { surfaces },
      );
      editor.chooseLayer(last);
    },
    group(): void {
      const name = numberedName(doc(), i18n.t('imageEditor:layers.groupName'));
      const group: Pick<GroupLayer, 'id' | 'name'> = { id: newLayerId(), name };
      document.change((each) => groupLayers(each, chosen(), group));
      editor.chooseLayer(doc().activeLayerId);
    },
    ungroup(): void {
      document.change((each) => ungroupLayer(each, each.activeLayerId ?? ''));
      editor.chooseLayer(doc().activeLayerId);
    },
    /** Merges the selected layers, or the active layer with the one below it. */
    mergeDown(): void {
      const layers = topLayers(doc().layers, chosen());
      const [first] = layers;
      if (!first) return;
      if (layers.length > 1 || first.type === 'group') {
        void merge(layers, layers.at(-1)?.name ?? first.name);
        return;
      }
      const place = placeOf(doc(), first.id);
      const parent = findLayer(doc().layers, place?.parentId ?? null);
      const siblings = parent?.type === 'group' ? parent.children : doc().layers;
      const below = siblings[(place?.index ?? 0) - 1];
      if (!below) return;
      // Hidden pixels would be lost, because the merged layer only contains what is visible.
      if (below.visible && first.visible) void merge([below, first], below.name);
      else notifyEditor('imageEditor:notices.nothingToMerge');
    },
    flatten(): Promise<void> {
      const { layers, width, height } = doc();
      return merge(layers, i18n.t('imageEditor:layers.backgroundName'), { box: { x: 0, y: 0, width, height } });
    },
    setCollapsed(id: string, collapsed: boolean): void {
      // Like activating a layer, this creates no undo step.
      document.annotate((each) =>
        changeLayer(each, id, (layer) => (layer.type === 'group' ? { ...layer, collapsed } : layer)),
      );
      const group = findLayer(doc().layers, id);
      // Otherwise, the next command would change layers that the panel no longer shows.
      if (collapsed && group?.type === 'group' && walkLayers(group.children).some((layer) => chosen().has(layer.id)))
        editor.chooseLayer(id);
    },
    /** Converts a text or a group to pixels. */
    rasterize(): void {
      const layer = editor.activeLayer();
      if (!layer || layer.type === 'adjustment') return;
      const { opacity, visible } = layer;
      void merge([{ ...layer, opacity: 1, visible: true }], layer.name, { opacity, visible });
    },

    /** Adds a mask that shows only the selection. Without a selection, everything stays visible. */
    addMask(): void {
      unlessBusy(editor, () => {
        const layer = editor.activeLayer();
        if (!layer || layer.mask) return;
        const { mask = { fill: 255, enabled: true }, change } = maskOfSelection(layer.id) ?? {};
        document.change((each) => changeLayer(each, layer.id, (one) => ({ ...one, mask })), change);
        ui.setState({ editsMask: true });
      });
    },
    toggleMask(): void {
      const id = doc().activeLayerId;
      if (!id) return;
      document.change((each) =>
        changeLayer(each, id, (layer) =>
          layer.mask ? { ...layer, mask: { ...layer.mask, enabled: !layer.mask.enabled } } : layer,
        ),
      );
    },
    removeMask(): void {
      const id = doc().activeLayerId;
      if (!id) return;
      document.change(
        (each) =>
          changeLayer(each, id, (layer) => {
            const { mask: _, ...rest } = layer;
            return layer.mask ? (rest as ImageLayer) : layer;
          }),
        { surfaces: [[id, 'maskCanvas', undefined]] },
      );
    },
    toggleClipping(): void {
      const id = doc().activeLayerId;
      if (!id) return;
      document.change((each) =>
        changeLayer(each, id, (layer) => (layer.clipped ? unclipped(layer) : { ...layer, clipped: true })),
      );
    },

    /** Copies the selected pixels of the active layer to a new layer, or the whole layer if nothing is selected. */
    copyToLayer(): void {
      unlessBusy(editor, () => {
        const { selection } = document.state.getState();
        const piece = selection && visiblePixels(editor, selection);
        const layer = { ...newRasterLayer(doc()), ...piece?.box };
        if (piece) add(layer, { surfaces: [[layer.id, 'canvas', piece.canvas]] });
        else this.duplicate();
      });
    },
    /**
     * Places the picture at `at`, or with its middle at `center`, by default that of the document. Without `at`, a picture that
     * is larger than the document is fitted to it, but keeps its pixels.
     */
    addPicture(canvas: Canvas, name: string, { center, at }: { at?: Point; center?: Point | undefined } = {}): void {
      const box = at ? { ...at, width: canvas.width, height: canvas.height } : placeFor(canvas, center);
      const layer = { ...newRasterLayer(doc(), name), ...box };
      const surfaces: readonly SurfaceChange[] = [[layer.id, 'canvas', canvas]];
      // With the old selection, the brush would do nothing on most of the new picture.
      const options = { surfaces, selection: null };
      if (ui.getState().textId === null) {
        add(layer, options);
        return;
      }
      // Large pictures take a while to load. A text that the user is writing by then stays open.
      document.change(
        (each) => activateLayer(addLayerAbove(each, each.activeLayerId, layer), each.activeLayerId),
        options,
      );
    },
    /**
     * Shows the transform handles around the selected pixels, or else around the selected layers. They are changed when the
     * transform is applied.
     */
    startTransform(): void {
      unlessBusy(editor, () => {
        editor.endTransform({ isApplied: true });
        const transform = transformOfPixels() ?? transformOfLayers();
        if (transform) ui.setState({ transform, crop: null, textId: null });
        else notifyEditor('imageEditor:notices.nothingToTransform');
      });
    },
    /** Quick successive key presses are combined into one undo step. */
    nudge(by: Point): void {
      // Like dragging, the arrow keys move only the selected pixels. They stay in the transform until it is applied, so that
      // what they pass over is not lost.
      unlessBusy(editor, () => {
        const transform = ui.getState().transform ?? transformOfPixels();
        if (transform)
          ui.setState({ transform: { ...transform, matrix: multiply(moveBy(by.x, by.y), transform.matrix) } });
        else document.change((each) => shiftLayers(each, chosen(), by), { mergeKey: `nudge-${[...chosen()].join()}` });
      });
    },
    flip(axis: 'x' | 'y'): void {
      const flipLayers = () => {
        const { width, height } = doc();
        // An adjustment has no pixels. Its mask is flipped like a photo that fills the document.
        const box = transformOfLayers()?.box ?? { x: 0, y: 0, width, height };
        transformLayers(document, chosen(), aboutMiddle(box, FLIPS[axis]));
      };
      unlessBusy(editor, flipLayers);
    },
    /** Changes the current free transform. */
    transformBy(change: TransformStep): void {
      const { transform } = ui.getState();
      if (!transform) return;
      const { box, matrix } = transform;
      ui.setState({
        transform: {
          ...transform,
          matrix: multiply(aboutMiddle(boxAfter(matrix, box), TRANSFORM_STEPS[change]), matrix),
        },
      });
    },
    async mergeVisible(): Promise<void> {
      const { width, height, layers } = doc();
      const shown = shownLayers(layers);
      if (shown.length > 1 && !(await canMerge(shown))) return;
      const box = wholeBoxOf(shown);
      // Only what is inside of the document is drawn. So the document gets the size of its content for the merge.
      const moved = layers.map((each) => (shown.includes(each) ? shiftLayer(each, { x: -box.x, y: -box.y }) : each));
      const whole = { ...doc(), width: box.width, height: box.height, layers: moved };
      const merged = mergeVisibleLayers(whole, document.surfaces, i18n.t('imageEditor:layers.mergedName'));
      if (!merged) {
        notifyEditor('imageEditor:notices.nothingToMerge');
        return;
      }
      const { activeLayerId } = merged.doc;
      const next = changeLayer(merged.doc, activeLayerId ?? '', (layer) => shiftLayer(layer, box));
      document.change(() => ({ ...next, width, height }), { surfaces: merged.surfaces });
      editor.chooseLayer(activeLayerId);
    },
  };

  function placeFor({ width, height }: Size, center?: Point): Rect {
    const frame = doc();
    const scale = Math.min(1, frame.width / width, frame.height / height);
    const { x, y } = (scale === 1 && center) || { x: frame.width / 2, y: frame.height / 2 };
    const size = { width: Math.round(width * scale) || 1, height: Math.round(height * scale) || 1 };
    return { x: Math.round(x - size.width / 2), y: Math.round(y - size.height / 2), ...size };
  }

  function copiesOf(from: string, to: string): SurfaceChange[] {
    const entry = document.surfaces.get(from);
    const fields: SurfaceField[] = ['canvas', 'maskCanvas'];
    return fields.flatMap((field) => {
      const source = entry?.[field];
      return source ? [[to, field, copyCanvas(source)] as const] : [];
    });
  }
}
