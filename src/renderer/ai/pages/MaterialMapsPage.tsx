/*
 * Computes the material maps of the source picture, shows them and lets the user save one with a
 * click or put all of them on the board. The page and its stage share one value that is null,
 * 'missing' or the finished maps, and it decides between placeholder, failure message and pictures
 * as well as whether the action is possible. Saving a single map needs no board; adding them does.
 */
import { CircleAlert } from 'lucide-react';
import { useEffect, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { codedError, messageOf } from '../../../shared/errors/codedError.ts';
import type { ReadableAssets } from '../../board/nodes/picture/readPicture.ts';
import { openPage } from '../../platform/pages/navigation.ts';
import type { PageProps } from '../../platform/pages/pageRegistry.ts';
import { addToast, Message, Skeleton } from '../../ui/index.ts';
import { ToolPage } from '../kit/page/ToolPage.tsx';
import { boardForResult } from '../kit/page/useResultBoard.ts';
import { useTool } from '../kit/page/useTool.ts';
import { sourceFor } from '../kit/source/sourcePicture.ts';
import { useLoadedAsset } from '../kit/viewer/useLoadedAsset.ts';
import { failureText } from '../run/failures.ts';
import { addMapsToBoard, generatePbrMaps, type MaterialMaps, saveMap } from '../textures/materialMaps.ts';
import { PBR_KINDS, PBR_LABELS } from '../textures/pbrMaps.ts';
import { TextureModes } from '../textures/TextureModes.tsx';
import styles from '../textures/Textures.module.css';

/** Creates the maps that 3D renderers need in addition to the colors of a material. */
export default function MaterialMapsPage({ params }: PageProps) {
  const { t } = useTranslation(['tools', 'activity']);
  const session = useTool('pbr', params);
  const { source, board, boardId, assets } = session;
  const maps = useMaterialMaps(assets, source?.assetId ?? null);

  // Failures after the first check, including the lack of a writable board, end in the same catch,
  // so the caller can ignore the promise.
  async function addAll(): Promise<void> {
    if (!source || !maps || maps === 'missing') return;
    try {
      const target = boardForResult(board)?.board;
      if (!target) throw codedError('board_read_only');
      // A node id only has a meaning on its own board. If the source comes from another board, the
      // maps are added without a reference to a node.
      const nodeId = source.boardId === boardId ? source.nodeId : null;
      // The source is resolved for the target board inside whileStarting, so this wait counts as
      // part of the start too.
      await session.whileStarting(async () =>
        addMapsToBoard(target, maps, { assetId: await sourceFor(source, boardId, 'pbr'), nodeId }),
      );
      // The link to the board needs its id, so without one the message has no button.
      const actions = boardId
        ? [{ label: t('activity:openBoard'), onClick: () => openPage('board', { id: boardId }) }]
        : [];
      addToast({ type: 'success', message: t('texture.mapsAdded'), actions });
    } catch (error) {
      console.warn('[ai] the maps could not be added to the board:', messageOf(error));
      addToast({ type: 'error', message: failureText(messageOf(error), 'tools:texture.notPut') });
    }
  }

  return (
    <ToolPage
      session={session}
      settings={
        <>
          <TextureModes session={session} />
          <p>{t('texture.mapsDetail')}</p>
        </>
      }
      stage={source && <Maps maps={maps} />}
      action={{
        label: t('texture.putMaps'),
        isPossible: maps !== null && maps !== 'missing' && board.session !== null && !board.session.viewOnly,
        run: () => void addAll(),
      }}
    />
  );
}

/**
 * Null means that there is no source or that the maps are not ready yet; 'missing' means that they
 * could not be made.
 */
type LoadedMaps = MaterialMaps | 'missing' | null;

function useMaterialMaps(assets: ReadableAssets, assetId: string | null): LoadedMaps {
  return useLoadedAsset(assets, assetId, (id) =>
    generatePbrMaps(assets, id).catch((error) => {
      // Only adds a log entry. The error is thrown again, so that useLoadedAsset still learns of
      // the failure and doesn't take it for a result.
      console.warn('[ai] the maps of a material could not be made:', messageOf(error));
      throw error;
    }),
  );
}

/**
 * Shows the maps through object URLs, which exist only as long as these maps are on the page.
 */
function Maps({ maps }: { maps: LoadedMaps }) {
  const { t } = useTranslation('tools');
  const [addresses, setAddresses] = useState<readonly string[]>([]);
  // Object URLs keep their blobs in memory until they are revoked, so the cleanup releases them
  // when the maps change or the page closes. It uses its own list and not the state, which may
  // already hold newer addresses.
  useEffect(() => {
    if (!maps || maps === 'missing') return;
    // The addresses follow the order of PBR_KINDS, and the buttons below find theirs by the same
    // index. On the first render with maps the list is still empty, so the images get their source
    // one render later.
    const opened = PBR_KINDS.map((kind) => URL.createObjectURL(maps[kind]));
    setAddresses(opened);
    return () => {
      for (const address of opened) URL.revokeObjectURL(address);
    };
  }, [maps]);
  if (maps === 'missing') return <Message icon={CircleAlert} title={t('texture.mapsFailed')} />;
  if (!maps) return <Skeleton width="100%" height="100%" />;
  return (
    <div className={styles.mapRoom}>
      <div className={styles.maps}>
        {PBR_KINDS.map((kind, index) => (
          <button
            key={kind}
            type="button"
            title={t('texture.saveMap')}
            onClick={() => void saveMap(maps[kind], PBR_LABELS[kind])}
          >
            <img src={addresses[index]} alt="" draggable={false} />
            <span>{PBR_LABELS[kind]}</span>
          </button>
        ))}
      </div>
    </div>
  );
}
