/** What the toolbar of a selected 3D model offers. */
import { Download, Rotate3d } from 'lucide-react';
import { useTranslation } from 'react-i18next';
import type { BoardNode } from '../../../shared/board/model.ts';
import { textOf } from '../../../shared/records/looseValues.ts';
import { useCanvas } from '../../board/canvas/CanvasContext.ts';
import { nodeDisplayTitle } from '../../board/nodes/nodeDisplayTitle.ts';
import { IconButton } from '../../ui/index.ts';
import { downloadModel } from './downloadModel.ts';
import { openModel } from './openModel.ts';

/**
 * Both buttons work from the node alone. Opening takes the node itself, while the download needs
 * the ids and a file name, which are gathered here.
 */
export function ModelTools({ node }: { node: BoardNode }) {
  const { t } = useTranslation('tools');
  const { boardId } = useCanvas().board;
  // Node data is loosely typed, so `textOf` turns the asset id into a string. No job is included,
  // because `downloadModel` saves the stored file without converting it.
  const model = { assetId: textOf(node.data.assetId), boardId, name: nodeDisplayTitle(node) };
  return (
    <>
      <IconButton icon={Rotate3d} label={t('threed.open')} tipSide="top" onClick={() => openModel(node)} />
      <IconButton
        icon={Download}
        label={t('threed.download')}
        tipSide="top"
        onClick={() => void downloadModel(model)}
      />
    </>
  );
}
