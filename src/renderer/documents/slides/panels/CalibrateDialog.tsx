import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import {
  DRAWING_MEASURE_MM_PER_PX_MAX,
  DRAWING_MEASURE_MM_PER_PX_MIN,
  type DrawingMeasureUnit,
} from '../../../../shared/drawing/pageView.ts';
import { parseLength } from '../../../../shared/records/lengths.ts';
import { Button, Dialog, Form, SegmentedControl, TextField } from '../../../ui/index.ts';
import type { PlanLine } from '../canvas/plans.ts';
import { distance } from '../objects/geometry.ts';
import { useEditor, useWorkspace } from '../workspaceContext.ts';
import { Field } from './LookFields.tsx';

/** Asks for the real distance between the two points that the user clicked. */
export function CalibrateDialog() {
  const line = useEditor((state) => state.calibrating);
  return line === null ? null : <Calibration line={line} />;
}

function Calibration({ line }: { line: PlanLine }) {
  const { t } = useTranslation(['markup', 'common']);
  const { editor, surface } = useWorkspace();
  const [unit, setUnit] = useState<DrawingMeasureUnit>(surface.page()?.measure.unit ?? 'mm');
  const [text, setText] = useState('');
  const [isWrong, setWrong] = useState(false);
  const close = () => editor.store.setState({ calibrating: null });
  const apply = () => {
    const mmPerPx = parseLength(text, unit) / distance(...line);
    if (!(mmPerPx >= DRAWING_MEASURE_MM_PER_PX_MIN && mmPerPx <= DRAWING_MEASURE_MM_PER_PX_MAX)) return setWrong(true);
    surface.setMeasure({ mmPerPx, unit, calibratedAt: new Date().toISOString() }, line);
    close();
    editor.chooseTool('length');
  };
  return (
    <Dialog
      open
      onClose={close}
      title={t('scale.title')}
      actions={
        <>
          <Button onClick={close}>{t('common:actions.cancel')}</Button>
          <Button variant="primary" onClick={apply}>
            {t('scale.set')}
          </Button>
        </>
      }
    >
      <Form onSubmit={apply}>
        <TextField
          label={t('scale.length')}
          hint={t('scale.detail')}
          error={isWrong ? t('scale.invalid') : null}
          value={text}
          inputMode="decimal"
          data-autofocus
          onChange={setText}
        />
        <Field label={t('scale.unit')}>
          <SegmentedControl
            aria-label={t('scale.unit')}
            value={unit}
            data={['mm', 'm']}
            onChange={(next) => setUnit(next as DrawingMeasureUnit)}
          />
        </Field>
      </Form>
    </Dialog>
  );
}
