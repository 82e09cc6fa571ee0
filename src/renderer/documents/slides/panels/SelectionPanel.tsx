import { FabricImage } from 'fabric';
import {
  ArrowDownToLine,
  ArrowUpToLine,
  Copy,
  Crop,
  Group,
  Lock,
  LockOpen,
  MoveDown,
  MoveUp,
  Trash2,
  Ungroup,
} from 'lucide-react';
import { type KeyboardEvent, useState } from 'react';
import { useTranslation } from 'react-i18next';
import type { FigureLook } from '../../../../shared/drawing/figures.ts';
import { FigureLookFields } from '../../../board/figures/FigureLookFields.tsx';
import { IconButton, SegmentedControl, TextArea, TextField } from '../../../ui/index.ts';
import { useSaveOnUnmount } from '../../../ui/useSaveOnUnmount.ts';
import { changeLook, type SelectionRecord, updateReview } from '../editor/selectionRecord.ts';
import { changeStamp } from '../objects/figureStamps.ts';
import { useWorkspace } from '../workspaceContext.ts';
import { CropDialog } from './CropDialog.tsx';
import { Field, LookFields } from './LookFields.tsx';
import styles from './PropertyPanel.module.css';
import { TableFields } from './TableFields.tsx';

const STATUSES = ['open', 'in-progress', 'done'] as const;

export function SelectionPanel({ selection }: { selection: SelectionRecord }) {
  const { t } = useTranslation('markup');
  const { editor, surface } = useWorkspace();
  const { kind, count, locked, color, strokeWidth, opacity, dash, filled, text, review, figure, measureName } =
    selection;
  const look = {
    opacity,
    ...(color !== undefined && { color }),
    ...(strokeWidth !== undefined && { strokeWidth }),
    ...(dash !== undefined && { dash }),
    ...(filled !== undefined && { filled }),
    ...(text && { text }),
  };
  return (
    <section className={styles.section}>
      <h2>{kind === 'several' ? t('object.several', { count }) : t(`object.${kind}`)}</h2>
      <ObjectActions selection={selection} />
      {!locked && (
        <>
          {figure && <FigureFields look={figure} />}
          {review && <ReviewFields key={review.id} review={review} />}
          {measureName !== undefined && <MeasureName key={selection.id} id={selection.id} name={measureName} />}
          {kind === 'table' && <TableFields />}
          <LookFields
            look={look}
            onChange={(change) => {
              changeLook(surface, surface.selected(), change);
              // New objects get the same color.
              if (change.color) editor.setStyle({ [kind === 'text' ? 'textColor' : 'color']: change.color });
            }}
          />
        </>
      )}
    </section>
  );
}

function ObjectActions({ selection: { kind, locked, canGroup, canUngroup } }: { selection: SelectionRecord }) {
  const { t } = useTranslation(['markup', 'canvas']);
  const { commands, surface } = useWorkspace();
  const [cropped, setCropped] = useState<FabricImage | null>(null);
  const crop = () => {
    const [object] = surface.selected();
    if (object instanceof FabricImage) setCropped(object);
  };
  return (
    <div className={styles.actions}>
      <IconButton
        icon={locked ? LockOpen : Lock}
        size="sm"
        label={t(locked ? 'object.unlock' : 'object.lock')}
        onClick={() => commands.setLocked(!locked)}
      />
      <IconButton
        icon={Copy}
        size="sm"
        label={t('object.duplicate')}
        shortcut="Mod+D"
        onClick={() => void commands.duplicate()}
      />
      <IconButton icon={ArrowUpToLine} size="sm" label={t('object.front')} onClick={() => commands.order('front')} />
      <IconButton
        icon={MoveUp}
        size="sm"
        label={t('object.forward')}
        shortcut="Mod+]"
        onClick={() => commands.order('forward')}
      />
      <IconButton
        icon={MoveDown}
        size="sm"
        label={t('object.backward')}
        shortcut="Mod+["
        onClick={() => commands.order('backward')}
      />
      <IconButton icon={ArrowDownToLine} size="sm" label={t('object.back')} onClick={() => commands.order('back')} />
      {kind === 'picture' && !locked && (
        <IconButton icon={Crop} size="sm" label={t('canvas:picture.crop')} onClick={crop} />
      )}
      {cropped && <CropDialog image={cropped} onClose={() => setCropped(null)} />}
      {canGroup && (
        <IconButton icon={Group} size="sm" label={t('object.group_action')} shortcut="Mod+G" onClick={commands.group} />
      )}
      {canUngroup && !locked && (
        <IconButton
          icon={Ungroup}
          size="sm"
          label={t('object.ungroup')}
          shortcut="Mod+Shift+G"
          onClick={commands.ungroup}
        />
      )}
      <IconButton
        icon={Trash2}
        size="sm"
        label={t('object.remove')}
        shortcut="Delete"
        disabled={locked}
        onClick={commands.remove}
      />
    </div>
  );
}

function FigureFields({ look }: { look: FigureLook }) {
  const { surface } = useWorkspace();
  const change = async (changes: Partial<FigureLook>) => {
    const [stamp] = surface.selected();
    if (!(stamp instanceof FabricImage)) return;
    await changeStamp(stamp, changes);
    surface.commit(`${stamp.id} ${Object.keys(changes).join()}`);
  };
  return <FigureLookFields look={look} onChange={(changes) => void change(changes)} />;
}

function ReviewFields({ review }: { review: NonNullable<SelectionRecord['review']> }) {
  const { t } = useTranslation('markup');
  const { surface } = useWorkspace();
  const change = (patch: Parameters<typeof updateReview>[2]) => {
    const [object] = surface.selected();
    if (object?.sornReview?.id === review.id) updateReview(surface, object, patch);
  };
  return (
    <>
      <Field label={t('review.status')}>
        <SegmentedControl
          fullWidth
          size="xs"
          aria-label={t('review.status')}
          value={review.status}
          data={STATUSES.map((value) => ({ value, label: t(`review.${value}`) }))}
          onChange={(status) => change({ status: status as (typeof STATUSES)[number] })}
        />
      </Field>
      <TextArea label={t('review.memo')} {...useSavedText(review.memo, (memo) => change({ memo }))} />
    </>
  );
}

/**
 * Returns the props of a text field that saves its text when the user leaves it. The text can also be changed on the canvas, and
 * the field then shows the new one.
 */
function useSavedText(stored: string, onSave: (text: string) => void) {
  const [text, setText] = useState(stored);
  const [known, setKnown] = useState(stored);
  if (stored !== known) {
    setKnown(stored);
    setText(stored);
  }
  const save = () => {
    if (text !== stored) onSave(text);
  };
  useSaveOnUnmount(save);
  const onKeyDown = ({ key, currentTarget, nativeEvent }: KeyboardEvent<HTMLElement>) => {
    const isDone = key === 'Escape' || (key === 'Enter' && currentTarget.matches('input'));
    if (isDone && !nativeEvent.isComposing) currentTarget.blur();
  };
  return { value: text, onChange: setText, onBlur: save, onKeyDown };
}

function MeasureName({ id, name }: { id: string; name: string }) {
  const { t } = useTranslation('markup');
  const { surface } = useWorkspace();
  const rename = (next: string) => {
    const [object] = surface.selected();
    if (object?.id !== id) return;
    surface.redrawMeasure(object, { name: next });
    surface.commit();
  };
  return <TextField label={t('measures.name')} maxLength={40} {...useSavedText(name, rename)} />;
}
