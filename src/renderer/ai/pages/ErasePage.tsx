import { useTranslation } from 'react-i18next';
import { textOf } from '../../../shared/records/looseValues.ts';
import type { PageProps } from '../../platform/pages/pageRegistry.ts';
import { measureStoredPicture } from '../board/pictureFacts.ts';
import { MaskEditor } from '../kit/mask/MaskEditor.tsx';
import { usePageMask } from '../kit/mask/usePageMask.ts';
import { ToolPage } from '../kit/page/ToolPage.tsx';
import { useTool } from '../kit/page/useTool.ts';
import { prepareErase } from '../tools/prepareErase.ts';

/** Removes the objects that the user has painted over. */
export default function ErasePage({ params }: PageProps) {
  const { t } = useTranslation('tools');
  const session = useTool('erase', params);
  const { picture, source, assets } = session;
  const image = picture instanceof HTMLImageElement ? picture : null;
  // A saved selection only fits the picture on which it was drawn.
  const isOfSource = source !== null && session.settings.sourceAssetId === source.assetId;
  const mask = usePageMask(session, isOfSource ? textOf(session.settings.maskAssetId) : '');
  return (
    <ToolPage
      session={session}
      settings={<p>{t('ai.eraseDetail')}</p>}
      stage={image && <MaskEditor picture={image} label={t('ai.eraseHint')} mask={mask} />}
      action={{
        label: t('ai.eraseNow'),
        isPossible: image !== null && !mask.isEmpty,
        run: () =>
          image &&
          source &&
          void session.run(async ({ assetId, boardId }) => {
            const original = await measureStoredPicture(assets, source.assetId);
            return prepareErase({ picture: image, original, assetId, mask: mask.shapes, boardId });
          }),
      }}
    />
  );
}
