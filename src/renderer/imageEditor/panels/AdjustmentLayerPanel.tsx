/*
 * Shows one slider per parameter of an adjustment layer, and a histogram above them for the kind
 * `levels`. A moved slider calls `onChange`, the panel builds new parameters with
 * `setAdjustmentParam` and writes the layer back through `document.change`. The sliders keep no
 * value of their own: they show whatever `layer.params` holds on the next render.
 */
import { useMemo } from 'react';
import { useTranslation } from 'react-i18next';
import {
  type AdjustmentKind,
  type AdjustmentParams,
  rangesOf,
  setAdjustmentParam,
} from '../../../shared/imageEditor/adjustments.ts';
import type { AdjustmentLayer } from '../../../shared/imageEditor/imageDocument.ts';
import { SettingSlider } from '../../ai/kit/page/SettingFields.tsx';
import { levelsHistogram } from '../document/documentActions.ts';
import { changeLayer } from '../editor/layerEdits.ts';
import { useEditorDocument, useImageEditor } from '../page/editorContext.ts';
import styles from './LayersPanel.module.css';

export function AdjustmentLayerPanel({ layer }: { layer: AdjustmentLayer }) {
  const { editor } = useImageEditor();
  const { document } = editor;
  const revision = useEditorDocument((state) => state.revision);
  // The sliders of this layer don't change the pixels below it, but no other value tells whether those have changed.
  // biome-ignore lint/correctness/useExhaustiveDependencies: `revision` recalculates the histogram after each change
  const bins = useMemo(
    () => (layer.kind === 'levels' ? levelsHistogram(editor.doc(), document.surfaces, layer.id) : null),
    [layer.kind, layer.id, revision],
  );
  return (
    <AdjustmentControls
      kind={layer.kind}
      params={layer.params}
      histogram={bins}
      isReadOnly={editor.isReadOnly}
      onChange={(name, value) => {
        const params = setAdjustmentParam(layer.kind, layer.params, name, value);
        // The key is the same for each step of one slider's drag, but differs per layer and
        // parameter, so steps of two sliders never share one. The cast is needed because spreading
        // the layer loses the type link between `kind` and `params`.
        document.change((doc) => changeLayer(doc, layer.id, () => ({ ...layer, params }) as AdjustmentLayer), {
          mergeKey: `adjust-${layer.id}-${name}`,
        });
      }}
    />
  );
}

interface AdjustmentControlsProps {
  kind: AdjustmentKind;
  params: AdjustmentParams[AdjustmentKind];
  /**
   * Null for each kind but `levels`, which hides the histogram.
   */
  histogram: readonly number[] | null;
  isReadOnly: boolean;
  onChange: (name: string, value: number) => void;
}

function AdjustmentControls({ kind, params, histogram, isReadOnly, onChange }: AdjustmentControlsProps) {
  const { t } = useTranslation('imageEditor');
  // The sliders appear in the key order of `params`.
  const values = Object.entries<number>({ ...params });
  return (
    <div className={styles.adjustment}>
      {histogram && <LevelsHistogram bins={histogram} />}
      {values.map(([name, value]) => {
        // A parameter without a range falls back to a slider that can only be 0 or 1. A step below
        // 1 also switches the shown value to two decimals, so 0.5 reads "0.50".
        const { min, max, step, initial } = rangesOf(kind)[name] ?? { min: 0, max: 1, step: 1, initial: 0 };
        return (
          <SettingSlider
            key={name}
            label={t(`adjust.params.${name as 'hue'}`)}
            shown={step < 1 ? value.toFixed(2) : String(value)}
            startPointValue={initial}
            value={value}
            min={min}
            max={max}
            step={step}
            disabled={isReadOnly}
            onChange={(next) => onChange(name, next)}
            {...(!isReadOnly && { onReset: () => onChange(name, initial) })}
          />
        );
      })}
    </div>
  );
}

const HISTOGRAM_HEIGHT = 100;

/** Pure black and white are ignored for the scale, because they would often make all other bars invisibly small. */
export function histogramPath(bins: readonly number[]): string {
  // The slice keeps bins 1 to 254, and the lower limit of 1 prevents a division by zero when they
  // are all empty. With a largest inner bin of 200, a bin of 50 gets the height 100 * (1 - 0.25) =
  // 75, and a black bin of 900 is cut off at the top, at 0.
  const scale = Math.max(1, ...bins.slice(1, 255));
  const points = bins.map((count, bin) => `L${bin} ${HISTOGRAM_HEIGHT * (1 - Math.min(1, count / scale))}`);
  // In SVG, y grows downwards, so the baseline is at the full height.
  return `M0 ${HISTOGRAM_HEIGHT}${points.join('')}L255 ${HISTOGRAM_HEIGHT}Z`;
}

function LevelsHistogram({ bins }: { bins: readonly number[] }) {
  return (
    <svg className={styles.histogram} viewBox={`0 0 255 ${HISTOGRAM_HEIGHT}`} preserveAspectRatio="none" aria-hidden>
      <path d={histogramPath(bins)} />
    </svg>
  );
}
