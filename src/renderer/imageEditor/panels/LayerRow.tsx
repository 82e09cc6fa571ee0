/*
 * Renders one layer as a list item with its visibility, fold, thumbnail, mask and name controls.
 * Clicks select the layer through `editor.chooseLayer` or change it through `layers`. While layers
 * are dragged over the row, it only reports the side with `onDrop`; the list around it performs
 * the move when the drag ends. The parent also owns the rename state and the drop marker, so that
 * at most one row shows each.
 */
import { ChevronDown, ChevronRight, Contrast, CornerLeftDown, Eye, EyeOff, Folder, Type } from 'lucide-react';
import { type DragEvent, useRef } from 'react';
import { useTranslation } from 'react-i18next';
import { type ImageLayer, MAX_LAYER_NAME_LENGTH } from '../../../shared/imageEditor/imageDocument.ts';
import { InlineName } from '../../ui/InlineName.tsx';
import { IconButton, type MenuAnchor } from '../../ui/index.ts';
import { useEditorDocument, useEditorUi, useImageEditor } from '../page/editorContext.ts';
import styles from './LayersPanel.module.css';
import { LayerThumbnail } from './LayerThumbnail.tsx';
import { LAYER_INDENT } from './layerIndent.ts';

/** The type of the drag data of layers. */
export const LAYER_DRAG_TYPE = 'application/x-image-layer';

/**
 * The sides as seen on the screen, where the top layer comes first. Only groups report `inside`.
 */
export type DropSide = 'above' | 'below' | 'inside';

interface LayerRowProps {
  layer: ImageLayer;
  depth: number;
  /** A new value renders the thumbnails again. */
  revision: number;
  /**
   * Several rows can be selected, but only the one whose id is `activeLayerId` is active.
   */
  isSelected: boolean;
  isRenamed: boolean;
  /**
   * The side to mark while a drag is over this row, otherwise null.
   */
  drop: DropSide | null;
  onDrop: (side: DropSide) => void;
  onRename: (isRenamed: boolean) => void;
  /** Selects all layers between the active layer and this one. */
  onSelectTo: () => void;
  onMenu: (anchor: MenuAnchor) => void;
}

export function LayerRow(props: LayerRowProps) {
  const { layer, depth, isSelected, isRenamed, drop, onDrop, onRename, onSelectTo, onMenu } = props;
  const { t } = useTranslation('imageEditor');
  const { editor, layers } = useImageEditor();
  const isActive = useEditorDocument(({ doc }) => doc.activeLayerId === layer.id);
  // The flag applies to the whole editor, so it is combined with `isActive`. Otherwise, each row
  // with a mask would mark it as the target.
  const editsMask = useEditorUi((state) => state.editsMask) && isActive;
  // The thumbnail button, which gets the focus back after renaming and after the context menu.
  const row = useRef<HTMLButtonElement>(null);
  const { id, name, visible, mask } = layer;

  // Shift selects a range, except on the mask, where the click handler uses Shift to switch the
  // mask on or off. Ctrl or Cmd adds to the selection.
  const choose = (event: { shiftKey: boolean; ctrlKey: boolean; metaKey: boolean }, isMask = false) => {
    if (event.shiftKey && !isMask) onSelectTo();
    else editor.chooseLayer(id, { adds: event.ctrlKey || event.metaKey, editsMask: isMask });
  };

  function dragOver(event: DragEvent<HTMLLIElement>): void {
    // Files are added by the page.
    if (!event.dataTransfer.types.includes(LAYER_DRAG_TYPE)) return;
    // Without this, the browser refuses the drop and the list never gets its `drop` event.
    event.preventDefault();
    const { top, height } = event.currentTarget.getBoundingClientRect();
    // In a row 40 pixels high, a pointer 8 pixels below the top gives 0.2, which means `above`
    // even for a group. At 20 pixels the share is 0.5: `inside` for a group, `below` for another
    // layer.
    const share = (event.clientY - top) / height;
    if (layer.type === 'group' && share > 0.25 && share < 0.75) onDrop('inside');
    else onDrop(share < 0.5 ? 'above' : 'below');
  }

  return (
    <li
      className={styles.row}
      style={{ paddingLeft: 4 + depth * LAYER_INDENT }}
      data-layer={id}
      data-selected={isSelected || undefined}
      data-hidden={!visible || undefined}
      data-drop={drop ?? undefined}
      draggable={!editor.isReadOnly && !isRenamed}
      onDragStart={(event) => {
        event.dataTransfer.effectAllowed = 'move';
        // During a drag, browsers reveal the types but not the data, so `dragOver` can only check
        // for this type.
        event.dataTransfer.setData(LAYER_DRAG_TYPE, id);
        // A drop moves the whole selection, so an unselected row has to be selected first.
        // Dragging a selected row keeps the others selected and takes them along.
        if (!editor.ui.getState().selectedIds.has(id)) editor.chooseLayer(id);
      }}
      onDragOver={dragOver}
      onContextMenu={(event) => {
        event.preventDefault();
        if (editor.isReadOnly) return;
        // A right click on a selected row keeps a selection of several layers, so the menu can act
        // on all of them.
        if (!isSelected) editor.chooseLayer(id);
        onMenu({ x: event.clientX, y: event.clientY, returnFocus: row.current });
      }}
    >
      <IconButton
        icon={visible ? Eye : EyeOff}
        size="sm"
        tipSide="left"
        label={t(visible ? 'layers.hide' : 'layers.show')}
        disabled={editor.isReadOnly}
        onClick={() => layers.patch(id, { visible: !visible })}
      />
      {layer.type === 'group' && (
        <button
          type="button"
          className={styles.fold}
          aria-label={t(layer.collapsed ? 'layers.expand' : 'layers.collapse')}
          aria-expanded={!layer.collapsed}
          onClick={() => layers.setCollapsed(id, !layer.collapsed)}
        >
          {layer.collapsed ? <ChevronRight size={14} aria-hidden /> : <ChevronDown size={14} aria-hidden />}
        </button>
      )}
      {layer.clipped && <CornerLeftDown className={styles.clipped} size={13} aria-label={t('layers.clip')} />}
      <button
        ref={row}
        type="button"
        className={styles.thumbnail}
        data-target={(isActive && !editsMask) || undefined}
        tabIndex={-1}
        aria-label={t('layers.editPixels', { name })}
        onClick={choose}
      >
        <LayerPicture layer={layer} />
      </button>
      {mask && (
        <button
          type="button"
          className={styles.thumbnail}
          data-target={editsMask || undefined}
          data-off={!mask.enabled || undefined}
          aria-label={t('layers.editMask', { name })}
          title={t('layers.maskHint')}
          onClick={(event) => (event.shiftKey && !editor.isReadOnly ? layers.toggleMask() : choose(event, true))}
        >
          <LayerThumbnail layerId={id} field="maskCanvas" box={mask} fill={mask.fill} />
        </button>
      )}
      {isRenamed ? (
        <InlineName
          name={name}
          label={t('layers.name')}
          maxLength={MAX_LAYER_NAME_LENGTH}
          returnTo={row}
          onDone={(next) => {
            // An empty result keeps the old name. Renaming ends in both cases.
            if (next) layers.rename(id, next);
            onRename(false);
          }}
        />
      ) : (
        <button
          type="button"
          className={styles.name}
          aria-pressed={isSelected}
          title={name}
          onClick={choose}
          onDoubleClick={() => !editor.isReadOnly && onRename(true)}
        >
          {name || t('layers.untitled')}
        </button>
      )}
    </li>
  );
}

function LayerPicture({ layer }: { layer: ImageLayer }) {
  const icons = { text: Type, group: Folder, adjustment: Contrast };
  // Has to come before the lookup, because `icons` has no entry for raster layers.
  if (layer.type === 'raster') return <LayerThumbnail layerId={layer.id} field="canvas" box={layer} />;
  const Icon = icons[layer.type];
  return <Icon size={16} strokeWidth={1.6} aria-hidden />;
}
