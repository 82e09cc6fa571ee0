/** Chooses the look of a piece: a product of the catalog, the user's own photo, or nothing yet. */

import { Camera, X } from 'lucide-react';
import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import type { ProjectId } from '../../../../shared/ids.ts';
import { Button, IconButton } from '../../../ui/index.ts';
import { Thumbnail } from '../../kit/source/PictureGrid.tsx';
import { SourcePicker } from '../../kit/source/SourcePicker.tsx';
import { assetsOfBoard } from '../../kit/source/sourceAssets.ts';
import { changeMockupLook } from '../furniture/furnitureEdits.ts';
import type { Mockup } from '../furniture/mockups.ts';
import type { ConceptEditor } from '../useConceptEditor.ts';
import { CatalogItems } from './FurnitureCatalog.tsx';
import styles from './Steps.module.css';

interface FurnitureLookProps {
  editor: ConceptEditor;
  boardId: ProjectId | null;
  mockup: Mockup;
}

export function FurnitureLook({ editor, boardId, mockup }: FurnitureLookProps) {
  const { t } = useTranslation('common');
  // Covers both ways into the picker: replacing the photo in use, and choosing the first one.
  const [isPicking, setPicking] = useState(false);
  const { brief, change, current } = editor;
  // The brief holds a single photo, and a piece just has a flag that it uses it. So once a photo
  // exists, the button for the own photo applies it at once, without opening the picker. A newly
  // picked photo replaces the one in the brief.
  const { ownPhoto } = brief;
  const { id, kind, itemId } = mockup;
  // The look is a product with its item id and name, 'ownPhoto', or null to take the look away. It
  // is applied to current(), so it builds on the latest brief and not on the one of this render.
  const dress = (look: Parameters<typeof changeMockupLook>[2]) => change(changeMockupLook(current(), id, look));
  // The flag alone isn't enough: without a photo in the brief, the piece is treated as having
  // none, and the button to add one is shown. The null check also lets the code below read the
  // photo's fields. Suggestions of the same kind appear as long as the piece has neither a product
  // nor a photo.
  const isOwn = mockup.ownPhoto && ownPhoto !== null;
  return (
    <>
      {isOwn ? (
        <div className={styles.material}>
          <Thumbnail assets={assetsOfBoard(ownPhoto.boardId)} assetId={ownPhoto.assetId} />
          <span className={styles.name}>{ownPhoto.name || t('conceptToImage.furniture.ownPhoto')}</span>
          <Button size="sm" onClick={() => setPicking(true)}>
            {t('conceptToImage.surfaces.change')}
          </Button>
          <IconButton
            icon={X}
            size="sm"
            label={t('conceptToImage.furniture.removePhoto')}
            onClick={() => dress(null)}
          />
        </div>
      ) : (
        <Button
          size="sm"
          icon={Camera}
          title={t('conceptToImage.furniture.ownPhotoHint')}
          onClick={() => (ownPhoto ? dress('ownPhoto') : setPicking(true))}
        >
          {t('conceptToImage.furniture.useOwnPhoto')}
        </Button>
      )}
      {!itemId && !isOwn && (
        <>
          <p className={styles.hint}>{t('conceptToImage.furniture.suggestions')}</p>
          <CatalogItems kind={kind} onPick={({ item }) => dress({ itemId: item.id, name: item.name })} />
        </>
      )}
      {isPicking && (
        <SourcePicker
          boardId={boardId}
          onPick={({ assetId, name, boardId: from }) =>
            change({ ...changeMockupLook(current(), id, 'ownPhoto'), ownPhoto: { assetId, name, boardId: from } })
          }
          onClose={() => setPicking(false)}
        />
      )}
    </>
  );
}
