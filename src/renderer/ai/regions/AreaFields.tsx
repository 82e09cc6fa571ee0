/** Lists the areas, each with its requested change. */
import { ImagePlus, Plus, ScanSearch, X } from 'lucide-react';
import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import { Button, IconButton, Select, TextArea } from '../../ui/index.ts';
import { SettingSection } from '../kit/page/SettingFields.tsx';
import { Thumbnail } from '../kit/source/PictureGrid.tsx';
import { SourcePicker } from '../kit/source/SourcePicker.tsx';
import { assetsOfBoard } from '../kit/source/sourceAssets.ts';
import { areaName } from './areaName.ts';
import {
  type Area,
  type AreaReference,
  type Areas,
  addArea,
  describeArea,
  FIGURES,
  listAreas,
  MOST_AREAS,
  removeArea,
} from './areas.ts';
import styles from './Regions.module.css';
import type { Analysis } from './useAnalysis.ts';
import { changeAreas, newAreaId } from './useAreas.ts';

interface AreaFieldsProps {
  areasKey: string;
  areas: Areas;
  boardId: string | null;
  analysis: Analysis;
}

export function AreaFields({ areasKey: key, areas, boardId, analysis }: AreaFieldsProps) {
  const { t } = useTranslation('regions');
  const list = listAreas(areas);
  return (
    <SettingSection title={t('areas')}>
      {list.length === 0 && <p className={styles.hint}>{t('areasHint')}</p>}
      {list.length > 0 && (
        <ul className={styles.areas}>
          {list.map((area) => (
            <AreaRow key={area.id} areasKey={key} area={area} isActive={area.id === areas.activeId} boardId={boardId} />
          ))}
        </ul>
      )}
      <div className={styles.row}>
        {list.length > 0 && list.length < MOST_AREAS && (
          <Button size="sm" icon={Plus} onClick={() => changeAreas(key, (before) => addArea(before, newAreaId()))}>
            {t('addArea')}
          </Button>
        )}
        {analysis.canStart && (
          <Button size="sm" icon={ScanSearch} busy={analysis.step !== null} onClick={analysis.start}>
            {t(analysis.items.length ? 'analyzeAgain' : 'analyze')}
          </Button>
        )}
      </div>
    </SettingSection>
  );
}

/** The option that changes the existing content instead of adding a new person or vehicle. */
const CHANGE = 'change';

interface AreaRowProps {
  areasKey: string;
  area: Area;
  isActive: boolean;
  boardId: string | null;
}

function AreaRow({ areasKey: key, area, isActive, boardId }: AreaRowProps) {
  const { t } = useTranslation('regions');
  const { id, number, color, prompt, reference, figure } = area;
  const activate = () => changeAreas(key, (areas) => (areas.activeId === id ? areas : { ...areas, activeId: id }));
  const describe = (facts: Parameters<typeof describeArea>[2]) =>
    changeAreas(key, (areas) => describeArea(areas, id, facts));
  const name = areaName(area, t);
  return (
    <li className={styles.area} data-active={isActive || undefined} onFocus={activate}>
      <div className={styles.head}>
        <span className={styles.dot} style={{ background: color }} aria-hidden>
          {number}
        </span>
        <button type="button" aria-pressed={isActive} onClick={activate}>
          {name}
        </button>
        <IconButton
          icon={X}
          size="sm"
          label={t('removeArea', { name })}
          onClick={() => changeAreas(key, (areas) => removeArea(areas, id))}
        />
      </div>
      {isActive && (
        <Select
          aria-label={t('figure')}
          allowDeselect={false}
          data={([CHANGE, ...FIGURES] as const).map((value) => ({ value, label: t(`figures.${value}`) }))}
          value={figure ?? CHANGE}
          onChange={(value) => describe({ figure: FIGURES.find((known) => known === value) ?? null })}
        />
      )}
      <TextArea
        aria-label={t('request', { name })}
        placeholder={t(figure ? 'figurePlaceholder' : 'requestPlaceholder')}
        minRows={isActive ? 2 : 1}
        maxRows={6}
        value={prompt}
        onChange={(next) => describe({ prompt: next })}
      />
      {(isActive || reference) && (
        <ReferenceField boardId={boardId} reference={reference} onChange={(next) => describe({ reference: next })} />
      )}
    </li>
  );
}

interface ReferenceFieldProps {
  boardId: string | null;
  reference: AreaReference | null;
  onChange: (reference: AreaReference | null) => void;
}

/** A reference picture of the wanted material or object. */
export function ReferenceField({ boardId, reference, onChange }: ReferenceFieldProps) {
  const { t } = useTranslation('regions');
  const [isPicking, setPicking] = useState(false);
  return (
    <div className={styles.reference}>
      {reference ? (
        <>
          <span>
            <Thumbnail assets={assetsOfBoard(boardId)} assetId={reference.assetId} />
          </span>
          <span>{reference.label || t('reference')}</span>
          <IconButton icon={X} size="sm" label={t('removeReference')} onClick={() => onChange(null)} />
        </>
      ) : (
        <Button size="sm" variant="quiet" icon={ImagePlus} onClick={() => setPicking(true)}>
          {t('addReference')}
        </Button>
      )}
      {isPicking && (
        <SourcePicker
          isForSettings
          boardId={boardId}
          onClose={() => setPicking(false)}
          onPick={({ assetId, name: label }) => onChange({ assetId, label })}
        />
      )}
    </div>
  );
}
