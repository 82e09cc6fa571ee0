/** The menus of an open document. Their keyboard shortcuts are defined in `shortcuts.ts`. */
import type { Size } from '../../../shared/board/model.ts';
import type { ImageLayer } from '../../../shared/imageEditor/imageDocument.ts';
import { textOf as translate } from '../../locales/index.ts';
import type { MenuGroup } from '../../ui/index.ts';
import { contentOverflow } from '../document/documentActions.ts';
import type { EditorParts } from '../page/editorContext.ts';
import { hitLayers, textBox } from './hitLayers.ts';
import { hasUnfinishedEdit, type ImageEditor } from './imageEditor.ts';
import type { LayerCommands } from './layerCommands.ts';

/**
 * The menus pass these names to `openDialog`: `imageMenu` asks for 'imageSize' and 'canvasSize',
 * `selectMenu` for 'growSelection'.
 */
export type DialogName = 'imageSize' | 'canvasSize' | 'growSelection' | 'newDoc';

/**
 * Work that the menus leave to their caller. `editMenu` takes only the three clipboard functions,
 * `imageMenu` and `selectMenu` only `openDialog`. The functions are used as entry callbacks or
 * called from them, so building a menu runs none of them.
 */
export interface MenuActions {
  openDialog: (dialog: DialogName) => void;
  copy: () => void;
  cut: () => void;
  paste: () => void;
}

/**
 * Reads the state once and returns plain data, so the disabled flags and the colors are those of
 * the moment of the call. The menu has to be built again after a change. A read-only document
 * disables each entry that would edit it, but not copying. Several commands are handed over as
 * bare references, so they must work without being called on their object.
 */
export function editMenu({ editor, commands, layers }: EditorParts, { copy, cut, paste }: MenuActions): MenuGroup[] {
  const { canUndo, canRedo } = editor.document.state.getState();
  // An unfinished edit also enables the undo entry, even while the history is empty: with
  // `canUndo` false and `canCancel` true, `disabled` is false. Redo depends on the history alone.
  const canCancel = hasUnfinishedEdit(editor.ui.getState());
  const isFixed = editor.isReadOnly;
  const { foreground, background } = editor.doc();
  return [
    {
      entries: [
        {
          label: translate('common:actions.undo'),
          shortcut: 'Mod+Z',
          disabled: !canUndo && !canCancel,
          run: editor.undo,
        },
        {
          label: translate('common:actions.redo'),
          shortcut: 'Mod+Shift+Z',
          disabled: !canRedo,
          run: editor.document.redo,
        },
      ],
    },
    {
      entries: [
        { label: translate('imageEditor:edit.cut'), shortcut: 'Mod+X', disabled: isFixed, run: cut },
        { label: translate('imageEditor:edit.copy'), shortcut: 'Mod+C', run: copy },
        { label: translate('imageEditor:edit.paste'), shortcut: 'Mod+V', disabled: isFixed, run: paste },
        { label: translate('imageEditor:edit.clear'), shortcut: 'Delete', disabled: isFixed, run: commands.clear },
      ],
    },
    {
      entries: [
        {
          label: translate('imageEditor:edit.fillForeground'),
          shortcut: 'Alt+Backspace',
          disabled: isFixed,
          // Fills with the color that was read when the menu was built, not with the one at the
          // time of the click.
          run: () => commands.fill(foreground),
        },
        {
          label: translate('imageEditor:edit.fillBackground'),
          shortcut: 'Mod+Backspace',
          disabled: isFixed,
          run: () => commands.fill(background),
        },
      ],
    },
    {
      entries: [
        {
          label: translate('imageEditor:transform.start'),
          shortcut: 'Mod+T',
          disabled: isFixed,
          run: () => layers.startTransform(),
        },
        { label: translate('imageEditor:transform.flipX'), disabled: isFixed, run: () => layers.flip('x') },
        { label: translate('imageEditor:transform.flipY'), disabled: isFixed, run: () => layers.flip('y') },
      ],
    },
  ];
}

/** The menu while a free transform is active. */
export function transformMenu({ editor, layers }: EditorParts): MenuGroup[] {
  // The first group changes the running transform and leaves it open, so several flips and
  // rotations can follow each other. Only the second group ends it, and both of its entries do so
  // through `endTransform`, where the flag tells whether the result is applied.
  return [
    {
      entries: [
        { label: translate('imageEditor:transform.flipX'), run: () => layers.transformBy('flipX') },
        { label: translate('imageEditor:transform.flipY'), run: () => layers.transformBy('flipY') },
        { label: translate('imageEditor:transform.rotateRight'), run: () => layers.transformBy('rotateRight') },
        { label: translate('imageEditor:transform.rotateLeft'), run: () => layers.transformBy('rotateLeft') },
      ],
    },
    {
      entries: [
        {
          label: translate('imageEditor:apply'),
          shortcut: 'Enter',
          run: () => editor.endTransform({ isApplied: true }),
        },
        {
          label: translate('common:actions.cancel'),
          shortcut: 'Escape',
          run: () => editor.endTransform({ isApplied: false }),
        },
      ],
    },
  ];
}

/**
 * Acts on the whole document, whereas the flips in `editMenu` go to the layer commands. Each entry
 * is disabled in a read-only document; two of them have a further condition, a selection for
 * cropping and overflowing content for revealing.
 */
export function imageMenu({ editor, commands }: EditorParts, { openDialog }: MenuActions): MenuGroup[] {
  const { selection, doc } = editor.document.state.getState();
  const disabled = editor.isReadOnly;
  // Measured on the same state snapshot as `doc`, so that `frameWith` later combines a size and an
  // overflow that belong together. A falsy result disables the entry that reveals everything.
  const overflow = contentOverflow(doc, textBox);
  return [
    {
      entries: [
        {
          label: `${translate('imageEditor:image.size')}…`,
          shortcut: 'Mod+Alt+I',
          disabled,
          run: () => openDialog('imageSize'),
        },
        {
          label: `${translate('imageEditor:image.canvas')}…`,
          shortcut: 'Mod+Alt+C',
          disabled,
          run: () => openDialog('canvasSize'),
        },
        {
          label: translate('imageEditor:image.cropToSelection'),
          disabled: disabled || !selection,
          run: commands.cropToSelection,
        },
        {
          label: translate('imageEditor:image.revealAll'),
          disabled: disabled || !overflow,
          // The entry is disabled without an overflow, but the callback checks again, because
          // `frameWith` needs the four distances.
          run: () => overflow && editor.crop(frameWith(doc, overflow)),
        },
      ],
    },
    {
      entries: [
        { label: translate('imageEditor:image.rotateRight'), disabled, run: () => commands.rotate(1) },
        { label: translate('imageEditor:image.rotateLeft'), disabled, run: () => commands.rotate(-1) },
        { label: translate('imageEditor:image.rotateHalf'), disabled, run: () => commands.rotate(2) },
        { label: translate('imageEditor:image.flipX'), disabled, run: () => commands.flip('x') },
        { label: translate('imageEditor:image.flipY'), disabled, run: () => commands.flip('y') },
      ],
    },
  ];
}

/**
 * Turns the distances by which content sticks out into a crop frame that is larger than the
 * document. For 100 × 50 with left 10, top 4, right 5 and bottom 20, the frame starts at (-10, -4)
 * and measures 115 × 74.
 */
function frameWith(
  { width, height }: Size,
  { left, top, right, bottom }: Record<'left' | 'top' | 'right' | 'bottom', number>,
) {
  return { x: -left, y: -top, width: width + left + right, height: height + top + bottom };
}

export function selectMenu({ editor, commands }: EditorParts, { openDialog }: MenuActions): MenuGroup[] {
  // Only the lack of a selection disables these entries; read-only mode plays no part here.
  // Selecting everything stays possible in both cases, as it needs no earlier selection.
  const disabled = !editor.document.state.getState().selection;
  return [
    {
      entries: [
        { label: translate('imageEditor:select.all'), shortcut: 'Mod+A', run: commands.selectAll },
        { label: translate('imageEditor:select.none'), shortcut: 'Mod+D', disabled, run: commands.deselect },
        {
          label: translate('imageEditor:select.invert'),
          shortcut: 'Mod+Shift+I',
          disabled,
          run: commands.invertSelection,
        },
        { label: `${translate('imageEditor:select.grow')}…`, disabled, run: () => openDialog('growSelection') },
      ],
    },
  ];
}

export function viewMenu({ editor }: EditorParts): MenuGroup[] {
  const { doc } = editor.document.state.getState();
  // Adds a guide in the middle of the document. `at` is a coordinate on the named axis, so a guide
  // with axis 'x' takes half the width. Choosing the entry twice adds two guides at the same
  // place, since existing ones aren't compared.
  const addGuide = (axis: 'x' | 'y') =>
    editor.document.change((each) => {
      // Uses the document that `change` passes in, not the `doc` read above, so the size and the
      // guides are current at the click. Rounding keeps the position whole: a width of 101 gives
      // 51.
      const at = Math.round((axis === 'x' ? each.width : each.height) / 2);
      return { ...each, guides: [...(each.guides ?? []), { axis, at }] };
    });
  const disabled = editor.isReadOnly;
  return [
    {
      entries: [
        { label: translate('imageEditor:view.zoomIn'), shortcut: 'Mod+=', run: () => editor.zoomBy(2) },
        { label: translate('imageEditor:view.zoomOut'), shortcut: 'Mod+-', run: () => editor.zoomBy(-2) },
        { label: translate('imageEditor:view.fit'), shortcut: 'Mod+0', run: editor.fit },
        {
          label: translate('imageEditor:view.pixels'),
          shortcut: 'Mod+1',
          // Divides by the pixel ratio of the display so that one image pixel covers one physical
          // pixel: a ratio of 2 gives a zoom of 0.5. The ratio is read at the click, so it fits
          // the screen that the window is on then.
          run: () => editor.zoomTo(1 / devicePixelRatio),
        },
      ],
    },
    {
      entries: [
        { label: translate('imageEditor:view.guideX'), disabled, run: () => addGuide('x') },
        { label: translate('imageEditor:view.guideY'), disabled, run: () => addGuide('y') },
        {
          label: translate('imageEditor:view.clearGuides'),
          disabled: disabled || !doc.guides?.length,
          // Leaves an empty list instead of removing the field. The check above treats an empty
          // and an absent list alike, so the entry is disabled afterwards.
          run: () => editor.document.change((each) => ({ ...each, guides: [] })),
        },
      ],
    },
  ];
}

/**
 * A subset of `EditorParts`, so the layer menu can also be built where no `commands` are at hand.
 */
interface LayerMenuParts {
  editor: ImageEditor;
  layers: LayerCommands;
}

/**
 * Most entries need an active layer and a document that can be edited. Entries that don't apply
 * are left out by a falsy value in the list: renaming without a `rename` callback, ungrouping
 * unless the layer is a group, and rasterizing unless it is a text or a group.
 */
export function layerMenu({ editor, layers }: LayerMenuParts, rename?: () => void): MenuGroup[] {
  const layer = editor.activeLayer();
  const disabled = editor.isReadOnly || !layer;
  // Counts only the top level: a document with a single group of three layers has a length of 1,
  // so merging visible layers and flattening are disabled. Neither of the two needs an active
  // layer.
  const canMerge = editor.doc().layers.length > 1;
  return [
    {
      entries: [
        {
          label: translate('imageEditor:layers.duplicate'),
          shortcut: 'Mod+J',
          disabled,
          run: () => layers.copyToLayer(),
        },
        rename && { label: translate('imageEditor:layers.rename'), disabled, run: rename },
        { label: translate('imageEditor:layers.group'), shortcut: 'Mod+G', disabled, run: layers.group },
        layer?.type === 'group' && {
          label: translate('imageEditor:layers.ungroup'),
          shortcut: 'Mod+Shift+G',
          disabled,
          run: layers.ungroup,
        },
      ],
    },
    {
      entries: [
        { label: translate('imageEditor:layers.forward'), shortcut: 'Mod+]', disabled, run: () => layers.shift(1) },
        { label: translate('imageEditor:layers.backward'), shortcut: 'Mod+[', disabled, run: () => layers.shift(-1) },
      ],
    },
    { entries: maskEntries(layer, layers, editor.isReadOnly) },
    {
      entries: [
        (layer?.type === 'text' || layer?.type === 'group') && {
          label: translate('imageEditor:layers.rasterize'),
          disabled,
          run: layers.rasterize,
        },
        { label: translate('imageEditor:layers.mergeDown'), shortcut: 'Mod+E', disabled, run: layers.mergeDown },
        {
          label: translate('imageEditor:layers.mergeVisible'),
          shortcut: 'Mod+Shift+E',
          disabled: editor.isReadOnly || !canMerge,
          // `void` drops the return value, so the menu gets nothing to wait for.
          run: () => void layers.mergeVisible(),
        },
        {
          label: translate('imageEditor:layers.flatten'),
          disabled: editor.isReadOnly || !canMerge,
          run: () => void layers.flatten(),
        },
      ],
    },
    { entries: [{ label: translate('imageEditor:layers.remove'), danger: true, disabled, run: layers.remove }] },
  ];
}

/**
 * Returns the mask and clipping entries for `layerMenu`, or none without an active layer. The
 * labels name what a click will do, not the present state: a clipped layer offers to unclip, an
 * enabled mask to disable it.
 */
function maskEntries(layer: ImageLayer | undefined, layers: LayerCommands, isReadOnly: boolean): MenuGroup['entries'] {
  if (!layer) return [];
  const clip = {
    label: translate(layer.clipped ? 'imageEditor:layers.unclip' : 'imageEditor:layers.clip'),
    shortcut: 'Mod+Alt+G',
    disabled: isReadOnly,
    run: layers.toggleClipping,
  };
  // Without a mask there is nothing to toggle or remove, so adding one is the only mask entry.
  // Clipping doesn't depend on a mask and comes last in both cases.
  if (!layer.mask) {
    return [{ label: translate('imageEditor:layers.addMask'), disabled: isReadOnly, run: layers.addMask }, clip];
  }
  return [
    {
      label: translate(layer.mask.enabled ? 'imageEditor:layers.disableMask' : 'imageEditor:layers.enableMask'),
      disabled: isReadOnly,
      run: layers.toggleMask,
    },
    { label: translate('imageEditor:layers.removeMask'), disabled: isReadOnly, run: layers.removeMask },
    clip,
  ];
}

/** The context menu at the pointer: lists the layers there, the topmost first. */
export function layersUnderPointer(editor: ImageEditor, point: { x: number; y: number }): MenuGroup[] {
  // The hit test runs once, when the menu is built, and the entries keep its order. Layers are
  // then chosen by id, so equal or empty names cause no mix-up.
  const found = hitLayers(editor, point);
  return [
    {
      heading: translate('imageEditor:layers.here'),
      entries: found.map(({ id, name }) => ({
        label: name || translate('imageEditor:layers.untitled'),
        checked: editor.doc().activeLayerId === id,
        run: () => editor.chooseLayer(id),
      })),
    },
  ];
}
