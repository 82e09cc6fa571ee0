import { useTranslation } from 'react-i18next';
import styles from './MobileHome.module.css';
import type { SpaceEntry } from './spaces.ts';

interface SpaceChipsProps {
  spaces: readonly SpaceEntry[];
  /** The key of a space, or null for all. */
  chosen: string | null;
  onChoose: (key: string | null) => void;
}

export function SpaceChips({ spaces, chosen, onChoose }: SpaceChipsProps) {
  const { t } = useTranslation(['common', 'phone']);
  const nameOf = ({ personal, name }: SpaceEntry) =>
    personal ? t('boardList.where.own') : name || t('boardList.ownerTeamNoName');
  const choices = [
    { key: null, name: t('phone:allSpaces') },
    ...spaces.map((space) => ({ key: space.key, name: nameOf(space) })),
  ];
  return (
    // biome-ignore lint/a11y/useSemanticElements: a fieldset is meant for forms and has its own default style
    <div className={styles.spaces} role="group" aria-label={t('phone:spaces')}>
      {choices.map(({ key, name }) => (
        <button key={key} type="button" aria-pressed={key === chosen} onClick={() => onChoose(key)}>
          {name}
        </button>
      ))}
    </div>
  );
}
