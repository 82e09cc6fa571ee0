import { useTranslation } from 'react-i18next';
import { calculateUpscaleOptions, normalizeUpscaleOptionId } from '../../../shared/ai/upscalePolicy.ts';
import type { PageProps } from '../../platform/pages/pageRegistry.ts';
import { Skeleton } from '../../ui/index.ts';
import { useStoredSize } from '../board/useStoredSize.ts';
import { OptionCards } from '../kit/page/OptionCards.tsx';
import { ToolPage } from '../kit/page/ToolPage.tsx';
import { useTool } from '../kit/page/useTool.ts';
import { sizeText } from '../kit/sizeText.ts';
import { UpscaleNotes } from '../kit/UpscaleNotes.tsx';

/** Enlarges or sharpens a picture. */
export default function UpscalerPage({ params }: PageProps) {
  const { t } = useTranslation('tools');
  const session = useTool('upscale', params);
  const { source, assets, settings } = session;
  const measured = useStoredSize(assets, source?.assetId ?? null);
  const size = measured === 'missing' ? null : measured;
  const { visibleOptions, hiddenOptions } = calculateUpscaleOptions(size);
  const wanted = normalizeUpscaleOptionId(settings.optionId);
  const option = visibleOptions.find(({ id }) => id === wanted) ?? visibleOptions.at(-1);
  return (
    <ToolPage
      session={session}
      settings={
        <>
          {source && !measured && <Skeleton height={120} />}
          <OptionCards
            label={t('ai.upscale')}
            value={option?.id ?? null}
            options={visibleOptions.map(({ id, output }) => ({
              value: id,
              label: t(`ai.upscaleOptions.${id}`),
              detail: sizeText(output),
            }))}
            onChange={(optionId) => session.change({ settings: { ...settings, optionId } })}
          />
          {size && <UpscaleNotes size={size} hidden={hiddenOptions} />}
        </>
      }
      action={{
        label: t('ai.upscale'),
        isPossible: Boolean(size && option),
        run: () => size && option && void session.run({ optionId: option.id, ...size }),
      }}
    />
  );
}
