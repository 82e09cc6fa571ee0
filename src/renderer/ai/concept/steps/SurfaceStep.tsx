/** The materials of the surfaces: a paint color, or a material with a picture. */

import { Images, PaintRoller, RotateCw, SwatchBook, X } from 'lucide-react';
import { Suspense, useState } from 'react';
import { useTranslation } from 'react-i18next';
import type { ProjectId } from '../../../../shared/ids.ts';
import { loadOnDemand } from '../../../platform/pages/loadOnDemand.tsx';
import { Button, ColorSwatch, IconButton, TextField } from '../../../ui/index.ts';
import { SettingSlider } from '../../kit/page/SettingFields.tsx';
import { Thumbnail } from '../../kit/source/PictureGrid.tsx';
import { assetsOfBoard } from '../../kit/source/sourceAssets.ts';
import type { SurfaceMaterial } from '../../visualizer/surfaces.ts';
import { PAINTS } from '../brief/choices.ts';
import { hasSurfaceInput, paintOf, SCALE_LIMITS, type SurfaceEntry } from '../brief/conceptBrief.ts';
import { SURFACE_IDS, WALL_IDS } from '../room/roomShape.ts';
import type { ConceptEditor } from '../useConceptEditor.ts';
import { DesignReferencePicker } from './DesignReferencePicker.tsx';
import styles from './Steps.module.css';
import { SurfaceIcon } from './SurfaceIcon.tsx';
import { useSurfaceName } from './useSurfaceName.ts';

/**
 * Loads the picker module when it is first needed. The module has a named export, which is handed
 * over as the default one. Until it arrives, the Suspense boundary in SurfaceFields shows nothing
 * in its place.
 */
const MaterialPicker = loadOnDemand(async () => ({
  default: (await import('../../visualizer/MaterialPicker.tsx')).MaterialPicker,
}));

interface SurfaceStepProps {
  editor: ConceptEditor;
  boardId: ProjectId | null;
}

/**
 * Lists the surfaces as rows that unfold. Which row is open is not kept here but follows from the
 * selection of the editor, so at most one row is open, and selecting a surface elsewhere through
 * the same editor opens its row too.
 */
export function SurfaceStep({ editor, boardId }: SurfaceStepProps) {
  const { t } = useTranslation('common');
  const surfaceName = useSurfaceName();
  const { brief, selection, select } = editor;
  // A selected piece of furniture or an opening counts as no surface, so all rows are closed then.
  const chosen = selection?.kind === 'surface' ? selection.id : null;
  return (
    <>
      {brief.domain === 'interior' && <DesignReference editor={editor} />}
      <ul className={styles.rows}>
        {SURFACE_IDS.map((id) => {
          const entry = brief.surfaces[id];
          const paint = paintOf(brief.domain, entry);
          const paintName = paint && t(`conceptToImage.surfaces.paints.${paint.id}`);
          // The first text that is not empty wins: the name of the material, then the translated
          // name of the paint, then the description. A surface with a named material and the
          // description "matte" shows the name of the material. The operator also skips an empty
          // name, which `??` would keep.
          const finish = entry.materialSelection?.name || paintName || entry.description;
          return (
            <li key={id} data-open={id === chosen || undefined}>
              <div className={styles.row}>
                <button
                  type="button"
                  className={styles.open}
                  aria-expanded={id === chosen}
                  onClick={() => select(id === chosen ? null : { kind: 'surface', id })}
                >
                  <SurfaceIcon domain={brief.domain} id={id} isFilled={hasSurfaceInput(brief.domain, entry)} />
                  <span>{surfaceName(brief.domain, id)}</span>
                  <small className={styles.finish}>{finish}</small>
                </button>
              </div>
              {id === chosen && <SurfaceFields editor={editor} boardId={boardId} entry={entry} />}
            </li>
          );
        })}
      </ul>
    </>
  );
}

/** Applies the surfaces of a photographed room. */
function DesignReference({ editor }: { editor: ConceptEditor }) {
  const { t } = useTranslation('common');
  const [isPicking, setPicking] = useState(false);
  // The picture comes from the brief, so it takes part in undo and redo. Only the open state of
  // the dialog is local.
  const picture = editor.brief.designReference;
  return (
    <>
      {picture ? (
        <div className={styles.material}>
          <Thumbnail assets={assetsOfBoard(picture.boardId)} assetId={picture.assetId} />
          <span className={styles.name}>{picture.name}</span>
          <Button size="sm" onClick={() => setPicking(true)}>
            {t('conceptToImage.surfaces.change')}
          </Button>
          <IconButton
            icon={X}
            size="sm"
            label={t('conceptToImage.design.remove')}
            onClick={() => editor.change({ designReference: null })}
          />
        </div>
      ) : (
        <Button size="sm" icon={Images} onClick={() => setPicking(true)}>
          {t('conceptToImage.design.choose')}
        </Button>
      )}
      {isPicking && <DesignReferencePicker editor={editor} onClose={() => setPicking(false)} />}
    </>
  );
}

/**
 * Edits one surface. It is mounted only while its row is open, so opening another row also
 * discards the open picker along with the local state.
 */
function SurfaceFields({ editor, boardId, entry }: SurfaceStepProps & { entry: SurfaceEntry }) {
  const { t } = useTranslation('common');
  const [isPicking, setPicking] = useState(false);
  const { brief, change } = editor;
  const { surfaceId, materialSelection: material, color, scale, rotation, description } = entry;
  const isWall = WALL_IDS.some((id) => id === surfaceId);
  // Merges the changes into this surface alone and leaves the other surfaces as they are in the
  // newest brief. All fields below go through here except the button that covers the walls.
  const edit = (changes: Partial<SurfaceEntry>) => {
    // A picked picture is read after its dialog has closed. Other surfaces may have changed since this was rendered.
    const { surfaces } = editor.current();
    // The second argument is the gesture for undo. Typing a description for the floor gives
    // "surface floor description" at each keystroke, so the typing shares one gesture, while
    // moving the slider gives "surface floor scale" and is kept apart from it. A color or a
    // material passes null, because each pick is a complete decision of its own.
    change(
      { surfaces: { ...surfaces, [surfaceId]: { ...surfaces[surfaceId], ...changes } } },
      'color' in changes || 'materialSelection' in changes ? null : `surface ${surfaceId} ${Object.keys(changes)}`,
    );
  };
  // A new material starts at its normal scale, so the scale and the turn set for the previous one
  // do not carry over. Wood from the online category on the floor of an interior starts at 90
  // degrees. The same wood on a wall, or a material without online data, starts at 0.
  const cover = (picked: SurfaceMaterial) =>
    // In most pictures, planks are horizontal. On a floor, they should run along the depth of the room.
    edit({
      materialSelection: picked,
      scale: 1,
      rotation: brief.domain === 'interior' && surfaceId === 'floor' && picked.online?.categoryId === 'wood' ? 90 : 0,
    });
  // Copies the whole entry to the walls: material, color, scale, rotation and description,
  // replacing what they had. Only `surfaceId` is set anew for each copy, because `edit` uses the
  // id inside the entry as the key to write to. The walls are changed in a single call, so one
  // undo brings back all of them.
  const coverWalls = () => {
    const walls = WALL_IDS.map((id) => [id, { ...entry, surfaceId: id }] as const);
    change({ surfaces: { ...brief.surfaces, ...Object.fromEntries(walls) } });
  };
  // A material takes the place of the paint: while one is set, the scale and the turn are offered
  // instead of the swatches. Removing it clears only `materialSelection`. The turn goes in quarter
  // steps and wraps, so 270 plus 90 becomes 0, and a scale of 1.25 is shown as 125%.
  return (
    <div className={styles.detail}>
      {material ? (
        <div className={styles.material}>
          <Thumbnail assets={assetsOfBoard(material.boardId)} assetId={material.assetId} />
          <span className={styles.name}>{material.name}</span>
          <Button size="sm" onClick={() => setPicking(true)}>
            {t('conceptToImage.surfaces.change')}
          </Button>
          <IconButton
            icon={X}
            size="sm"
            label={t('conceptToImage.surfaces.remove')}
            onClick={() => edit({ materialSelection: null })}
          />
        </div>
      ) : (
        <Button icon={SwatchBook} fullWidth onClick={() => setPicking(true)}>
          {t('conceptToImage.surfaces.choose')}
        </Button>
      )}
      {material ? (
        <div className={styles.pattern}>
          <SettingSlider
            label={t('conceptToImage.surfaces.scale')}
            shown={`${Math.round(scale * 100)}%`}
            value={scale}
            {...SCALE_LIMITS}
            step={0.05}
            onReset={() => edit({ scale: 1 })}
            onChange={(next) => edit({ scale: next })}
          />
          <IconButton
            icon={RotateCw}
            size="sm"
            label={t('conceptToImage.surfaces.turn')}
            onClick={() => edit({ rotation: (rotation + 90) % 360 })}
          />
        </div>
      ) : (
        <fieldset className={styles.paints} aria-label={t('conceptToImage.surfaces.paint')}>
          {PAINTS.map((paint) => (
            <ColorSwatch
              key={paint.id}
              color={paint.color}
              label={t(`conceptToImage.surfaces.paints.${paint.id}`)}
              selected={paint.color === color}
              onClick={() => edit({ color: paint.color })}
            />
          ))}
        </fieldset>
      )}
      <TextField
        label={t('conceptToImage.surfaces.description')}
        placeholder={t('conceptToImage.surfaces.placeholder')}
        maxLength={300}
        value={description}
        onChange={(text) => edit({ description: text })}
      />
      {isWall && (
        <Button size="sm" variant="quiet" icon={PaintRoller} onClick={coverWalls}>
          {t(`conceptToImage.surfaces.${brief.domain === 'interior' ? 'allWalls' : 'allFacades'}`)}
        </Button>
      )}
      {isPicking && (
        <Suspense fallback={null}>
          <MaterialPicker boardId={boardId} onPick={cover} onClose={() => setPicking(false)} />
        </Suspense>
      )}
    </div>
  );
}
