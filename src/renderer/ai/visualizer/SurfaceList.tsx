/*
 * Renders the surfaces from the store of `work` and sends selecting, removing and adding straight
 * back to it, so the list holds no state. A material without a name is labeled as the user's own
 * picture, which differs from a surface that has no material yet. The menu for adding disappears
 * when `canAddSurface` says no. `Swatch` draws the small picture here and in the material
 * settings.
 */
import { Image, Plus, Trash2 } from 'lucide-react';
import { useTranslation } from 'react-i18next';
import { useStore } from 'zustand';
import { SURFACE_TYPES } from '../../../shared/vision/masks.ts';
import { ActionMenu, Button, IconButton } from '../../ui/index.ts';
import { SettingSection } from '../kit/page/SettingFields.tsx';
import { Thumbnail } from '../kit/source/PictureGrid.tsx';
import { assetsOfBoard } from '../kit/source/sourceAssets.ts';
import { canAddSurface, type SurfaceMaterial } from './surfaces.ts';
import styles from './Visualizer.module.css';
import type { VisualizerWork } from './visualizerWork.ts';

interface SurfaceListProps {
  work: VisualizerWork;
  onAdd: () => void;
}

/** Lists the surfaces that get a new material. The settings below belong to the selected surface. */
export function SurfaceList({ work, onAdd }: SurfaceListProps) {
  const { t } = useTranslation('materialVisualizer');
  // Subscribes to the whole state, because `canAddSurface` takes all of it.
  const state = useStore(work.store);
  const { surfaces, selectedId } = state;
  return (
    <SettingSection title={t('surfaces.title')}>
      <ul className={styles.surfaces}>
        {surfaces.map(({ id, type, material }) => (
          <li key={id} className={styles.surface} data-current={id === selectedId || undefined}>
            <button type="button" aria-pressed={id === selectedId} onClick={() => work.select(id)}>
              <Swatch material={material} />
              <span className={styles.words}>
                <span>{t(`surfaces.types.${type}`)}</span>
                <small>{material?.name || (material ? t('materials.ownPicture') : t('surfaces.noMaterial'))}</small>
              </span>
            </button>
            <IconButton icon={Trash2} size="sm" label={t('surfaces.remove')} onClick={() => work.removeSurface(id)} />
          </li>
        ))}
      </ul>
      {canAddSurface(state) && (
        <ActionMenu
          align="start"
          groups={() => [
            {
              entries: SURFACE_TYPES.toReversed().map((type) => ({
                label: t(`surfaces.types.${type}`),
                // The surface is added first, so it is already in the store when `onAdd` lets the
                // page switch to the view for selecting its area.
                run: () => {
                  work.addSurface(type);
                  onAdd();
                },
              })),
            },
          ]}
        >
          <Button size="sm" icon={Plus}>
            {t('surfaces.add')}
          </Button>
        </ActionMenu>
      )}
    </SettingSection>
  );
}

/**
 * Reads the picture through the board that the material names, which does not have to be the board
 * that is open. Without a material, an icon fills the same frame.
 */
export function Swatch({ material }: { material: SurfaceMaterial | null }) {
  return (
    <span className={styles.swatch}>
      {material ? (
        <Thumbnail assets={assetsOfBoard(material.boardId)} assetId={material.assetId} />
      ) : (
        <Image size={16} strokeWidth={1.4} aria-hidden />
      )}
    </span>
  );
}
