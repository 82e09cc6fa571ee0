import { Maximize2, X } from 'lucide-react';
import type { ReactNode } from 'react';
import { useTranslation } from 'react-i18next';
import type { PlainRecord } from '../../../../shared/board/model.ts';
import { useCanvas, useCanvasState } from '../../../board/canvas/CanvasContext.ts';
import type { SceneItem } from '../../../board/canvas/scene.ts';
import { selectedItems } from '../../../board/canvas/selection.ts';
import { pictureOf } from '../../../board/nodes/picture/pictureOf.ts';
import { IconButton } from '../../../ui/index.ts';
import { openToolWith } from '../../kit/page/openToolWith.ts';
import { Thumbnail } from '../../kit/source/PictureGrid.tsx';
import type { DockPanelProps } from '../../tools/registry.ts';
import { isImageToolSourceNode } from '../generateDock.ts';
import styles from './Dock.module.css';

interface PictureDockProps extends DockPanelProps {
  tool: string;
  /** Returns the settings for this picture. They are passed to the page of the tool if the user opens it. */
  settingsOf?: (item: SceneItem) => PlainRecord | undefined;
  /** Renders the actions for the selected picture. */
  children: (item: SceneItem) => ReactNode;
}

/** The panel of a tool that works on the selected picture. */
export function PictureDock({ tool, settingsOf, menu, close, children }: PictureDockProps) {
  const { t } = useTranslation(['aiTools', 'img2style', 'common']);
  const canvas = useCanvas();
  const scene = useCanvasState((state) => state.scene);
  const selection = useCanvasState((state) => state.selection);
  const selected = selectedItems(scene, selection);
  const [item = null] = selected.length === 1 ? selected.filter(({ node }) => isImageToolSourceNode(node)) : [];
  const picture = item && pictureOf(item.node);
  return (
    <div className={styles.panel}>
      <div className={styles.picture}>
        {item && picture?.assetId ? (
          <>
            <span className={styles.thumbnail}>
              <Thumbnail assets={canvas.assets} assetId={picture.assetId} turns={picture.turns} />
            </span>
            <div className={styles.options}>{children(item)}</div>
          </>
        ) : (
          <p className={styles.hint}>{t('img2style:selectPicture')}</p>
        )}
        <IconButton icon={X} size="sm" label={t('common:actions.close')} tipSide="top" onClick={close} />
      </div>
      <div className={styles.settings}>
        {menu}
        <span className={styles.gap} />
        <IconButton
          icon={Maximize2}
          size="sm"
          label={t('openPage')}
          tipSide="top"
          onClick={() => void openToolWith(canvas, item?.node ?? null, tool, item ? settingsOf?.(item) : undefined)}
        />
      </div>
    </div>
  );
}
