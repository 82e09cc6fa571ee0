import { Maximize2, X } from 'lucide-react';
import { type ReactNode, useEffect, useState } from 'react';
import { useTranslation } from 'react-i18next';
import type { BoardNode, PlainRecord } from '../../../../shared/board/model.ts';
import { useCanvas, useCanvasState } from '../../../board/canvas/CanvasContext.ts';
import type { SceneItem } from '../../../board/canvas/scene.ts';
import { selectedItems } from '../../../board/canvas/selection.ts';
import { pictureOf } from '../../../board/nodes/picture/pictureOf.ts';
import { Button, IconButton } from '../../../ui/index.ts';
import { openToolWith } from '../../kit/page/openToolWith.ts';
import { Thumbnail } from '../../kit/source/PictureGrid.tsx';
import type { DockPanelProps } from '../../tools/registry.ts';
import {
  type DockInputs,
  type DockSlot,
  isImageToolSourceNode,
  quickGenerateSlotsForSelection,
} from '../generateDock.ts';
import styles from './Dock.module.css';

export interface PictureDockProps extends DockPanelProps {
  tool: string;
  /** Returns the settings for this picture. They are passed to the page of the tool if the user opens it. */
  settingsOf?: (item: SceneItem) => PlainRecord | undefined;
  /** Renders the actions for the selected picture. */
  children: (item: SceneItem, chooseOnBoard: (inputs: OpenInputs) => void) => ReactNode;
}

/** The inputs of the tool that the user fills by selecting another picture on the board. */
interface OpenInputs extends Pick<DockInputs, 'open' | 'taken'> {
  fill: (picture: BoardNode, slots: readonly DockSlot[]) => void;
}

/** The panel of a tool that works on the selected picture. */
export function PictureDock({ tool, settingsOf, menu, close, children }: PictureDockProps) {
  const { t } = useTranslation(['aiTools', 'img2style', 'common']);
  const canvas = useCanvas();
  const scene = useCanvasState((state) => state.scene);
  const selection = useCanvasState((state) => state.selection);
  const selected = selectedItems(scene, selection);
  const [inputs, setInputs] = useState<(OpenInputs & { startId: string }) | null>(null);
  // Until the user has selected the other picture, the dock keeps showing the first one.
  const start = inputs && scene.byId.get(inputs.startId);
  const [only] = selected.length === 1 ? selected.filter(({ node }) => isImageToolSourceNode(node)) : [];
  const item = start ?? only ?? null;
  useEffect(() => {
    const nodes = selected.map(({ node }) => node);
    const found = start && quickGenerateSlotsForSelection(nodes, { ...inputs, start: start.node });
    if (!found) return;
    inputs.fill(found.asset, found.slots);
    setInputs(null);
    canvas.select({ nodes: [start.id] });
  });
  const picture = item && pictureOf(item.node);
  return (
    <div className={styles.panel}>
      <div className={styles.picture}>
        {item && picture?.assetId ? (
          <>
            <span className={styles.thumbnail}>
              <Thumbnail assets={canvas.assets} assetId={picture.assetId} turns={picture.turns} />
            </span>
            {start ? (
              <>
                <p className={styles.hint}>{t('img2style:selectPicture')}</p>
                <Button size="sm" onClick={() => setInputs(null)}>
                  {t('common:actions.cancel')}
                </Button>
              </>
            ) : (
              <div className={styles.options}>{children(item, (next) => setInputs({ ...next, startId: item.id }))}</div>
            )}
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
