/** The settings of the selected tool. */
import type { ReactNode } from 'react';
import { useTranslation } from 'react-i18next';
import { useStore } from 'zustand';
import { Button, Checkbox, Select } from '../../ui/index.ts';
import { useEditorUi, useImageEditor } from '../page/editorContext.ts';
import { toolOf } from '../tools/toolList.ts';
import { setToolOptions, type ToolOptions, toolOptions } from '../tools/toolOptions.ts';
import { chooseCropRatio } from '../tools/viewTools.ts';
import { Amount } from './Amount.tsx';
import styles from './OptionBar.module.css';
import { TextOptions } from './TextOptions.tsx';

/**
 * Shows the icon and name of the current tool, followed by the fields that `Options` picks for its
 * id. The fields read their values from the `toolOptions` store and most write back with
 * `setToolOptions`. Since nothing is kept in the components, replacing the fields when the tool
 * changes loses no setting.
 */
export function OptionBar() {
  const { t } = useTranslation('imageEditor');
  // Renamed with a capital letter, because JSX treats lowercase names as HTML elements.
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

/**
 * Picks the fields by tool id. Tools in the same group of cases share one component, which gets
 * the id if it has to tell them apart.
 */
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
    // A tool without settings ends up here, so a new one needs either a case above or an entry in
    // `hints`.
    default:
      return <Hint tool={tool} />;
  }
}

function Hint({ tool }: { tool: string }) {
  const { t } = useTranslation('imageEditor');
  // Built inside the component, because the texts need the current translation.
  const hints = {
    rectSelect: t('options.selectHint'),
    ellipseSelect: t('options.selectHint'),
    lasso: t('options.selectHint'),
    polygonSelect: t('options.polygonHint'),
    objectSelect: t('options.objectHint'),
    eyedropper: t('options.eyedropperHint'),
  };
  // The cast only satisfies the types: an id without an entry gives undefined, and the span stays
  // empty.
  return <span className={styles.hint}>{hints[tool as keyof typeof hints]}</span>;
}

/**
 * The same four fields for three tools. Each tool has its own entry in the store, so a new brush
 * size doesn't change the eraser.
 */
export function BrushFields({ tool }: { tool: 'brush' | 'eraser' | 'clone' }) {
  const { t } = useTranslation('imageEditor');
  const { size, hardness, opacity, flow } = useStore(toolOptions)[tool];
  // Passes only the changed field, so the type is partial. The three tools share the shape of the
  // `brush` settings.
  const set = (changes: Partial<ToolOptions['brush']>) => setToolOptions(tool, changes);
  // The size goes up to 2000, so `Amount` uses its nonlinear scale. The other three are
  // percentages, while `BrushShape` expects a hardness from 0 to 1, so the value must be converted
  // before a dab is created. Hardness may be 0, but opacity and flow stop at 1, because at 0 a
  // stroke would be invisible.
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

function MoveOptions() {
  const { t } = useTranslation('imageEditor');
  const { layers, editor } = useImageEditor();
  const { autoSelect } = useStore(toolOptions).move;
  // The checkbox changes a stored setting, while the button starts an action on the layers. The
  // arrow function keeps the click event from being passed as an argument.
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
  // Takes the whole store, because the opacity comes from `fill` and the other values from the
  // selected tool. The price is a new render after a change to any tool's options.
  const options = useStore(toolOptions);
  const { tolerance, isContiguous, allLayers } = options[tool];
  // The tolerance is a plain number, so the empty unit removes the percent sign. Its maximum of
  // 100 is still on the linear scale of `Amount`.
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
  // The store has a boolean for the shape but the select needs strings, so it is translated in
  // both directions.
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

/**
 * All three shape tools share one entry in the store, so a stroke width set for a line also
 * applies to an outlined rectangle.
 */
function ShapeOptions({ tool }: { tool: 'rectangle' | 'ellipse' | 'line' }) {
  const { t } = useTranslation('imageEditor');
  const { isFilled, strokeWidth, radius } = useStore(toolOptions).shape;
  // A line has no area to fill, so it needs the stroke width whatever `isFilled` says. If
  // `isFilled` is set, the width is hidden for a rectangle but still shown for a line.
  const hasStroke = tool === 'line' || !isFilled;
  // Both amounts can go above 100 and therefore use the nonlinear scale: the middle of the slider
  // is a stroke width of 100 out of 400, or a radius of 250 out of 1000.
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

/**
 * Width to height. The same text is the stored value and the label, so it isn't translated.
 */
const RATIOS = ['1:1', '4:3', '3:2', '16:9', '3:4', '2:3', '9:16'];

function CropOptions() {
  const { t } = useTranslation('imageEditor');
  const { editor } = useImageEditor();
  const { ratio } = useStore(toolOptions).crop;
  // The select shows `free` if no ratio is stored, and `onChange` translates it back. Unlike the
  // other options, the choice goes through `chooseCropRatio` together with the editor, not
  // directly to `setToolOptions`.
  return (
    <>
      <Select
        className={styles.choice}
        aria-label={t('crop.ratio')}
        allowDeselect={false}
        size="sm"
        data={[{ value: 'free', label: t('crop.free') }, ...RATIOS.map((value) => ({ value, label: value }))]}
        value={ratio || 'free'}
        onChange={(next) => chooseCropRatio(editor, next === 'free' ? '' : (next ?? ''))}
      />
      <span className={styles.hint}>{t('crop.hint')}</span>
    </>
  );
}

function ZoomOptions() {
  const { t } = useTranslation('imageEditor');
  const { editor } = useImageEditor();
  // The second button shows one document pixel per physical screen pixel. On a screen with a pixel
  // ratio of 2, that is a zoom of 0.5. The ratio is read on each click, because it changes when
  // the window moves to another screen.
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
