import { useTranslation } from 'react-i18next';
import { recordOf, textOf } from '../../../shared/records/looseValues.ts';
import { normalizeTilePatternSettings, type TileManagerSettings } from '../../../shared/tiles/tileManagerSettings.ts';
import type { PageProps } from '../../platform/pages/pageRegistry.ts';
import { ToolPage } from '../kit/page/ToolPage.tsx';
import { type ToolSession, useTool } from '../kit/page/useTool.ts';
import { TextureModes } from '../textures/TextureModes.tsx';
import { TileFields } from '../tiles/TileFields.tsx';
import { TilePicture } from '../tiles/TilePicture.tsx';

/** Arranges a material in a pattern of tiles, planks or stones. */
export default function TilesPage({ params }: PageProps) {
  const { t } = useTranslation('tools');
  const session = useTool('tiles', params);
  const { source, assets, board } = session;
  const settings = normalizeTilePatternSettings(session.settings);
  const change = (patch: Partial<TileManagerSettings>) =>
    session.change({ settings: { ...session.settings, ...patch }, shown: null });
  return (
    <ToolPage
      session={session}
      settings={
        <>
          <TextureModes session={session} />
          <TileFields value={settings} onChange={change} />
        </>
      }
      stage={source && <TilePicture assets={assets} assetId={source.assetId} settings={settings} onMove={change} />}
      action={{
        label: t('texture.create'),
        isPossible: source !== null && board.session !== null && !board.session.viewOnly,
        run: () => void session.run({ ...settings, sourceHistoryId: historyIdOf(session) }, { size: SQUARE }),
      }}
    />
  );
}

const SQUARE = { width: 1, height: 1 };

/** Returns the history id of the material, if it is a result on the same board. */
function historyIdOf({ source, board }: ToolSession): string | null {
  const node = board.session?.board.store.getState().content.nodes.find(({ id }) => id === source?.nodeId);
  const { historyId, assetId } = recordOf(node?.data);
  return assetId === source?.assetId ? textOf(historyId) || null : null;
}
