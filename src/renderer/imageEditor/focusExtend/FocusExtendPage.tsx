import { Target } from 'lucide-react';
import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import { cloneBoardRecord } from '../../../shared/board/content/plainValues.ts';
import type { Rect } from '../../../shared/board/geometry/rects.ts';
import type { Size } from '../../../shared/board/model.ts';
import { MaskEditor } from '../../ai/kit/mask/MaskEditor.tsx';
import { maskFile } from '../../ai/kit/mask/maskShapes.ts';
import { usePageMask } from '../../ai/kit/mask/usePageMask.ts';
import { QualityChoice } from '../../ai/kit/page/QualityChoice.tsx';
import { SettingSection } from '../../ai/kit/page/SettingFields.tsx';
import { ToolPage } from '../../ai/kit/page/ToolPage.tsx';
import { useTool } from '../../ai/kit/page/useTool.ts';
import { storePicture } from '../../ai/run/storePicture.ts';
import { usableQuality } from '../../ai/tools/quality.ts';
import type { PageProps } from '../../platform/pages/pageRegistry.ts';
import { Button, Select } from '../../ui/index.ts';
import { FOCUS_EXTEND_TOOL, type FocusExtendSettings, readFocusExtendSettings } from '../ai/imageEditSettings.ts';
import styles from './FocusExtendPage.module.css';
import { FramePrompt } from './FramePrompt.tsx';
import { FrameStage, SUBJECT_COLOR } from './FrameStage.tsx';
import { boundFrameToImage, dragFrame, type ExtendedCanvas, extendedCanvas, marginsOf, roundedFrame } from './frame.ts';
import { frameAroundSubject } from './subjectFrame.ts';

const RATIOS = ['1:1', '4:3', '3:2', '16:9', '3:4', '2:3', '9:16'];
const EXTENSION = 0.2;

/** Redraws a part of a picture with more detail, or extends the picture beyond its edges. */
export default function FocusExtendPage({ params }: PageProps) {
  const { t } = useTranslation(['focusExtend', 'tools', 'imageEditor']);
  const session = useTool('focusExtend', params);
  const settings = readFocusExtendSettings(session.settings);
  const image = session.picture instanceof HTMLImageElement ? session.picture : null;
  const size = image && { width: image.naturalWidth, height: image.naturalHeight };
  const frame = size && frameOf(settings, size);
  const [ratio, setRatio] = useState('');
  const { source } = session;
  const [isMarking, setMarking] = useState(false);
  const isSame = size?.width === settings.dimensions.width && size.height === settings.dimensions.height;
  const subject = usePageMask(session, isSame ? settings.subjectAssetId : '');
  const canvas = size && frame && extendedCanvas(size.width, size.height, marginsOf(frame, size));
  const isExtended = canvas?.hasMargin === true;
  // An extended picture always contains the whole source, so the frame shows all of it.
  const shownFrame = canvas && isExtended ? rectOfCanvas(canvas) : frame;
  const sourceRect = size && !isExtended ? boundFrameToImage(frame, size.width, size.height) : null;
  const sentSize = sourceRect ?? canvas ?? null;
  const change = (changes: Partial<FocusExtendSettings>) =>
    session.change({ settings: cloneBoardRecord({ ...settings, ...changes }) });

  /** The frame is saved with the settings, so that it is kept when the user leaves the page. */
  function setFrame(next: Rect): void {
    if (!size) return;
    const margins = marginsOf(next, size);
    const isOutside = extendedCanvas(size.width, size.height, margins)?.hasMargin === true;
    change({
      dimensions: size,
      sourceRect: isOutside ? null : next,
      margins: isOutside ? margins : null,
      // A subject that was marked on a picture of another size doesn't fit.
      subjectAssetId: isSame ? settings.subjectAssetId : '',
    });
  }

  function toggleMarking(): void {
    setMarking(!isMarking);
    // If the frame doesn't contain the subject, nothing would be redrawn.
    const around = isMarking && size && !isExtended && !subject.isEmpty && frameAroundSubject(subject.shapes, size);
    if (around) setFrame(around);
  }

  const showFrame = (share: number) =>
    size &&
    setFrame({
      x: Math.round(size.width * share),
      y: Math.round(size.height * share),
      width: Math.round(size.width * (1 - 2 * share)),
      height: Math.round(size.height * (1 - 2 * share)),
    });

  return (
    <ToolPage
      session={session}
      settings={
        <>
          <p className={styles.hint}>{t('hint')}</p>
          <div className={styles.starts}>
            <Button size="sm" disabled={!size} onClick={() => showFrame(0.25)}>
              {t('focusMiddle')}
            </Button>
            <Button size="sm" disabled={!size} onClick={() => showFrame(-EXTENSION)}>
              {t('extendAll')}
            </Button>
          </div>
          <Select
            label={t('ratio')}
            allowDeselect={false}
            data={[
              { value: '', label: t('imageEditor:crop.free') },
              ...RATIOS.map((value) => ({ value, label: value })),
            ]}
            value={ratio}
            onChange={(next) => {
              setRatio(next ?? '');
              const wanted = ratioOf(next ?? '');
              if (shownFrame && wanted) setFrame(roundedFrame(dragFrame(shownFrame, 'e', 0, 0, wanted)));
            }}
          />
          <SettingSection title={t('subject.title')}>
            <p className={styles.hint}>{t('subject.hint')}</p>
            <div className={styles.starts}>
              <Button size="sm" icon={Target} disabled={!size} onClick={toggleMarking}>
                {t(isMarking ? 'subject.done' : 'subject.mark')}
              </Button>
              {!subject.isEmpty && (
                <Button size="sm" onClick={() => subject.draw({ kind: 'clear' })}>
                  {t('subject.clear')}
                </Button>
              )}
            </div>
          </SettingSection>
          <FramePrompt
            state={isExtended ? 'outside' : 'inside'}
            value={settings.prompt}
            onChange={(prompt) => change({ prompt })}
          />
          <QualityChoice source={sentSize} value={settings} onChange={change} />
        </>
      }
      stage={
        image && source && isMarking ? (
          <MaskEditor
            picture={image}
            label={t('subject.mark')}
            mask={subject}
            stored={{ assets: session.assets, assetId: source.assetId }}
            color={SUBJECT_COLOR}
          />
        ) : (
          image &&
          size &&
          shownFrame && (
            <FrameStage
              image={image}
              size={size}
              setFrame={setFrame}
              frame={shownFrame}
              ratio={ratioOf(ratio)}
              subject={subject.isEmpty ? [] : subject.shapes}
            />
          )
        )
      }
      action={{
        label: t(isExtended ? 'runExtend' : 'runFocus'),
        isPossible: isExtended || sourceRect !== null,
        run: () =>
          size &&
          canvas &&
          void session.run(
            async ({ boardId }) =>
              cloneBoardRecord({
                ...settings,
                ...usableQuality(settings, sentSize),
                mode: isExtended ? 'extend' : 'focus',
                dimensions: size,
                sourceRect,
                margins: isExtended ? canvas.margins : null,
                subjectAssetId: subject.isEmpty
                  ? ''
                  : await storePicture(await maskFile(subject.shapes, size), { boardId, feature: FOCUS_EXTEND_TOOL }),
              }),
            { size: sentSize ?? canvas },
          ),
      }}
    />
  );
}

/** Returns the saved frame, or one in the middle if the settings belong to a picture of another size. */
function frameOf({ sourceRect, margins, dimensions }: FocusExtendSettings, size: Size): Rect {
  const isSame = dimensions.width === size.width && dimensions.height === size.height;
  const canvas = isSame && margins ? extendedCanvas(size.width, size.height, margins) : null;
  const middle = { x: size.width / 4, y: size.height / 4, width: size.width / 2, height: size.height / 2 };
  return roundedFrame(canvas ? rectOfCanvas(canvas) : isSame && sourceRect ? sourceRect : middle);
}

function rectOfCanvas({ offsetX, offsetY, width, height }: ExtendedCanvas): Rect {
  return { x: 0 - offsetX, y: 0 - offsetY, width, height };
}

function ratioOf(text: string): number | null {
  const [width, height] = text.split(':').map(Number);
  return width && height ? width / height : null;
}
