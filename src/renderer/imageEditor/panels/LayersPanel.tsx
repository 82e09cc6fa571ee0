/*
 * Shows the layer tree as a flat list, with blend mode and opacity above it and the actions below.
 * The document holds the layers and the active id, the editor's UI state holds the selection, and
 * this component only keeps what is temporary: the drop target, the menu position and the renamed
 * row. `rowsOf` turns the tree into rows, and each `LayerRow` reports back through callbacks.
 * During a drag, rows set `drop`; the list then turns it into a place in the document and moves
 * the selection there.
 */
import { CircleDashed, Contrast, FolderPlus, MoreHorizontal, Plus, SquareDashedBottom, Trash2 } from 'lucide-react';
import { type DragEvent, Fragment, useState } from 'react';
import { useTranslation } from 'react-i18next';
import type { ProjectId } from '../../../shared/ids.ts';
import { ADJUSTMENT_RANGES, type AdjustmentKind } from '../../../shared/imageEditor/adjustments.ts';
import { BLEND_MODES, type BlendMode } from '../../../shared/imageEditor/blendModes.ts';
import { findLayer, type ImageLayer } from '../../../shared/imageEditor/imageDocument.ts';
import {
  ActionMenu,
  IconButton,
  ignoreDoubleClick,
  type MenuAnchor,
  PointMenu,
  Select,
  Slider,
} from '../../ui/index.ts';
import { AiLayerActions } from '../ai/panel/AiLayerActions.tsx';
import { AiRunWaitingRows } from '../ai/panel/AiRunWaitingRow.tsx';
import { layerRecipeReference } from '../ai/reopenRecipe.ts';
import { type LayerPlace, placeOf } from '../editor/layerEdits.ts';
import { layerMenu } from '../editor/menus.ts';
import { useEditorDocument, useEditorUi, useImageEditor } from '../page/editorContext.ts';
import { AdjustmentLayerPanel } from './AdjustmentLayerPanel.tsx';
import { type DropSide, LAYER_DRAG_TYPE, LayerRow } from './LayerRow.tsx';
import styles from './LayersPanel.module.css';

/**
 * `Object.keys` returns plain strings, hence the cast. The key order is also the order in the
 * menu.
 */
export const ADJUSTMENT_KINDS = Object.keys(ADJUSTMENT_RANGES) as AdjustmentKind[];

interface Row {
  layer: ImageLayer;
  depth: number;
}

/** Returns the visible rows, starting with the top layer. Layers of collapsed groups are left out. */
function rowsOf(layers: readonly ImageLayer[], depth = 0): Row[] {
  // `toReversed` makes a copy, so the document's own array keeps its order. The layers A and G,
  // where G is an open group with B and C, become the rows G, C, B, A with the depths 0, 1, 1, 0.
  return layers.toReversed().flatMap((layer) => {
    // A collapsed group keeps its own row; only its children are left out.
    const inside = layer.type === 'group' && !layer.collapsed ? rowsOf(layer.children, depth + 1) : [];
    return [{ layer, depth }, ...inside];
  });
}

interface LayersPanelProps {
  boardId: ProjectId | null;
  /** Called when the settings of a layer were loaded into the AI panel. */
  onReopened: () => void;
}

export function LayersPanel({ boardId, onReopened }: LayersPanelProps) {
  const { t } = useTranslation('imageEditor');
  const { editor, layers } = useImageEditor();
  const doc = useEditorDocument((state) => state.doc);
  // Painting changes the pixels but not the list of layers, so the thumbnails depend on the revision.
  const revision = useEditorDocument((state) => state.revision);
  const selectedIds = useEditorUi((state) => state.selectedIds);
  // The row and side last reported by `dragOver`. It is cleared when the drag leaves or ends with
  // a drop, so no marker stays behind.
  const [drop, setDrop] = useState<{ id: string; side: DropSide } | null>(null);
  const [menu, setMenu] = useState<MenuAnchor | null>(null);
  // A single id instead of a flag per row, so starting to rename one layer ends it for another.
  const [renamedId, setRenamedId] = useState<string | null>(null);
  // Undefined if no layer is active. The fields and buttons below have to cope with that.
  const active = findLayer(doc.layers, doc.activeLayerId);
  const recipe = layerRecipeReference(active);

  const rows = rowsOf(doc.layers);
  // Ids of the layers that have a row of their own, so layers in collapsed groups are missing.
  const shownIds = new Set(rows.map(({ layer }) => layer.id));

  // Selects the rows between the active layer and the clicked one, in the order of the list rather
  // than of the document.
  function selectTo(id: string): void {
    const ids = rows.map(({ layer }) => layer.id);
    // The active layer can be in a collapsed group.
    const activeId = doc.activeLayerId && shownIds.has(doc.activeLayerId) ? doc.activeLayerId : id;
    // The clicked row can be above or below the active one. With the rows A, B, C, D, the active
    // layer C and a click on A, the slice from 0 to 3 selects A, B and C, and C stays active. If
    // the active layer has no row, both indexes are the same and only the clicked layer is
    // selected.
    const [from, to] = [ids.indexOf(activeId), ids.indexOf(id)];
    editor.chooseLayers(ids.slice(Math.min(from, to), Math.max(from, to) + 1), activeId);
  }

  function dropOn(event: DragEvent): void {
    // Other drags, such as files, are left to the handlers further up.
    if (!event.dataTransfer.types.includes(LAYER_DRAG_TYPE)) return;
    event.preventDefault();
    const place = drop && placeAt(drop.id, drop.side);
    setDrop(null);
    // Moves the selection instead of reading the id from the drag data. This relies on `LayerRow`
    // selecting an unselected layer when its drag starts. Without a place, nothing moves.
    if (place) layers.move(selectedIds, place);
  }

  /** The list starts with the top layer, while the document stores it last. */
  function placeAt(id: string, side: DropSide): LayerPlace | null {
    const target = findLayer(doc.layers, id);
    // The index after the last child is the top of the group.
    if (side === 'inside' && target?.type === 'group') return { parentId: id, index: target.children.length };
    const place = placeOf(doc, id);
    // One index higher is one row further up. If B has the index 1 in A, B, C, dropping above it
    // gives 2, between B and C, and dropping below it gives 1, between A and B. The index counts
    // the layers as they are before the move, including the dragged ones.
    return place && { ...place, index: place.index + (side === 'above' ? 1 : 0) };
  }

  // Waiting rows without a source come first, and those with a source layer are placed directly
  // above its row. Both menus start renaming with the active id read at that moment from
  // `editor.doc()`, not with the one from this render. In read-only mode the whole footer is left
  // out.
  return (
    <section className={styles.panel} aria-label={t('layers.title')}>
      <LayerFields layer={active} />
      <ul className={styles.list} aria-label={t('layers.title')} onDragLeave={() => setDrop(null)} onDrop={dropOn}>
        <AiRunWaitingRows boardId={boardId} shownIds={shownIds} sourceId={null} depth={0} />
        {rows.map(({ layer, depth }) => (
          <Fragment key={layer.id}>
            <AiRunWaitingRows boardId={boardId} shownIds={shownIds} depth={depth} sourceId={layer.id} />
            <LayerRow
              layer={layer}
              depth={depth}
              revision={revision}
              isSelected={selectedIds.has(layer.id)}
              isRenamed={renamedId === layer.id}
              drop={drop?.id === layer.id ? drop.side : null}
              onDrop={(side) => setDrop({ id: layer.id, side })}
              onRename={(isRenamed) => setRenamedId(isRenamed ? layer.id : null)}
              onSelectTo={() => selectTo(layer.id)}
              onMenu={setMenu}
            />
          </Fragment>
        ))}
      </ul>
      {doc.layers.length === 0 && <p className={styles.empty}>{t('layers.empty')}</p>}
      {/* Not above the list: the rows would move after the first click, and a double click would rename another layer. */}
      {recipe && active && <AiLayerActions layer={active} recipe={recipe} boardId={boardId} onReopened={onReopened} />}
      {active?.type === 'adjustment' && <AdjustmentLayerPanel layer={active} />}
      {!editor.isReadOnly && (
        <footer className={styles.actions}>
          <IconButton
            icon={Plus}
            size="sm"
            tipSide="top"
            label={t('layers.add')}
            shortcut="Mod+Shift+N"
            onClick={layers.addEmpty}
          />
          <IconButton
            icon={FolderPlus}
            size="sm"
            tipSide="top"
            label={t('layers.group')}
            shortcut="Mod+G"
            disabled={selectedIds.size === 0}
            onClick={layers.group}
          />
          <IconButton
            icon={CircleDashed}
            size="sm"
            tipSide="top"
            label={t('layers.addMask')}
            disabled={!active || active.mask !== undefined}
            onClick={layers.addMask}
          />
          <ActionMenu
            align="start"
            groups={() => [
              {
                heading: t('adjust.title'),
                entries: ADJUSTMENT_KINDS.map((kind) => ({
                  label: t(`adjust.kinds.${kind}`),
                  run: () => layers.addAdjustment(kind),
                })),
              },
            ]}
          >
            <IconButton icon={Contrast} size="sm" tipSide="top" label={t('adjust.add')} />
          </ActionMenu>
          <IconButton
            icon={SquareDashedBottom}
            size="sm"
            tipSide="top"
            label={t('layers.clip')}
            pressed={active?.clipped === true}
            disabled={!active}
            onClick={layers.toggleClipping}
          />
          <span className={styles.gap} />
          {/* Wait until the menu has closed, because it then moves the focus back. */}
          <ActionMenu
            groups={() =>
              layerMenu({ editor, layers }, () => setTimeout(() => setRenamedId(editor.doc().activeLayerId)))
            }
          >
            <IconButton icon={MoreHorizontal} size="sm" tipSide="top" label={t('layers.more')} disabled={!active} />
          </ActionMenu>
          <IconButton
            icon={Trash2}
            size="sm"
            tipSide="top"
            label={t('layers.remove')}
            disabled={selectedIds.size === 0}
            onClick={ignoreDoubleClick(layers.remove)}
          />
        </footer>
      )}
      <PointMenu
        anchor={menu}
        groups={() => layerMenu({ editor, layers }, () => setRenamedId(editor.doc().activeLayerId))}
        onClose={() => setMenu(null)}
      />
    </section>
  );
}

/**
 * Blend mode and opacity of the active layer. Without a layer it stays in place but disabled, with
 * the values `normal` and 100%, so the list below doesn't jump.
 */
function LayerFields({ layer }: { layer: ImageLayer | undefined }) {
  const { t } = useTranslation('imageEditor');
  const { editor, layers } = useImageEditor();
  // The document stores a share from 0 to 1, while the slider works in percent: 0.5 is shown as
  // 50, and 50 is written back as 0.5.
  const percent = Math.round((layer?.opacity ?? 1) * 100);
  // Is true without a layer, so `isFixed || layer.type` below never reads from undefined.
  const isFixed = !layer || editor.isReadOnly;
  // Only groups offer `pass-through`. Adjustment layers can't change their blend mode here, but
  // their opacity can still be set.
  const modes = layer?.type === 'group' ? (['pass-through', ...BLEND_MODES] as const) : BLEND_MODES;
  return (
    <div className={styles.fields}>
      <Select
        size="sm"
        aria-label={t('layers.blend')}
        allowDeselect={false}
        disabled={isFixed || layer.type === 'adjustment'}
        maxDropdownHeight={420}
        data={modes.map((value) => ({ value, label: t(`blend.${value}`) }))}
        value={layer?.blend ?? 'normal'}
        onChange={(blend) => blend && layers.setBlend(blend as BlendMode)}
      />
      <div className={styles.opacity}>
        <span>{t('layers.opacity')}</span>
        <Slider
          size={3}
          label={null}
          thumbLabel={t('layers.opacity')}
          disabled={isFixed}
          value={percent}
          onChange={(next) => layers.setOpacity(next / 100)}
        />
        <output>{percent}%</output>
      </div>
    </div>
  );
}
