import { type ReactNode, useEffect, useRef, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { Button, Dialog, Progress, SegmentedControl, Switch } from '../../ui/index.ts';
import { showBoardNotice } from '../canvas/notices.ts';
import type { ExportFormat, ExportOptions } from './exportPage.ts';
import styles from './FrameExport.module.css';
import { type ExportProgress, exportFailureReason, exportFrames } from './frameExport.ts';
import { type FrameExport, frameExport } from './frameExportState.ts';
import { countArrivingOn } from './frameForExport.ts';
import { useFrameStage } from './useFrameStage.tsx';

const FAILURES = {
  empty: 'frameExport.failedEmpty',
  save: 'frameExport.failedSave',
  capture: 'frameExport.failedCapture',
} as const;

const PHASES = {
  images: 'frameExport.progressImages',
  capturing: 'frameExport.progressCapturing',
  saving: 'frameExport.progressSaving',
} as const;

const close = () => frameExport.setState({ open: null });

export function FrameExportDialog(open: FrameExport) {
  return open.frames.length ? <ExportSettings {...open} /> : <NoFrames />;
}

function NoFrames() {
  const { t } = useTranslation(['canvas', 'common']);
  return (
    <Dialog
      open
      onClose={close}
      title={t('frameExport.export')}
      actions={<Button onClick={close}>{t('common:actions.close')}</Button>}
    >
      <p>{t(FAILURES.empty)}</p>
    </Dialog>
  );
}

function ExportSettings({ canvas, frames }: FrameExport) {
  const { t } = useTranslation(['canvas', 'common']);
  const [options, setOptions] = useState<ExportOptions>({ format: 'pdf', background: 'white', footer: true });
  const [progress, setProgress] = useState<ExportProgress | null>(null);
  const [failure, setFailure] = useState<keyof typeof FAILURES | null>(null);
  const running = useRef(new AbortController());
  const { stage, show } = useFrameStage(canvas);
  useEffect(() => () => running.current.abort(), []);
  const backgrounds =
    options.format === 'png' ? (['white', 'frame', 'transparent'] as const) : (['white', 'frame'] as const);

  const choose = (format: ExportFormat) =>
    setOptions(({ background, footer }) => ({
      format,
      footer,
      // A PDF page can't be transparent.
      background: format === 'pdf' && background === 'transparent' ? 'white' : background,
    }));

  async function run(): Promise<void> {
    const { signal } = running.current;
    setFailure(null);
    try {
      const unnamed = t('frame.unnamed');
      const missing = await exportFrames({
        frames,
        async finishImports(timeoutMs) {
          await canvas.assets.arrived?.(timeoutMs);
          return countArrivingOn(canvas, frames);
        },
        find: (id) => canvas.storedScene().byId.get(id),
        options,
        unnamed,
        show,
        signal,
        projectName: canvas.projectName(),
        tell: setProgress,
      });
      if (missing !== null) {
        close();
        if (missing) showBoardNotice('canvas:frameExport.doneWithout', { type: 'warning' }, { count: missing });
        else showBoardNotice('canvas:frameExport.done', { type: 'success' });
      }
    } catch (error) {
      if (signal.aborted) return;
      setFailure(exportFailureReason(error));
    }
    setProgress(null);
  }

  return (
    <Dialog
      open
      insistent={progress !== null}
      onClose={close}
      title={t('frameExport.title', { count: frames.length })}
      actions={
        <>
          <Button onClick={close}>{t('common:actions.cancel')}</Button>
          <Button variant="primary" data-autofocus busy={progress !== null} onClick={() => void run()}>
            {t('frameExport.export')}
          </Button>
        </>
      }
    >
      <div className={styles.settings}>
        <Setting label={t('frameExport.format')}>
          <SegmentedControl
            value={options.format}
            onChange={(format) => choose(format as ExportFormat)}
            data={[
              { value: 'pdf', label: 'PDF' },
              { value: 'png', label: 'PNG' },
            ]}
          />
        </Setting>
        <Setting label={t('frameExport.background')}>
          <SegmentedControl
            value={options.background}
            onChange={(background) => setOptions({ ...options, background: background as ExportOptions['background'] })}
            data={backgrounds.map((value) => ({ value, label: t(`frameExport.backgrounds.${value}`) }))}
          />
        </Setting>
        {options.format === 'pdf' && (
          <Setting label={t('frameExport.footer')}>
            <Switch
              aria-label={t('frameExport.footer')}
              checked={options.footer}
              onChange={({ currentTarget }) => setOptions({ ...options, footer: currentTarget.checked })}
            />
          </Setting>
        )}
        {progress && <Progress label={t(PHASES[progress.phase], { ...progress })} percent={progress.percent} />}
        {failure && (
          <p role="alert" className={styles.failure}>
            {t(FAILURES[failure])}
          </p>
        )}
      </div>
      {stage}
    </Dialog>
  );
}

function Setting({ label, children }: { label: string; children: ReactNode }) {
  return (
    <div className={styles.setting}>
      <span>{label}</span>
      {children}
    </div>
  );
}
