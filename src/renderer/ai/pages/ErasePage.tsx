/*
 * Lets the user paint over objects in a picture and starts a run that removes them. The size of
 * the stored picture decides the way: a picture that needs no downscaling goes through the normal
 * run of the session, while a larger one gets a layer on the board. Both ways build their settings
 * with the same function and differ in the asset and board they give it.
 */
import { useTranslation } from 'react-i18next';
import { messageOf } from '../../../shared/errors/codedError.ts';
import { textOf } from '../../../shared/records/looseValues.ts';
import type { PageProps } from '../../platform/pages/pageRegistry.ts';
import { addToast } from '../../ui/index.ts';
import { measureStoredPicture } from '../board/pictureFacts.ts';
import { MaskEditor } from '../kit/mask/MaskEditor.tsx';
import { maskFile } from '../kit/mask/maskShapes.ts';
import { usePageMask } from '../kit/mask/usePageMask.ts';
import { ToolPage } from '../kit/page/ToolPage.tsx';
import { useTool } from '../kit/page/useTool.ts';
import { canHaveLayers, prepareLayer } from '../layers/newLayer.ts';
import { startLayerRun } from '../layers/toolLayer.ts';
import { addSourceNode, findSourceNode } from '../regions/startRegionEdit.ts';
import { failureText } from '../run/failures.ts';
import { magicEraseWorkingSize } from '../tools/erase.ts';
import { prepareErase } from '../tools/prepareErase.ts';

/** Removes the objects that the user has painted over. */
export default function ErasePage({ params }: PageProps) {
  const { t } = useTranslation('tools');
  const session = useTool('erase', params);
  const { picture, source, assets } = session;
  // Stays null until the picture is a loaded image element. Until then there is no mask editor,
  // and the action is not possible.
  const image = picture instanceof HTMLImageElement ? picture : null;
  // A saved selection only fits the picture on which it was drawn.
  const isOfSource = source !== null && session.settings.sourceAssetId === source.assetId;
  const mask = usePageMask(session, isOfSource ? textOf(session.settings.maskAssetId) : '');

  async function run(): Promise<void> {
    const { session: board } = session.board;
    if (!image || !source || !board) return;
    // Measures the stored picture, because its size, and not that of the image on the page,
    // decides below whether a layer is needed.
    const original = await measureStoredPicture(assets, source.assetId);
    // The asset and the board are left open here: the normal run supplies them itself, and the way
    // with a layer passes those of its prepared layer.
    const prepare = (use: Pick<Parameters<typeof prepareErase>[0], 'assetId' | 'boardId'>) =>
      prepareErase({ picture: image, original, mask: mask.shapes, ...use });
    // The AI returns a smaller picture. As a layer, it only covers the erased part of the large one.
    if (!magicEraseWorkingSize(original)?.wasDownscaled) return session.run(prepare);
    // Uses the node of the source if it can have layers. Otherwise the picture is added to the
    // board as a new node, and the layer is built on that one.
    const found = findSourceNode(board, source);
    const node = found && canHaveLayers(board, found) ? found : await addSourceNode(board, source, original);
    // The mask is drawn in the natural size of the image on which the user painted. The origin is
    // recorded only for a node that was already there; for an added node the condition is false,
    // and spreading false adds no fields.
    const layer = await prepareLayer(board, node, {
      promptSummary: t('ai.erase'),
      intentMask: await maskFile(mask.shapes, { width: image.naturalWidth, height: image.naturalHeight }),
      ...(node === found && { madeFrom: source.assetId, madeFromTurns: source.photo?.turns }),
    });
    // Has to come after prepareLayer, because the erase works on the asset that the layer provides
    // and not on the whole source picture.
    const settings = await prepare({ assetId: layer.source.assetId, boardId: board.boardId });
    await startLayerRun(session, { settings, layer, place: { board, node } });
  }

  return (
    <ToolPage
      session={session}
      settings={<p>{t('ai.eraseDetail')}</p>}
      stage={image && <MaskEditor picture={image} label={t('ai.eraseHint')} mask={mask} />}
      action={{
        label: t('ai.eraseNow'),
        isPossible: image !== null && session.board.session !== null && !mask.isEmpty,
        // Errors from measuring, preparing and starting all arrive at this one catch and become a
        // message.
        run: () =>
          void session
            .whileStarting(run)
            .catch((error) => addToast({ type: 'error', message: failureText(messageOf(error)) })),
      }}
    />
  );
}
