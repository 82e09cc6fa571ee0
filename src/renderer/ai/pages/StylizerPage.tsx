import { useTranslation } from 'react-i18next';
import type { PageProps } from '../../platform/pages/pageRegistry.ts';
import { TextArea } from '../../ui/index.ts';
import { QualityChoice } from '../kit/page/QualityChoice.tsx';
import { ToolPage } from '../kit/page/ToolPage.tsx';
import { useTool } from '../kit/page/useTool.ts';
import { completeStyle } from '../kit/presets/presetGroups.ts';
import { StyleChoice } from '../kit/presets/StyleChoice.tsx';
import { usableQuality } from '../tools/quality.ts';
import { readStylizeSettings, type StylizeSettings } from '../tools/stylize.ts';

/** Applies the style of a preset to a picture. */
export default function StylizerPage({ params }: PageProps) {
  const { t } = useTranslation('img2style');
  const session = useTool('stylise', params);
  const settings = readStylizeSettings(session.settings);
  const { style, domain, wishes } = settings;
  const { picture } = session;
  const size =
    picture instanceof HTMLImageElement ? { width: picture.naturalWidth, height: picture.naturalHeight } : null;
  const change = (changes: Partial<StylizeSettings>) => session.change({ settings: { ...settings, ...changes } });
  return (
    <ToolPage
      session={session}
      settings={
        <>
          <StyleChoice
            boardId={session.boardId}
            domain={domain}
            chosenId={style?.id ?? null}
            onDomain={(next) => change({ domain: next })}
            onChoose={(next) => change({ style: next })}
          />
          <TextArea
            label={t('wishes')}
            minRows={2}
            maxRows={6}
            maxLength={500}
            value={wishes}
            onChange={(next) => change({ wishes: next })}
          />
          <QualityChoice source={size} value={settings} onChange={change} />
        </>
      }
      action={{
        label: t('run'),
        isPossible: session.source !== null && style !== null,
        run: () =>
          style &&
          void session.run(async () => ({
            ...settings,
            ...usableQuality(settings, size),
            style: await completeStyle(style),
          })),
      }}
    />
  );
}
