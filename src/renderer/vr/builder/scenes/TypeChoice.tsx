/*
 * Lets the user switch between the types of a tour and manage them from a menu. The selected type
 * is held by the workspace, and this component only stores whether a name is being edited, the
 * merge dialog is open or the menu is shown. Renaming replaces the selection with a text field, so
 * it applies to the selected type. Changes go through edit, except for a merge, which has its own
 * dialog.
 */
import { ChevronDown, ChevronUp, Combine, Pencil, Plus, Trash2 } from 'lucide-react';
import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import { freeNumberedName } from '../../../../shared/records/texts.ts';
import { createId } from '../../../../shared/vr/values.ts';
import { InlineName } from '../../../ui/InlineName.tsx';
import { confirm, type MenuAnchor, PointMenu, Select } from '../../../ui/index.ts';
import { MoreButton } from '../../../ui/rowControls.tsx';
import { moveType, patchType, removeType } from '../tour/tourEdits.ts';
import { useWorkspace } from '../workspaceContext.ts';
import { MergeDialog } from './MergeDialog.tsx';
import styles from './SceneList.module.css';

/** Selects the type whose scenes and plans are shown, for example a unit type of a building. */
export function TypeChoice() {
  const { t } = useTranslation(['vrBuilder', 'common']);
  const { project, edit, isReadOnly, typeId, showType } = useWorkspace();
  const { types } = project;
  const [isNaming, setNaming] = useState(false);
  const [isMerging, setMerging] = useState(false);
  const [menu, setMenu] = useState<MenuAnchor | null>(null);
  // This is -1 if the selected type is not in the project, and active is then undefined. That is
  // why its name is read with a fallback.
  const place = types.findIndex(({ id }) => id === typeId);
  const active = types[place];

  const create = () => {
    // Built before the edit, because the same id is needed afterwards to select the type. It has
    // no scenes yet, so there is no start scene either.
    const type = {
      id: createId('vr_type'),
      name: freeNumberedName(
        (number) => t('types.newName', { number }),
        types.map(({ name }) => name),
      ),
      startSceneId: null,
    };
    // Starts from the current project and copies it, so the new type is added at the end without
    // changing the old objects.
    edit((current) => ({ ...current, types: [...current.types, type] }));
    // Has to go with the edit and the naming below. Otherwise the name field would edit the type
    // that was selected before.
    showType(type.id);
    setNaming(true);
  };
  const remove = async () => {
    const isAgreed = await confirm({
      title: t('types.deleteTitle', { name: active?.name }),
      message: t('types.deleteDetail'),
      confirmLabel: t('actions.delete'),
      danger: true,
    });
    if (!isAgreed) return;
    // The menu offers this only if there are at least two types, so it cannot remove the last one.
    edit(removeType(typeId));
  };

  return (
    <div className={styles.types}>
      {isNaming ? (
        <InlineName
          key={typeId}
          name={active?.name ?? ''}
          label={t('types.name')}
          onDone={(name) => {
            setNaming(false);
            // An empty result leaves the old name, which for a new type is the numbered one from
            // create.
            if (name) edit(patchType(typeId, { name }));
          }}
        />
      ) : (
        <Select
          aria-label={t('types.title')}
          allowDeselect={false}
          data={types.map(({ id, name }) => ({ value: id, label: name }))}
          value={typeId}
          onChange={(id) => id && showType(id)}
        />
      )}
      {!isReadOnly && (
        <MoreButton label={t('types.actions')} isOpen={menu !== null} onOpen={setMenu} onClose={() => setMenu(null)} />
      )}
      <PointMenu
        anchor={menu}
        onClose={() => setMenu(null)}
        groups={() => [
          {
            entries: [
              { label: t('types.create'), icon: Plus, run: create },
              // The main process can only merge into the user's own tours.
              !project.teamSource && { label: t('types.merge'), icon: Combine, run: () => setMerging(true) },
              { label: t('types.rename'), icon: Pencil, run: () => setNaming(true) },
              place > 0 && { label: t('types.moveUp'), icon: ChevronUp, run: () => edit(moveType(typeId, -1)) },
              place < types.length - 1 && {
                label: t('types.moveDown'),
                icon: ChevronDown,
                // Moves by an offset, where 1 is down and -1 is up, while moveScene takes the id
                // of a target. The first of three types has place 0 and can only move down, the
                // last has place 2 and can only move up.
                run: () => edit(moveType(typeId, 1)),
              },
            ],
          },
          {
            entries: [
              types.length > 1 && { label: t('types.delete'), icon: Trash2, danger: true, run: () => void remove() },
            ],
          },
        ]}
      />
      {isMerging && <MergeDialog onClose={() => setMerging(false)} />}
    </div>
  );
}
