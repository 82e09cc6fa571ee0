import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import type { Size } from '../../../shared/board/model.ts';
import { IMAGE_DOC_MAX_SIDE } from '../../../shared/imageEditor/imageDocument.ts';
import { Button, Dialog, Form, SegmentedControl } from '../../ui/index.ts';
import dialogStyles from '../page/EditorDialogs.module.css';
import { isValidSide, SizeField } from '../page/EditorDialogs.tsx';
import styles from './StartScreen.module.css';

export interface NewDocument extends Size {
  background: 'white' | 'transparent';
}

/** The first preset is the default. */
const PRESETS = [
  { id: 'presentation', width: 1920, height: 1080 },
  { id: 'square', width: 2000, height: 2000 },
  { id: 'a4', width: 3508, height: 2480 },
  { id: 'a3', width: 4961, height: 3508 },
] as const;

export function NewDocumentDialog({
  onClose,
  onDone,
}: {
  onClose: () => void;
  onDone: (document: NewDocument) => void;
}) {
  const { t } = useTranslation(['imageEditor', 'common']);
  const [width, setWidth] = useState<number | string>(PRESETS[0].width);
  const [height, setHeight] = useState<number | string>(PRESETS[0].height);
  const [background, setBackground] = useState<NewDocument['background']>('white');
  const isValid = isValidSide(width) && isValidSide(height);
  const create = () => {
    if (!isValidSide(width) || !isValidSide(height)) return;
    onClose();
    onDone({ width, height, background });
  };
  return (
    <Dialog open onClose={onClose} title={t('start.new.label')} width={400}>
      <Form onSubmit={create}>
        <div className={dialogStyles.form}>
          <div className={styles.presets}>
            {PRESETS.map((preset) => (
              <Button
                key={preset.id}
                size="sm"
                aria-pressed={preset.width === width && preset.height === height}
                onClick={() => {
                  setWidth(preset.width);
                  setHeight(preset.height);
                }}
              >
                {t(`start.presets.${preset.id}`)}
              </Button>
            ))}
          </div>
          <div className={dialogStyles.sizes}>
            <SizeField label={t('image.width')} autoFocus value={width} onChange={setWidth} />
            <span />
            <SizeField label={t('image.height')} value={height} onChange={setHeight} />
          </div>
          <SegmentedControl
            aria-label={t('start.background')}
            value={background}
            onChange={(next) => setBackground(next as NewDocument['background'])}
            data={[
              { value: 'white', label: t('start.white') },
              { value: 'transparent', label: t('start.transparent') },
            ]}
          />
          {!isValid && <p className={dialogStyles.failure}>{t('image.invalidSize', { max: IMAGE_DOC_MAX_SIDE })}</p>}
          <footer>
            <Button onClick={onClose}>{t('common:actions.cancel')}</Button>
            <Button type="submit" variant="primary" disabled={!isValid}>
              {t('start.create')}
            </Button>
          </footer>
        </div>
      </Form>
    </Dialog>
  );
}
