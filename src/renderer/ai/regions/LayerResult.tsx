/** Shows the result of an edit: the layers of the picture, and a comparison with the source. */
import { Check, Frame } from 'lucide-react';
import { useTranslation } from 'react-i18next';
import { layersOf } from '../../../shared/layers/layerStack.ts';
import { pictureOf } from '../../board/nodes/picture/pictureOf.ts';
import type { BoardSession } from '../../project/session/boardSession.ts';
import { Button, Message, Progress, Skeleton } from '../../ui/index.ts';
import { showOnBoard } from '../board/showOnBoard.ts';
import { SettingSection } from '../kit/page/SettingFields.tsx';
import type { ToolResult } from '../kit/page/shownResult.ts';
import type { ToolSession } from '../kit/page/useTool.ts';
import { assetsOfBoard } from '../kit/source/sourceAssets.ts';
import type { SourcePicture } from '../kit/source/sourcePicture.ts';
import { CompareView, comparedPicture } from '../kit/viewer/CompareView.tsx';
import { usePicture } from '../kit/viewer/usePicture.ts';
import { LayerList } from '../layers/LayerList.tsx';
import { useLayeredNode } from '../layers/useLayeredNode.ts';
import styles from './Regions.module.css';
import { findSourceNode } from './startRegionEdit.ts';
import { areasKey, reopenAreas, startNextEdit } from './useAreas.ts';
import { useNode } from './useNode.ts';

export function LayerResult({ session, ...result }: ToolResult & { session: ToolSession }) {
  const { t } = useTranslation(['regions', 'aiTools', 'layers']);
  const { source, board, shown } = session;
  const key = areasKey(session);
  /** False for a result of the history, which doesn't belong to the areas on this page. */
  const isNew = shown?.kind === 'run';
  const { node, isPending } = useLayeredNode(board.session, { nodeId: source?.nodeId ?? null, jobId: result.jobId });
  // An earlier result may be covered by later edits of the picture, so it is shown itself.
  const layered = isNew && node ? pictureOf(node) : null;
  const shownId = isPending ? null : (layered?.assetId ?? result.assetId);
  const assets = assetsOfBoard(result.boardId);
  const after = usePicture(assets, shownId, layered?.turns);
  const before = usePicture(assetsOfBoard(result.source?.boardId), result.source?.assetId ?? null);

  if (!shownId) {
    return (
      <div className={styles.working}>
        <Progress label={t('layers:running')} percent={null} />
      </div>
    );
  }
  if (after === 'missing') return <Message title={t('aiTools:result.gone')} />;
  if (!after || !before) return <Skeleton width="100%" height="100%" />;
  const changeRequest = () => {
    reopenAreas(key);
    // Without a layer, such as when nothing has changed, the next result still replaces the previous version.
    session.change({ shown: null, ...(node && { settings: { ...session.settings, changedJobId: result.jobId } }) });
  };
  return (
    <div className={styles.result}>
      <CompareView
        before={before instanceof HTMLImageElement ? comparedPicture(before) : null}
        after={comparedPicture(after)}
      />
      {(result.boardId || isNew) && (
        <div className={styles.actions}>
          {result.boardId && (
            <Button icon={Frame} size="sm" variant="quiet" onClick={() => showOnBoard(result.boardId ?? '', shownId)}>
              {t('aiTools:result.showOnBoard')}
            </Button>
          )}
          {isNew && (
            <>
              <Button size="sm" onClick={changeRequest}>
                {t('changeRequest')}
              </Button>
              <Button icon={Check} size="sm" variant="primary" onClick={() => startNextEdit(session)}>
                {t('nextArea')}
              </Button>
            </>
          )}
        </div>
      )}
    </div>
  );
}

/** Lists the previous edits. Each can be hidden, changed and deleted. */
export function PictureLayers({ board, source }: { board: BoardSession; source: SourcePicture }) {
  const { t } = useTranslation('layers');
  const node = useNode(board, findSourceNode(board, source)?.id ?? null);
  const stack = node && layersOf(node);
  if (!node || !stack) return null;
  return (
    <SettingSection title={t('title')}>
      <LayerList canvas={board} node={node} stack={stack} />
    </SettingSection>
  );
}
