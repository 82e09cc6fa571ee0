import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import type { VrGlobalOptionSet, VrProject } from '../../../../shared/vr/model.ts';
import { getProjectSceneEntries } from '../../../../shared/vr/vrProjectMigrations.ts';
import { Button, Dialog, Select } from '../../../ui/index.ts';
import { matchFilesToScenes, scenesForOption } from '../scenes/matchFiles.ts';
import { importSceneImages } from '../tour/importFiles.ts';
import { useWorkspace } from '../workspaceContext.ts';
import styles from './OptionPhotosDialog.module.css';

/** Lets the user check which scene each chosen photo belongs to, before they are added to an option set. */
export function OptionPhotosDialog({
  set,
  files,
  onClose,
}: {
  set: VrGlobalOptionSet;
  files: readonly File[];
  onClose: () => void;
}) {
  const { t } = useTranslation(['vrBuilder', 'common']);
  const { project, typeId } = useWorkspace();
  const [sceneIds, setSceneIds] = useState(() =>
    matchFilesToScenes(
      files.map(({ name }) => name),
      scenesForOption(project, set.id, typeId),
    ),
  );
  const choices = files.flatMap((file, index) => {
    const sceneId = sceneIds[index];
    return sceneId ? [{ file, sceneId }] : [];
  });
  /** A scene shows only one photo for each option, so it is taken from the file that had it before. */
  const assign = (place: number, sceneId: string | null) =>
    setSceneIds((current) => current.map((id, index) => (index === place ? sceneId : id === sceneId ? null : id)));
  const add = () => {
    onClose();
    void importSceneImages(set.id, choices);
  };

  return (
    <Dialog
      open
      title={t('optionPhotos.title', { name: set.name })}
      width={560}
      onClose={onClose}
      actions={
        <>
          <Button onClick={onClose}>{t('common:actions.cancel')}</Button>
          <Button variant="primary" disabled={choices.length === 0} onClick={add}>
            {t('optionPhotos.add', { count: choices.length })}
          </Button>
        </>
      }
    >
      <p className={styles.note}>{t('optionPhotos.note')}</p>
      <ul className={styles.files}>
        {files.map(({ name }, index) => (
          // biome-ignore lint/suspicious/noArrayIndexKey: files from several folders can have the same name
          <li key={index}>
            <span title={name}>{name}</span>
            <Select
              aria-label={t('optionPhotos.scene', { name })}
              placeholder={t('optionPhotos.skip')}
              data={sceneChoices(project)}
              value={sceneIds[index] ?? null}
              clearable
              onChange={(sceneId) => assign(index, sceneId)}
            />
          </li>
        ))}
      </ul>
    </Dialog>
  );
}

/** Scenes of different types often have the same name. */
function sceneChoices(project: VrProject) {
  const { types } = project;
  const typeNames = new Map(types.map(({ id, name }) => [id, name]));
  return getProjectSceneEntries(project).map(([value, { name, typeId }]) => ({
    value,
    label: types.length > 1 ? `${name} – ${typeNames.get(typeId ?? '')}` : name,
  }));
}
