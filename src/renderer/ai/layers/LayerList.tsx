import { ChevronDown, ChevronUp, Eye, EyeOff, Pencil, Trash2 } from 'lucide-react';
import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import { useStore } from 'zustand';
import type { BoardNode } from '../../../shared/board/model.ts';
import {
  LAYER_ADJUST_KEYS,
  LAYER_ADJUST_LIMIT,
  type LayerAdjustKey,
  layerAdjustOf,
} from '../../../shared/layers/layerAdjust.ts';
import {
  type Layer,
  type LayerStackSnapshot,
  MAX_LAYER_NAME_LENGTH,
  numberLayers,
} from '../../../shared/layers/layerStack.ts';
import { type NodePicture, pictureOf } from '../../board/nodes/picture/pictureOf.ts';
import { InlineName } from '../../ui/InlineName.tsx';
import { IconButton } from '../../ui/index.ts';
import { SettingSlider } from '../kit/page/SettingFields.tsx';
import { Thumbnail } from '../kit/source/PictureGrid.tsx';
import type { LayerPlace } from './composeView.ts';
import styles from './Layers.module.css';
import { changeLayer, changesKey, layerChanges, withChanges } from './layerChanges.ts';
import type { LayerChange } from './layerRules.ts';

interface LayerListProps {
  canvas: LayerPlace;
  node: BoardNode;
  stack: LayerStackSnapshot;
}

/** Lists the layers, starting with the top one. */
export function LayerList({ canvas, node, stack }: LayerListProps) {
  const { t } = useTranslation('layers');
  const key = changesKey(canvas.board.boardId, node.id);
  const changes = useStore(layerChanges, (all) => all.get(key)?.changes);
  const isEditable = useStore(canvas.board.store, ({ editable }) => editable) && node.data.locked !== true;
  const [openId, setOpenId] = useState<string | null>(null);
  const shown = withChanges(stack, changes ?? []);
  const numbers = numberLayers(stack.layers);
  // The files of the layers are stored without the rotation on the board.
  const { turns } = pictureOf(node);
  const layers = shown?.layers.toReversed() ?? [];
  return (
    <ul className={styles.list}>
      {layers.map((layer, index) => (
        <LayerRow
          key={layer.layerId}
          canvas={canvas}
          layer={layer}
          turns={turns}
          name={layer.name ?? t('layer', { number: numbers.get(layer.layerId) })}
          isVisible={shown?.view.visibleLayerIds.includes(layer.layerId) === true}
          isFirst={index === 0}
          isLast={index === layers.length - 1}
          isEditable={isEditable}
          isOpen={layer.layerId === openId}
          onOpen={() => setOpenId(layer.layerId === openId ? null : layer.layerId)}
          onChange={(change) => changeLayer(canvas, node.id, change)}
        />
      ))}
      <li className={styles.layer}>
        <div className={styles.row}>
          <span className={styles.thumbnail}>
            <Thumbnail assets={canvas.assets} assetId={stack.base.sourceAssetId} turns={turns} />
          </span>
          <span className={styles.name}>{t('original')}</span>
        </div>
      </li>
    </ul>
  );
}

interface LayerRowProps {
  canvas: LayerPlace;
  layer: Layer;
  turns: NodePicture['turns'];
  name: string;
  isVisible: boolean;
  isFirst: boolean;
  isLast: boolean;
  isEditable: boolean;
  isOpen: boolean;
  onOpen: () => void;
  onChange: (change: LayerChange) => void;
}

function LayerRow({
  canvas,
  layer,
  turns,
  name,
  isVisible,
  isFirst,
  isLast,
  isEditable,
  isOpen,
  ...on
}: LayerRowProps) {
  const { t } = useTranslation('layers');
  const [isNaming, setNaming] = useState(false);
  const { layerId, resultAssetId, promptSummary } = layer;
  return (
    <li className={styles.layer} data-open={isOpen || undefined} data-hidden={!isVisible || undefined}>
      <div className={styles.row}>
        <IconButton
          icon={isVisible ? Eye : EyeOff}
          size="sm"
          label={t(isVisible ? 'hide' : 'show')}
          disabled={!isEditable}
          onClick={() => on.onChange({ kind: 'visibility', layerId, isVisible: !isVisible })}
        />
        <span className={styles.thumbnail}>
          <Thumbnail assets={canvas.assets} assetId={resultAssetId} turns={turns} />
        </span>
        {isNaming ? (
          <InlineName
            name={name}
            label={t('rename')}
            maxLength={MAX_LAYER_NAME_LENGTH}
            onDone={(next) => {
              setNaming(false);
              if (next && next !== name) on.onChange({ kind: 'name', layerId, name: next });
            }}
          />
        ) : (
          <button type="button" className={styles.name} aria-expanded={isOpen} data-entry onClick={on.onOpen}>
            <span>{name}</span>
            {promptSummary && <small>{promptSummary}</small>}
          </button>
        )}
      </div>
      {isOpen && isEditable && (
        <>
          <LayerSliders layer={layer} onChange={on.onChange} />
          <div className={styles.buttons}>
            <IconButton icon={Pencil} size="sm" label={t('rename')} onClick={() => setNaming(true)} />
            <IconButton
              icon={ChevronUp}
              size="sm"
              label={t('up')}
              disabled={isFirst}
              onClick={() => on.onChange({ kind: 'move', layerId, direction: 'up' })}
            />
            <IconButton
              icon={ChevronDown}
              size="sm"
              label={t('down')}
              disabled={isLast}
              onClick={() => on.onChange({ kind: 'move', layerId, direction: 'down' })}
            />
            <IconButton
              icon={Trash2}
              size="sm"
              label={t('remove')}
              onClick={() => on.onChange({ kind: 'remove', layerId })}
            />
          </div>
        </>
      )}
    </li>
  );
}

function LayerSliders({ layer, onChange }: { layer: Layer; onChange: LayerRowProps['onChange'] }) {
  const { t } = useTranslation('layers');
  const { layerId, opacity } = layer;
  const adjust = layerAdjustOf(layer);
  const setOpacity = (percent: number) => onChange({ kind: 'opacity', layerId, opacity: percent / 100 });
  const setAdjust = (key: LayerAdjustKey, value: number) =>
    onChange({ kind: 'adjust', layerId, adjust: { ...adjust, [key]: value } });
  const percent = Math.round(opacity * 100);
  return (
    <div className={styles.sliders}>
      <SettingSlider
        label={t('opacity')}
        shown={`${percent}%`}
        min={0}
        max={100}
        value={percent}
        onChange={setOpacity}
        onReset={() => setOpacity(100)}
      />
      {LAYER_ADJUST_KEYS.map((key) => (
        <SettingSlider
          key={key}
          label={t(key)}
          shown={String(adjust[key])}
          min={-LAYER_ADJUST_LIMIT}
          max={LAYER_ADJUST_LIMIT}
          startPointValue={0}
          value={adjust[key]}
          onChange={(value) => setAdjust(key, value)}
          onReset={() => setAdjust(key, 0)}
        />
      ))}
    </div>
  );
}
