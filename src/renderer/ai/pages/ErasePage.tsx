import { useEffect, useRef } from 'react';
import { useTranslation } from 'react-i18next';
import { messageOf } from '../../../shared/errors/codedError.ts';
import { textOf } from '../../../shared/records/looseValues.ts';
import type { PageProps } from '../../platform/pages/pageRegistry.ts';
import { MaskEditor } from '../kit/mask/MaskEditor.tsx';
import { restoreMask } from '../kit/mask/restoreMask.ts';
import { useMask } from '../kit/mask/useMask.ts';
import { ToolPage } from '../kit/page/ToolPage.tsx';
import { useTool } from '../kit/page/useTool.ts';
import { assetsOfBoard } from '../kit/source/sourceAssets.ts';
import { prepareErase } from '../tools/prepareErase.ts';

/** Removes what was brushed over. */
export default function ErasePage({ params }: PageProps) {
  const { t } = useTranslation('tools');
  const session = useTool('erase', params);
  const mask = useMask(session.source?.assetId);
  const { picture, source } = session;
  const image = picture instanceof HTMLImageElement ? picture : null;
  // Another picture needs a selection of its own.
  const isOfSource = source !== null && session.settings.sourceAssetId === source.assetId;
  const storedMask = isOfSource ? textOf(session.settings.maskAssetId) : '';
  const restored = useRef<string | null>(null);
  const { draw } = mask;
  const isUntouched = mask.shapes.length === 0;
  useEffect(() => {
    if (!storedMask || !isUntouched || restored.current === storedMask) return;
    restored.current = storedMask;
    restoreMask(assetsOfBoard(session.boardId), storedMask).then(draw, (error) =>
      console.warn('[ai] the selection of an earlier run is missing:', messageOf(error)),
    );
  }, [storedMask, session.boardId, isUntouched, draw]);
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
          void session.run(({ assetId, boardId }) =>
            prepareErase({ picture: image, assetId, mask: mask.shapes, boardId }),
          ),
      }}
    />
  );
}
