import { Copy, Download, Ellipsis, Frame, X } from 'lucide-react';
import { useTranslation } from 'react-i18next';
import { copyPicture, savePictureAs } from '../../../board/nodes/picture/pictureFiles.ts';
import type { ReadableAssets } from '../../../board/nodes/picture/readPicture.ts';
import { textOf } from '../../../locales/index.ts';
import { ActionMenu, Button, IconButton } from '../../../ui/index.ts';
import { showOnBoard } from '../../board/showOnBoard.ts';
import { allAiTools } from '../../tools/registry.ts';
import type { SourcePicture } from '../source/sourcePicture.ts';
import { openTool } from './openTool.ts';
import styles from './ToolStage.module.css';
import type { ToolSession } from './useTool.ts';

interface ResultActionsProps {
  session: ToolSession;
  /** The result as the source of another tool. */
  picture: SourcePicture;
  assets: ReadableAssets;
}

/** The actions for the shown result: save it, show it on its board, or open it in another tool. */
export function ResultActions({ session, picture, assets }: ResultActionsProps) {
  const { t } = useTranslation('aiTools');
  const { assetId, boardId } = picture;
  const name = textOf(session.tool.label);
  // The other tool may still have the destination of an earlier picture, such as the board of a team.
  const next = { source: picture, boardId: session.boardId };
  const others = allAiTools().flatMap(({ id, label, icon, page, takesNoPicture }) =>
    page && !takesNoPicture ? [{ label: textOf(label), icon, run: () => openTool(id, next) }] : [],
  );
  return (
    <div className={styles.corner}>
      {boardId && (
        <Button icon={Frame} size="sm" variant="quiet" onClick={() => showOnBoard(boardId, assetId)}>
          {t('result.showOnBoard')}
        </Button>
      )}
      <IconButton
        icon={Download}
        size="sm"
        label={t('result.save')}
        onClick={() => void savePictureAs({ assets, assetId, name })}
      />
      <ActionMenu
        groups={() => [
          {
            entries: [
              { label: t('result.copy'), icon: Copy, run: () => void copyPicture({ assets, assetId }) },
              ...(session.tool.resultActions ?? []).map(({ label, icon, run }) => ({
                label: textOf(label),
                icon,
                run: () => run({ assets, assetId, name }),
              })),
            ],
          },
          { heading: t('result.continueWith'), entries: others },
        ]}
      >
        <IconButton icon={Ellipsis} size="sm" label={t('result.menu')} />
      </ActionMenu>
      {/* Results of the history have their own buttons below. */}
      {session.shown?.kind !== 'entry' && (
        <IconButton icon={X} size="sm" label={t('result.back')} onClick={() => session.change({ shown: null })} />
      )}
    </div>
  );
}
