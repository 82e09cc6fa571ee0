/** The furniture step: lists the pieces in the room, the settings of the selected piece, and the catalog. */

import { ArrowLeft, Copy, FlipHorizontal2, RotateCcw, RotateCw, Trash2 } from 'lucide-react';
import { useTranslation } from 'react-i18next';
import type { ProjectId } from '../../../../shared/ids.ts';
import { Button, IconButton, NumberField } from '../../../ui/index.ts';
import { MillimeterField } from '../../kit/page/MillimeterField.tsx';
import { changeMockup, copyMockup, removeMockup } from '../furniture/furnitureEdits.ts';
import { furnitureKind } from '../furniture/kinds.ts';
import { type Mockup, normalizeYaw, SIDES_MM } from '../furniture/mockups.ts';
import { warnOfFullRoom } from '../furniture/warnOfFullRoom.ts';
import type { ConceptEditor } from '../useConceptEditor.ts';
import { FurnitureCatalog } from './FurnitureCatalog.tsx';
import { FurnitureLook } from './FurnitureLook.tsx';
import styles from './Steps.module.css';

interface FurnitureStepProps {
  editor: ConceptEditor;
  boardId: ProjectId | null;
}

export function FurnitureStep({ editor, boardId }: FurnitureStepProps) {
  const { brief, selection } = editor;
  // The selection may be an opening, or a piece that is no longer in the brief. In both cases
  // nothing is found and the catalog is shown.
  const selected = brief.furnitureMockups.find(({ id }) => selection?.kind === 'furniture' && id === selection.id);
  // The key gives each piece its own component state. Without it, a photo picker opened for one
  // piece would stay open when another piece is selected, and the photo would go to that one.
  return selected ? (
    <FurnitureFields key={selected.id} editor={editor} boardId={boardId} mockup={selected} />
  ) : (
    <FurnitureCatalog editor={editor} />
  );
}

/**
 * An eighth of a full turn, in degrees. Turning left adds it and turning right subtracts it, so
 * from a yaw of 30 the buttons pass 75 or -15 to normalizeYaw.
 */
const EIGHTH = 45;

function FurnitureFields({ editor, boardId, mockup }: FurnitureStepProps & { mockup: Mockup }) {
  const { t } = useTranslation('common');
  const { brief, change, select } = editor;
  const { id, kind, itemId, yaw, mirror } = mockup;
  // The mockup stores just the item id, so the product name is looked up in the furniture list of
  // the brief. Without a match, the heading shows the name of the kind instead, and the small line
  // below it is left out.
  const name = brief.furniture.find((item) => item.itemId === itemId)?.name;
  // The second argument labels the edit with the piece and the changed fields, such as "furniture
  // sofa widthMm". Repeated changes of one field share a label, while another field or piece gets
  // a different one.
  const edit = (changes: Partial<Mockup>) =>
    change(changeMockup(brief, id, changes), `furniture ${id} ${Object.keys(changes)}`);
  const copy = () => {
    const copied = copyMockup(brief, id);
    // No copy means that the room is full: the user is warned, and the original stays selected.
    if (!copied) return warnOfFullRoom();
    // Passes on the list alone, because the id next to it isn't part of the brief. It is needed
    // afterwards, to select the copy in place of the original.
    change({ furnitureMockups: copied.furnitureMockups });
    select({ kind: 'furniture', id: copied.id });
  };
  const remove = () => {
    change(removeMockup(brief, id));
    // Clears the selection, which would otherwise still hold the id of the removed piece, and so
    // returns to the catalog.
    select(null);
  };
  const size = (side: 'width' | 'depth' | 'height') => {
    // Builds the field name from the side, so 'width' reads and writes widthMm. All three sides
    // share the limits in SIDES_MM.
    const key = `${side}Mm` as const;
    return (
      <MillimeterField
        key={side}
        label={t(`conceptToImage.furniture.${side}`)}
        value={mockup[key]}
        limits={SIDES_MM}
        onChange={(value) => edit({ [key]: value })}
      />
    );
  };
  // The vertical offset is one value, liftMm, for all kinds, and just its label differs: a drop
  // for hanging pieces, a lift for the others. It can't be negative and has no upper limit here.
  // The angle field may report something other than a number, and such values are ignored.
  return (
    <>
      <div className={styles.selected}>
        <Button className={styles.back} size="sm" variant="quiet" icon={ArrowLeft} onClick={() => select(null)}>
          {t('conceptToImage.furniture.back')}
        </Button>
        <b>{name || t(`conceptToImage.furniture.kinds.${kind}`)}</b>
        {name && <small>{t(`conceptToImage.furniture.kinds.${kind}`)}</small>}
      </div>
      <div className={styles.buttons}>
        <IconButton
          icon={RotateCcw}
          label={t('conceptToImage.furniture.turnLeft')}
          shortcut="["
          onClick={() => edit({ yaw: normalizeYaw(yaw + EIGHTH) })}
        />
        <IconButton
          icon={RotateCw}
          label={t('conceptToImage.furniture.turnRight')}
          shortcut="]"
          onClick={() => edit({ yaw: normalizeYaw(yaw - EIGHTH) })}
        />
        <IconButton
          icon={FlipHorizontal2}
          label={t('conceptToImage.furniture.mirror')}
          pressed={mirror}
          onClick={() => edit({ mirror: !mirror })}
        />
        <IconButton icon={Copy} label={t('conceptToImage.furniture.duplicate')} shortcut="Mod+D" onClick={copy} />
        <IconButton icon={Trash2} label={t('conceptToImage.furniture.remove')} shortcut="Delete" onClick={remove} />
      </div>
      <div className={styles.sizes}>
        {(['width', 'depth', 'height'] as const).map(size)}
        <MillimeterField
          label={t(`conceptToImage.furniture.${furnitureKind(kind).hangs ? 'drop' : 'lift'}`)}
          step={50}
          value={mockup.liftMm}
          limits={[0, Number.POSITIVE_INFINITY]}
          onChange={(value) => edit({ liftMm: value })}
        />
        <NumberField
          label={t('conceptToImage.furniture.angle')}
          suffix="°"
          step={5}
          value={yaw}
          onChange={(value) => typeof value === 'number' && edit({ yaw: normalizeYaw(value) })}
        />
      </div>
      <FurnitureLook editor={editor} boardId={boardId} mockup={mockup} />
    </>
  );
}
