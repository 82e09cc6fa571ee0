import { Link2, Link2Off } from 'lucide-react';
import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import type { Point, Size } from '../../../shared/board/model.ts';
import { IMAGE_DOC_MAX_SIDE } from '../../../shared/imageEditor/imageDocument.ts';
import { Button, Dialog, Form, IconButton, NumberField } from '../../ui/index.ts';
import type { DialogName } from '../editor/menus.ts';
import styles from './EditorDialogs.module.css';
import { useImageEditor } from './editorContext.ts';

interface EditorDialogsProps {
  open: DialogName | null;
  onClose: () => void;
}

export function EditorDialogs({ open, onClose }: EditorDialogsProps) {
  const { editor, commands } = useImageEditor();
  switch (open) {
    case 'imageSize':
      return <ImageSizeDialog size={editor.doc()} onClose={onClose} onDone={commands.resizeImage} />;
    case 'canvasSize':
      return <CanvasSizeDialog size={editor.doc()} onClose={onClose} onDone={commands.resizeCanvas} />;
    case 'growSelection':
      return <GrowDialog onClose={onClose} onDone={commands.growSelection} />;
    default:
      return null;
  }
}

/** Returns true for whole numbers from 1 to the maximum side of a document. */
export function isValidSide(side: unknown): side is number {
  return typeof side === 'number' && Number.isInteger(side) && side >= 1 && side <= IMAGE_DOC_MAX_SIDE;
}

interface SizeFieldProps {
  label: string;
  value: number | string;
  onChange: (value: number | string) => void;
  autoFocus?: boolean;
}

export function SizeField({ autoFocus, ...field }: SizeFieldProps) {
  return (
    <NumberField
      {...field}
      data-autofocus={autoFocus || undefined}
      allowDecimal={false}
      allowNegative={false}
      min={1}
      max={IMAGE_DOC_MAX_SIDE}
      suffix=" px"
      hideControls
    />
  );
}

interface SizeDialogProps<Done> {
  size: Size;
  onClose: () => void;
  onDone: Done;
}

function ImageSizeDialog({ size, onClose, onDone }: SizeDialogProps<(size: Size) => void>) {
  const { t } = useTranslation('imageEditor');
  const [width, setWidth] = useState<number | string>(size.width);
  const [height, setHeight] = useState<number | string>(size.height);
  const [isLinked, setLinked] = useState(true);
  const ratio = size.width / size.height;
  const follow = (value: number | string, factor: number) =>
    typeof value === 'number' ? Math.max(1, Math.round(value * factor)) : value;
  return (
    <SizeDialog
      title={t('image.size')}
      size={{ width, height }}
      onClose={onClose}
      onDone={onDone}
      fields={
        <div className={styles.sizes}>
          <SizeField
            label={t('image.width')}
            autoFocus
            value={width}
            onChange={(next) => {
              setWidth(next);
              if (isLinked) setHeight(follow(next, 1 / ratio));
            }}
          />
          <IconButton
            icon={isLinked ? Link2 : Link2Off}
            label={t('image.linked')}
            pressed={isLinked}
            onClick={() => setLinked(!isLinked)}
          />
          <SizeField
            label={t('image.height')}
            value={height}
            onChange={(next) => {
              setHeight(next);
              if (isLinked) setWidth(follow(next, ratio));
            }}
          />
        </div>
      }
    />
  );
}

const ANCHORS = [0, 0.5, 1];

function CanvasSizeDialog({ size, onClose, onDone }: SizeDialogProps<(size: Size, anchor: Point) => void>) {
  const { t } = useTranslation('imageEditor');
  const [width, setWidth] = useState<number | string>(size.width);
  const [height, setHeight] = useState<number | string>(size.height);
  const [anchor, setAnchor] = useState({ x: 0.5, y: 0.5 });
  return (
    <SizeDialog
      title={t('image.canvas')}
      size={{ width, height }}
      onClose={onClose}
      onDone={(next) => onDone(next, anchor)}
      fields={
        <>
          <div className={styles.sizes}>
            <SizeField label={t('image.width')} autoFocus value={width} onChange={setWidth} />
            <span />
            <SizeField label={t('image.height')} value={height} onChange={setHeight} />
          </div>
          <fieldset className={styles.anchor}>
            <legend>{t('image.anchor')}</legend>
            <div>
              {ANCHORS.flatMap((y) =>
                ANCHORS.map((x) => (
                  <button
                    key={`${x} ${y}`}
                    type="button"
                    aria-label={t('image.anchorAt', { x: x * 100, y: y * 100 })}
                    aria-pressed={anchor.x === x && anchor.y === y}
                    onClick={() => setAnchor({ x, y })}
                  />
                )),
              )}
            </div>
          </fieldset>
        </>
      }
    />
  );
}

interface FormDialogProps {
  title: string;
  size: Record<keyof Size, number | string>;
  fields: React.ReactNode;
  onClose: () => void;
  onDone: (size: Size) => void;
}

function SizeDialog({ title, size: { width, height }, fields, onClose, onDone }: FormDialogProps) {
  const { t } = useTranslation(['imageEditor', 'common']);
  const isValid = isValidSide(width) && isValidSide(height);
  const finish = () => {
    if (!isValidSide(width) || !isValidSide(height)) return;
    onDone({ width, height });
    onClose();
  };
  return (
    <Dialog open onClose={onClose} title={title} width={360}>
      <Form onSubmit={finish}>
        <div className={styles.form}>
          {fields}
          {!isValid && <p className={styles.failure}>{t('image.invalidSize', { max: IMAGE_DOC_MAX_SIDE })}</p>}
          <footer>
            <Button onClick={onClose}>{t('common:actions.cancel')}</Button>
            <Button type="submit" variant="primary" disabled={!isValid}>
              {t('apply')}
            </Button>
          </footer>
        </div>
      </Form>
    </Dialog>
  );
}

function GrowDialog({ onClose, onDone }: { onClose: () => void; onDone: (by: number) => void }) {
  const { t } = useTranslation(['imageEditor', 'common']);
  const [by, setBy] = useState<number | string>(10);
  return (
    <Dialog open onClose={onClose} title={t('select.grow')} width={320}>
      <Form
        onSubmit={() => {
          if (typeof by === 'number' && by !== 0) onDone(by);
          onClose();
        }}
      >
        <div className={styles.form}>
          <NumberField
            data-autofocus
            label={t('select.growBy')}
            description={t('select.growHint')}
            value={by}
            onChange={setBy}
            min={-500}
            max={500}
            allowDecimal={false}
            suffix=" px"
          />
          <footer>
            <Button onClick={onClose}>{t('common:actions.cancel')}</Button>
            <Button type="submit" variant="primary">
              {t('apply')}
            </Button>
          </footer>
        </div>
      </Form>
    </Dialog>
  );
}
