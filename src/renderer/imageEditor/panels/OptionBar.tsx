/** The settings of the tool in the hand. */
import { AlignCenter, AlignLeft, AlignRight, Bold, Italic } from 'lucide-react';
import type { ReactNode } from 'react';
import { useTranslation } from 'react-i18next';
import { useStore } from 'zustand';
import { findLayer, type TextLayer } from '../../../shared/imageEditor/imageDocument.ts';
import { Button, Checkbox, IconButton, NumberField, Select, Slider } from '../../ui/index.ts';
import { changeLayer } from '../editor/layerEdits.ts';
import { useEditorDocument, useEditorUi, useImageEditor } from '../page/editorContext.ts';
import { toolOf } from '../tools/toolList.ts';
import { setToolOptions, type ToolOptions, toolOptions } from '../tools/toolOptions.ts';
import { availableFonts } from './fonts.ts';
import styles from './OptionBar.module.css';

export function OptionBar() {
  const { t } = useTranslation('imageEditor');
  const { id, icon: Icon } = useEditorUi((state) => toolOf(state.tool));
  return (
    <div className={styles.bar} role="toolbar" aria-label={t('options.label')}>
      <span className={styles.tool}>
        <Icon size={16} strokeWidth={1.6} aria-hidden />
        {t(`tools.${id}`)}
      </span>
      <Options tool={id} />
    </div>
  );
}

function Options({ tool }: { tool: string }): ReactNode {
  switch (tool) {
    case 'brush':
    case 'eraser':
    case 'clone':
      return <BrushFields tool={tool} />;
    case 'move':
      return <MoveOptions />;
    case 'wand':
    case 'fill':
      return <ColorRangeOptions tool={tool} />;
    case 'gradient':
      return <GradientOptions />;
    case 'rectangle':
    case 'ellipse':
    case 'line':
      return <ShapeOptions tool={tool} />;
    case 'text':
      return <TextOptions />;
    case 'crop':
      return <CropOptions />;
    case 'hand':
    case 'zoom':
      return <ZoomOptions />;
    default:
      return <Hint tool={tool} />;
  }
}

function Hint({ tool }: { tool: string }) {
  const { t } = useTranslation('imageEditor');
  const hints = {
    rectSelect: t('options.selectHint'),
    ellipseSelect: t('options.selectHint'),
    lasso: t('options.selectHint'),
    polygonSelect: t('options.polygonHint'),
    objectSelect: t('options.objectHint'),
    eyedropper: t('options.eyedropperHint'),
  };
  return <span className={styles.hint}>{hints[tool as keyof typeof hints]}</span>;
}

export function BrushFields({ tool }: { tool: 'brush' | 'eraser' | 'clone' }) {
  const { t } = useTranslation('imageEditor');
  const { size, hardness, opacity, flow } = useStore(toolOptions)[tool];
  const set = (changes: Partial<ToolOptions['brush']>) => setToolOptions(tool, changes);
  return (
    <>
      <Amount
        label={t('options.size')}
        value={size}
        min={1}
        max={2000}
        unit="px"
        onChange={(next) => set({ size: next })}
      />
      <Amount label={t('options.hardness')} value={hardness} onChange={(next) => set({ hardness: next })} />
      <Amount label={t('options.opacity')} value={opacity} min={1} onChange={(next) => set({ opacity: next })} />
      <Amount label={t('options.flow')} value={flow} min={1} onChange={(next) => set({ flow: next })} />
    </>
  );
}

interface AmountProps {
  label: string;
  value: number;
  min?: number;
  max?: number;
  unit?: string;
  onChange: (value: number) => void;
}

/** Small sizes need finer steps than large ones. */
const toSlider = (value: number, max: number) => (max > 100 ? Math.sqrt(value / max) * 100 : value);
const fromSlider = (value: number, max: number) => Math.round(max > 100 ? (value / 100) ** 2 * max : value);

function Amount({ label, value, min = 0, max = 100, unit = '%', onChange }: AmountProps) {
  return (
    <div className={styles.amount}>
      <span>{label}</span>
      <Slider
        size={3}
        label={null}
        thumbLabel={label}
        value={toSlider(value, max)}
        onChange={(next) => onChange(Math.max(min, fromSlider(next, max)))}
      />
      <NumberField
        size="sm"
        hideControls
        aria-label={label}
        value={value}
        min={min}
        max={max}
        suffix={unit === '%' ? '%' : ''}
        onChange={(next) => typeof next === 'number' && next >= min && next <= max && onChange(next)}
      />
    </div>
  );
}

function MoveOptions() {
  const { t } = useTranslation('imageEditor');
  const { layers, editor } = useImageEditor();
  const { autoSelect } = useStore(toolOptions).move;
  return (
    <>
      <Checkbox
        label={t('options.autoSelect')}
        checked={autoSelect}
        onChange={(event) => setToolOptions('move', { autoSelect: event.currentTarget.checked })}
      />
      <Button size="sm" disabled={editor.isReadOnly} onClick={() => layers.startTransform()}>
        {t('transform.start')}
      </Button>
    </>
  );
}

function ColorRangeOptions({ tool }: { tool: 'wand' | 'fill' }) {
  const { t } = useTranslation('imageEditor');
  const options = useStore(toolOptions);
  const { tolerance, isContiguous, allLayers } = options[tool];
  return (
    <>
      <Amount
        label={t('options.tolerance')}
        value={tolerance}
        max={100}
        unit=""
        onChange={(next) => setToolOptions(tool, { tolerance: next })}
      />
      {tool === 'fill' && (
        <Amount
          label={t('options.opacity')}
          value={options.fill.opacity}
          min={1}
          onChange={(next) => setToolOptions('fill', { opacity: next })}
        />
      )}
      <Checkbox
        label={t('options.contiguous')}
        checked={isContiguous}
        onChange={(event) => setToolOptions(tool, { isContiguous: event.currentTarget.checked })}
      />
      <Checkbox
        label={t('options.allLayers')}
        checked={allLayers}
        onChange={(event) => setToolOptions(tool, { allLayers: event.currentTarget.checked })}
      />
    </>
  );
}

function GradientOptions() {
  const { t } = useTranslation('imageEditor');
  const { isRadial, isTransparent, opacity } = useStore(toolOptions).gradient;
  return (
    <>
      <Select
        className={styles.choice}
        aria-label={t('options.gradientShape')}
        allowDeselect={false}
        size="sm"
        data={[
          { value: 'linear', label: t('options.linear') },
          { value: 'radial', label: t('options.radial') },
        ]}
        value={isRadial ? 'radial' : 'linear'}
        onChange={(next) => setToolOptions('gradient', { isRadial: next === 'radial' })}
      />
      <Amount
        label={t('options.opacity')}
        value={opacity}
        min={1}
        onChange={(next) => setToolOptions('gradient', { opacity: next })}
      />
      <Checkbox
        label={t('options.toTransparent')}
        checked={isTransparent}
        onChange={(event) => setToolOptions('gradient', { isTransparent: event.currentTarget.checked })}
      />
    </>
  );
}

function ShapeOptions({ tool }: { tool: 'rectangle' | 'ellipse' | 'line' }) {
  const { t } = useTranslation('imageEditor');
  const { isFilled, strokeWidth, radius } = useStore(toolOptions).shape;
  const hasStroke = tool === 'line' || !isFilled;
  return (
    <>
      {tool !== 'line' && (
        <Select
          className={styles.choice}
          aria-label={t('options.shapeLook')}
          allowDeselect={false}
          size="sm"
          data={[
            { value: 'fill', label: t('options.filled') },
            { value: 'stroke', label: t('options.outlined') },
          ]}
          value={isFilled ? 'fill' : 'stroke'}
          onChange={(next) => setToolOptions('shape', { isFilled: next === 'fill' })}
        />
      )}
      {hasStroke && (
        <Amount
          label={t('options.strokeWidth')}
          value={strokeWidth}
          min={1}
          max={400}
          unit="px"
          onChange={(next) => setToolOptions('shape', { strokeWidth: next })}
        />
      )}
      {tool === 'rectangle' && (
        <Amount
          label={t('options.radius')}
          value={radius}
          max={1000}
          unit="px"
          onChange={(next) => setToolOptions('shape', { radius: next })}
        />
      )}
    </>
  );
}

const ALIGNMENTS = [
  ['left', AlignLeft],
  ['center', AlignCenter],
  ['right', AlignRight],
] as const;

/** For the chosen text layer, and for the next new one. */
function TextOptions() {
  const { t } = useTranslation('imageEditor');
  const { editor } = useImageEditor();
  const options = useStore(toolOptions).text;
  const active = useEditorDocument(({ doc }) => findLayer(doc.layers, doc.activeLayerId));
  const layer = active?.type === 'text' ? active : null;
  const { font, size, leading, align, bold, italic } = layer ?? options;
  const fonts = availableFonts();
  const set = (changes: Partial<Pick<TextLayer, 'font' | 'size' | 'leading' | 'align' | 'bold' | 'italic'>>) => {
    setToolOptions('text', changes);
    if (!layer) return;
    const mergeKey = `text-${layer.id}-${Object.keys(changes).join()}`;
    const change = { ...layer, ...changes };
    editor.document.change((doc) => changeLayer(doc, layer.id, () => change), { mergeKey });
  };
  return (
    <>
      <Select
        className={styles.font}
        aria-label={t('text.font')}
        allowDeselect={false}
        size="sm"
        searchable
        data={fonts.includes(font) ? fonts : [font, ...fonts]}
        value={font}
        onChange={(next) => next && set({ font: next })}
      />
      <Amount
        label={t('options.size')}
        value={Math.round(size)}
        min={4}
        max={2000}
        unit="px"
        onChange={(next) => set({ size: next })}
      />
      <Amount
        label={t('text.leading')}
        value={leading}
        min={50}
        max={300}
        onChange={(next) => set({ leading: next })}
      />
      <div className={styles.cluster}>
        <IconButton icon={Bold} size="sm" label={t('text.bold')} pressed={bold} onClick={() => set({ bold: !bold })} />
        <IconButton
          icon={Italic}
          size="sm"
          label={t('text.italic')}
          pressed={italic}
          onClick={() => set({ italic: !italic })}
        />
        {ALIGNMENTS.map(([value, icon]) => (
          <IconButton
            key={value}
            icon={icon}
            size="sm"
            label={t(`text.${value}`)}
            pressed={align === value}
            onClick={() => set({ align: value })}
          />
        ))}
      </div>
    </>
  );
}

const RATIOS = ['1:1', '4:3', '3:2', '16:9', '3:4', '2:3', '9:16'];

function CropOptions() {
  const { t } = useTranslation('imageEditor');
  const { ratio } = useStore(toolOptions).crop;
  return (
    <>
      <Select
        className={styles.choice}
        aria-label={t('crop.ratio')}
        allowDeselect={false}
        size="sm"
        data={[{ value: 'free', label: t('crop.free') }, ...RATIOS.map((value) => ({ value, label: value }))]}
        value={ratio || 'free'}
        onChange={(next) => setToolOptions('crop', { ratio: next === 'free' ? '' : (next ?? '') })}
      />
      <span className={styles.hint}>{t('crop.hint')}</span>
    </>
  );
}

function ZoomOptions() {
  const { t } = useTranslation('imageEditor');
  const { editor } = useImageEditor();
  return (
    <>
      <Button size="sm" onClick={editor.fit}>
        {t('view.fit')}
      </Button>
      <Button size="sm" onClick={() => editor.zoomTo(1 / devicePixelRatio)}>
        {t('view.pixels')}
      </Button>
    </>
  );
}
