import { ChevronDown, ChevronUp, ImagePlus, Plus, Trash2 } from 'lucide-react';
import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import { freeNumberedName } from '../../../../shared/records/texts.ts';
import { ROLE_LIMITS } from '../../../../shared/vr/optionSets.ts';
import {
  createVrGlobalOptionSet,
  VR_GLOBAL_OPTION_PRESET_NAMES,
  type VrGlobalOptionSet,
  type VrGlobalOptionSetRole,
} from '../../../../shared/vr/vrProjectSchema.ts';
import { chooseFiles } from '../../../bridge/index.ts';
import { Button, confirm, IconButton, ignoreDoubleClick, TextField } from '../../../ui/index.ts';
import { ChoiceField, Section } from '../fields.tsx';
import { PICTURES } from '../tour/importFiles.ts';
import { moveOptionSet, removeOptionSet } from '../tour/tourEdits.ts';
import { useVrTexts } from '../useVrTexts.ts';
import { useWorkspace } from '../workspaceContext.ts';
import { OptionPhotosDialog } from './OptionPhotosDialog.tsx';
import styles from './SettingsPanel.module.css';
import { useAddedField } from './useAddedField.ts';

/** The option sets of the whole tour. The panoramas of each scene for them are in the panel of the scene. */
export function OptionsPanel() {
  const { t } = useTranslation(['vrBuilder', 'common']);
  const texts = useVrTexts();
  const { project, edit } = useWorkspace();
  const [photos, setPhotos] = useState<{ set: VrGlobalOptionSet; files: File[] } | null>(null);
  const [nameRef, focusNextName] = useAddedField();
  const sets = project.globalOptionSets;
  const countOf = (role: VrGlobalOptionSetRole) => sets.filter((set) => set.role === role).length;
  const hasRoom = (role: VrGlobalOptionSetRole) => countOf(role) < ROLE_LIMITS[role].most;

  const patch = (id: string, change: Partial<VrGlobalOptionSet>, name = '') =>
    edit(
      (current) => ({
        ...current,
        globalOptionSets: current.globalOptionSets.map((set) => (set.id === id ? { ...set, ...change } : set)),
      }),
      name,
    );
  const add = (role: VrGlobalOptionSetRole) => {
    const names = VR_GLOBAL_OPTION_PRESET_NAMES.map((name) => texts.optionSetNames[name]);
    const taken = sets.map(({ name }) => name);
    const free = names.slice(1).find((name) => !taken.includes(name));
    // If this tour is added to another one, sets with the same name become a single one.
    const name = free ?? freeNumberedName((number) => t('options.newName', { number }), taken);
    const set = createVrGlobalOptionSet({ role, name });
    focusNextName();
    edit((current) => ({ ...current, globalOptionSets: [...current.globalOptionSets, set] }));
  };
  const remove = async ({ id, name }: VrGlobalOptionSet) => {
    const isUsed = Object.values(project.scenes).some((scene) => scene.images[id]);
    const isAgreed =
      !isUsed ||
      (await confirm({
        title: t('options.deleteTitle', { name }),
        message: t('options.deleteDetail'),
        confirmLabel: t('actions.delete'),
        danger: true,
      }));
    if (isAgreed) edit(removeOptionSet(id));
  };

  const choosePhotos = async (set: VrGlobalOptionSet) => {
    const files = await chooseFiles(PICTURES);
    if (files.length > 0) setPhotos({ set, files });
  };

  return (
    <>
      <p className={styles.note}>{t('options.note')}</p>
      {sets.map((set, place) => (
        <Section key={set.id}>
          <div className={styles.row}>
            <TextField
              ref={nameRef}
              aria-label={t('options.name')}
              value={set.name}
              onChange={(name) => patch(set.id, { name }, `set ${set.id}`)}
            />
            {place > 0 && (
              <>
                <IconButton
                  icon={ChevronUp}
                  size="sm"
                  label={t('options.moveUp', { name: set.name })}
                  disabled={place === 1}
                  onClick={() => edit(moveOptionSet(set.id, -1))}
                />
                <IconButton
                  icon={ChevronDown}
                  size="sm"
                  label={t('options.moveDown', { name: set.name })}
                  disabled={place === sets.length - 1}
                  onClick={() => edit(moveOptionSet(set.id, 1))}
                />
                <IconButton
                  icon={Trash2}
                  size="sm"
                  label={t('options.delete', { name: set.name })}
                  onClick={ignoreDoubleClick(() => void remove(set))}
                />
              </>
            )}
          </div>
          {place === 0 ? (
            <p className={styles.note}>{t('options.base')}</p>
          ) : (
            <ChoiceField
              label={t('options.role')}
              choices={texts.optionSetRoles}
              value={set.role}
              disabled={!hasRoom(set.role === 'group' ? 'toggle' : 'group')}
              onChange={(role) => patch(set.id, { role })}
            />
          )}
          <Button
            size="sm"
            icon={ImagePlus}
            disabled={Object.keys(project.scenes).length === 0}
            aria-label={t('optionPhotos.title', { name: set.name })}
            onClick={() => void choosePhotos(set)}
          >
            {t('optionPhotos.choose')}
          </Button>
        </Section>
      ))}
      {photos && <OptionPhotosDialog {...photos} onClose={() => setPhotos(null)} />}
      <Section>
        <Button size="sm" icon={Plus} disabled={!hasRoom('group')} onClick={() => add('group')}>
          {t('options.addGroup')}
        </Button>
        <Button size="sm" icon={Plus} disabled={!hasRoom('toggle')} onClick={() => add('toggle')}>
          {t('options.addToggle')}
        </Button>
        {!(hasRoom('group') && hasRoom('toggle')) && (
          <p className={styles.note}>
            {t('options.limits', { groups: ROLE_LIMITS.group.most, toggles: ROLE_LIMITS.toggle.most })}
          </p>
        )}
      </Section>
    </>
  );
}
