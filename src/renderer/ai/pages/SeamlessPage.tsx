import { useTranslation } from 'react-i18next';
import type { PageProps } from '../../platform/pages/pageRegistry.ts';
import { ToolPage } from '../kit/page/ToolPage.tsx';
import { useTool } from '../kit/page/useTool.ts';
import { RoughTiling } from '../textures/RoughTiling.tsx';
import { TextureModes } from '../textures/TextureModes.tsx';

/** Makes a picture repeat without visible seams. */
export default function SeamlessPage({ params }: PageProps) {
  const { t } = useTranslation('tools');
  const session = useTool('seamless', params);
  const { picture, source } = session;
  return (
    <ToolPage
      session={session}
      settings={
        <>
          <TextureModes session={session} />
          <p>{t('texture.titles.seamless')}</p>
          {picture instanceof HTMLImageElement && <RoughTiling picture={picture} />}
        </>
      }
      action={{
        label: t('texture.make.seamless'),
        isPossible: source !== null,
        run: () => void session.run({}),
      }}
    />
  );
}
