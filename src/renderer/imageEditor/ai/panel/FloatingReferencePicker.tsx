import { FolderOpen } from 'lucide-react';
import { type KeyboardEvent, type ReactNode, useState } from 'react';
import { useTranslation } from 'react-i18next';
import type { Size } from '../../../../shared/board/model.ts';
import { messageOf } from '../../../../shared/errors/codedError.ts';
import type { ProjectId } from '../../../../shared/ids.ts';
import { type ImageLayer, walkLayers } from '../../../../shared/imageEditor/imageDocument.ts';
import { matchesQuery } from '../../../../shared/records/matchesQuery.ts';
import { SourcePicker } from '../../../ai/kit/source/SourcePicker.tsx';
import { sourceFailureText } from '../../../ai/kit/source/sourcePicture.ts';
import { storePicture } from '../../../ai/run/storePicture.ts';
import { addToast, Button, Popover, SearchField, Select, useEscape } from '../../../ui/index.ts';
import { composeDocument } from '../../document/compositing/composeDocument.ts';
import { contentBoxes } from '../../editor/hitLayers.ts';
import type { ImageEditor } from '../../editor/imageEditor.ts';
import { shiftLayer } from '../../editor/layerEdits.ts';
import { notifyEditor } from '../../editor/notices.ts';
import { useImageEditor } from '../../page/editorContext.ts';
import { LayerThumbnail } from '../../panels/LayerThumbnail.tsx';
import { aiPanel, type DraftReference } from '../aiPanelState.ts';
import styles from './FloatingReferencePicker.module.css';

interface PickerItem extends Size {
  id: string;
  kind: 'layer';
  layerId: string;
  label: string;
}

type SortOrder = 'order' | 'name';

interface FloatingReferencePickerProps {
  open: boolean;
  boardId: ProjectId | null;
  /** The button that opens the picker. */
  children: ReactNode;
  onClose: () => void;
  onPick: (reference: DraftReference) => void;
}

const LARGEST_SIDE = 2048;

/**
 * Chooses a reference picture for the AI: a layer of this document, or a picture from a board, the history or this
 * computer.
 */
export function FloatingReferencePicker({ open, boardId, children, onClose, onPick }: FloatingReferencePickerProps) {
  const { t } = useTranslation('imageEditor');
  const [isElsewhere, setElsewhere] = useState(false);
  useEscape(open, onClose);
  return (
    <>
      <Popover opened={open} onChange={(next) => !next && onClose()} position="left-start" trapFocus returnFocus>
        <Popover.Target>
          <span>{children}</span>
        </Popover.Target>
        <Popover.Dropdown>
          {open && (
            <div className={styles.picker}>
              <LayerItems boardId={boardId} onPick={onPick} onClose={onClose} />
              <Button
                size="sm"
                icon={FolderOpen}
                fullWidth
                onClick={() => {
                  onClose();
                  setElsewhere(true);
                }}
              >
                {t('picker.elsewhere')}
              </Button>
            </div>
          )}
        </Popover.Dropdown>
      </Popover>
      {isElsewhere && (
        <SourcePicker
          isForSettings
          boardId={boardId}
          onClose={() => setElsewhere(false)}
          onPick={({ assetId, name, boardId: from }) => onPick({ assetId, label: name, boardId: from })}
        />
      )}
    </>
  );
}

function LayerItems({
  boardId,
  onPick,
  onClose,
}: Pick<FloatingReferencePickerProps, 'boardId' | 'onPick' | 'onClose'>) {
  const { t } = useTranslation(['imageEditor', 'tools']);
  const { editor } = useImageEditor();
  // The list is only read once, so that items don't move while the user is about to click one.
  const [items] = useState(() => layerItems(editor.doc().layers));
  const [search, setSearch] = useState('');
  const [order, setOrder] = useState<SortOrder>('order');
  const found = items.filter(({ label }) => matchesQuery(label, search.trim()));
  const shown =
    order === 'name' ? found.toSorted((a, b) => a.label.localeCompare(b.label, undefined, { numeric: true })) : found;

  async function pick(layerId: string, label: string): Promise<void> {
    aiPanel.setState({ isStoringReference: true });
    try {
      const assetId = await storeLayer(editor, layerId, boardId);
      if (assetId) onPick({ assetId, label, boardId });
      else notifyEditor('imageEditor:ai.blocked.noLayer', { type: 'warning' });
    } catch (error) {
      console.warn('[ai] a layer could not be stored as a reference:', messageOf(error));
      addToast({ type: 'error', message: sourceFailureText(error) });
    }
    aiPanel.setState({ isStoringReference: false });
  }

  return (
    <>
      <div className={styles.header}>
        <SearchField label={t('picker.search')} value={search} disabled={items.length === 0} onChange={setSearch} />
        <Select
          aria-label={t('picker.sort')}
          allowDeselect={false}
          disabled={items.length === 0}
          data={[
            { value: 'order', label: t('picker.byOrder') },
            { value: 'name', label: t('picker.byName') },
          ]}
          value={order}
          onChange={(next) => setOrder(next === 'name' ? 'name' : 'order')}
        />
      </div>
      {shown.length === 0 && <p className={styles.empty}>{t('tools:common.pickerNoLayers')}</p>}
      {/* biome-ignore lint/a11y/noStaticElementInteractions: moves the focus between its buttons */}
      <div className={styles.grid} onKeyDown={moveInGrid}>
        {shown.map(({ id, layerId, label }) => (
          <button
            key={id}
            type="button"
            data-picker-item
            title={label}
            onClick={() => {
              onClose();
              void pick(layerId, label);
            }}
          >
            <ItemPicture editor={editor} layerId={layerId} />
            <span>{label}</span>
          </button>
        ))}
      </div>
    </>
  );
}

function layerItems(layers: readonly ImageLayer[]): PickerItem[] {
  return [...walkLayers(layers)].toReversed().flatMap((layer) => {
    if (layer.type !== 'raster' || layer.width === 0) return [];
    const { id: layerId, name: label, width, height } = layer;
    return [{ id: `layer:${layerId}`, kind: 'layer' as const, layerId, label, width, height }];
  });
}

function ItemPicture({ editor, layerId }: { editor: ImageEditor; layerId: string }) {
  const layer = [...walkLayers(editor.doc().layers)].find(({ id }) => id === layerId);
  return layer?.type === 'raster' ? <LayerThumbnail layerId={layerId} field="canvas" box={layer} /> : null;
}

async function storeLayer(editor: ImageEditor, layerId: string, boardId: ProjectId | null): Promise<string | null> {
  const doc = editor.doc();
  const layer = [...walkLayers(doc.layers)].find(({ id }) => id === layerId);
  const [box] = layer ? contentBoxes(layer, editor.document.surfaces) : [];
  if (!layer || !box) return null;
  const scale = Math.min(1, LARGEST_SIDE / Math.max(box.width, box.height));
  const shown = { ...shiftLayer(layer, { x: -box.x, y: -box.y }), visible: true, opacity: 1 };
  const canvas = composeDocument({ ...doc, ...box, layers: [shown] }, editor.document.surfaces, { scale });
  return storePicture(await canvas.convertToBlob({ type: 'image/png' }), { boardId, feature: 'reference' });
}

/** Moves the focus between the buttons of a grid with the arrow keys. */
export function moveInGrid(event: KeyboardEvent<HTMLElement>): void {
  const items = [...event.currentTarget.querySelectorAll<HTMLElement>('[data-picker-item]:not(:disabled)')];
  const index = items.indexOf(event.target as HTMLElement);
  const columns = getComputedStyle(event.currentTarget).gridTemplateColumns.split(' ').length;
  const steps: Readonly<Record<string, number>> = {
    ArrowLeft: -1,
    ArrowRight: 1,
    ArrowUp: -columns,
    ArrowDown: columns,
  };
  const step = steps[event.key];
  if (step === undefined || index < 0) return;
  event.preventDefault();
  items[Math.min(items.length - 1, Math.max(0, index + step))]?.focus();
}
