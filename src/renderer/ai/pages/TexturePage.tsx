import { useTranslation } from 'react-i18next';
import { RegionPicker } from '../../board/stage/RegionPicker.tsx';
import { firstRegion, readRegion } from '../../board/stage/region.ts';
import type { PageProps } from '../../platform/pages/pageRegistry.ts';
import { ToolPage } from '../kit/page/ToolPage.tsx';
import { useTool } from '../kit/page/useTool.ts';
import { RoughTiling } from '../textures/RoughTiling.tsx';
import { TextureModes } from '../textures/TextureModes.tsx';
import styles from '../textures/Textures.module.css';

/** Creates a material from a part of a picture. */
export default function TexturePage({ params }: PageProps) {
  const { t } = useTranslation('tools');
  const session = useTool('texture', params);
  const { picture, settings } = session;
  const image = picture instanceof HTMLImageElement ? picture : null;
  const region =
    readRegion(settings.region) ?? (image && firstRegion({ width: image.naturalWidth, height: image.naturalHeight }));
  return (
    <ToolPage
      session={session}
      settings={
        <>
          <TextureModes session={session} />
          <p>{t('texture.titles.extraction')}</p>
          {image && region && <RoughTiling picture={image} region={region} />}
        </>
      }
      stage={
        image &&
        region && (
          <div className={styles.room}>
            <RegionPicker
              picture={image}
              region={region}
              label={t('texture.region')}
              onChange={(next) => session.change({ settings: { ...settings, region: next } })}
            />
          </div>
        )
      }
      action={{
        label: t('texture.make.extraction'),
        isPossible: region !== null,
        // Textures are always square, whatever the shape of the source is.
        run: () => region && void session.run({ region }, { size: { width: 1, height: 1 } }),
      }}
    />
  );
}
