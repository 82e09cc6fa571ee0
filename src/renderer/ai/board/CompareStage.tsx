/*
 * Shows two stored pictures side by side in a closable stage, after looking each up by its asset
 * id. If either is missing, a message replaces the comparison, and until both are available the
 * frame stays empty.
 */
import { useTranslation } from 'react-i18next';
import { useCanvas } from '../../board/canvas/CanvasContext.ts';
import { StageFrame } from '../../board/stage/StageFrame.tsx';
import { Message } from '../../ui/index.ts';
import { CompareView, comparedPicture } from '../kit/viewer/CompareView.tsx';
import { aiToolOf } from '../tools/registry.ts';
import { closeStage, type Stage } from './stage.ts';
import { useStagePicture } from './useStagePicture.ts';

/** Compares a picture on the board with the source that it was made from. */
export function CompareStage({
  beforeAssetId,
  afterAssetId,
  toolId,
}: Omit<Extract<Stage, { kind: 'compare' }>, 'kind'>) {
  const { t } = useTranslation('tools');
  const canvas = useCanvas();
  const [before, after] = [useStagePicture(beforeAssetId), useStagePicture(afterAssetId)];
  // 'missing' is a truthy string, so it must be ruled out before the check for loaded pictures
  // below, or it would reach `comparedPicture`.
  const isMissing = before === 'missing' || after === 'missing';
  return (
    <StageFrame onClose={() => closeStage(canvas)} title={t('ai.compare')}>
      {isMissing && <Message title={t('ai.sourceMissing')} />}
      {!isMissing && before && after && (
        <CompareView before={comparedPicture(before)} after={comparedPicture(after)} tool={aiToolOf(toolId)} />
      )}
    </StageFrame>
  );
}
