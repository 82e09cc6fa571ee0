/** Lists the areas, each with its requested change. */

import { ImagePlus, Pencil, Plus, ScanSearch, X } from 'lucide-react';
import { useTranslation } from 'react-i18next';
import type { ProjectId } from '../../../shared/ids.ts';
import { FigurePicker } from '../../board/figures/FigureLookFields.tsx';
import { Button, IconButton, TextArea } from '../../ui/index.ts';
import { SettingSection } from '../kit/page/SettingFields.tsx';
import { Thumbnail } from '../kit/source/PictureGrid.tsx';
import { ReferencePicker } from '../kit/source/ReferencePicker.tsx';
import { assetsOfBoard } from '../kit/source/sourceAssets.ts';
import { areaName } from './areaName.ts';
import {
  type Area,
  type AreaReference,
  type Areas,
  addArea,
  changeFigure,
  changeSketch,
  describeArea,
  listAreas,
  MOST_AREAS,
  removeArea,
  SKETCH,
} from './areas.ts';
import { FigureFields } from './figures/FigureFields.tsx';
import { newFigure } from './figures/figure.ts';
import styles from './Regions.module.css';
import type { Analysis } from './useAnalysis.ts';
import { changeAreas, newAreaId } from './useAreas.ts';

interface AreaFieldsProps {
  areasKey: string;
  areas: Areas;
  boardId: ProjectId | null;
  analysis: Analysis;
  sketchPrompt: string;
  onSketchPrompt: (prompt: string) => void;
}

export function AreaFields({ areasKey: key, areas, boardId, analysis, ...sketch }: AreaFieldsProps) {
  const { t } = useTranslation('regions');
  const list = listAreas(areas);
  const hasSketch = areas.sketch.length > 0 || areas.activeId === SKETCH;
  const canAdd = list.length < MOST_AREAS;
  return (
    <SettingSection title={t('areas')}>
      {list.length === 0 && !hasSketch && <p className={styles.hint}>{t('areasHint')}</p>}
      {(list.length > 0 || hasSketch) && (
        <ul className={styles.areas}>
          {list.map((area) => (
            <AreaRow key={area.id} areasKey={key} area={area} isActive={area.id === areas.activeId} boardId={boardId} />
          ))}
          {hasSketch && <SketchRow areasKey={key} isActive={areas.activeId === SKETCH} {...sketch} />}
        </ul>
      )}
      <div className={styles.row}>
        {(list.length > 0 || hasSketch) && canAdd && (
          <Button size="sm" icon={Plus} onClick={() => changeAreas(key, (before) => addArea(before, newAreaId()))}>
            {t('addArea')}
          </Button>
        )}
        {canAdd && (
          <FigurePicker
            label={t('addFigure')}
            onPick={(type) =>
              changeAreas(key, (before) => {
                const last = before.selections.findLast(({ figure }) => figure)?.figure ?? undefined;
                return addArea(before, newAreaId(), {}, newFigure(type, last));
              })
            }
          />
        )}
        {!hasSketch && (
          <Button
            size="sm"
            icon={Pencil}
            onClick={() => changeAreas(key, (before) => ({ ...before, activeId: SKETCH }))}
          >
            {t('addSketch')}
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

interface SketchRowProps extends Pick<AreaFieldsProps, 'areasKey' | 'sketchPrompt' | 'onSketchPrompt'> {
  isActive: boolean;
}

function SketchRow({ areasKey: key, isActive, sketchPrompt, onSketchPrompt }: SketchRowProps) {
  const { t } = useTranslation('regions');
  const activate = () => changeAreas(key, (areas) => (isActive ? areas : { ...areas, activeId: SKETCH }));
  const remove = () =>
    changeAreas(key, (areas) => {
      const left = areas.sketch.length > 0 ? changeSketch(areas, []) : areas;
      return { ...left, activeId: areas.selections.at(-1)?.id ?? null };
    });
  return (
    <li className={styles.area} data-active={isActive || undefined} data-composer onFocus={activate}>
      <div className={styles.head}>
        <span className={styles.dot} data-sketch aria-hidden>
          <Pencil size={14} strokeWidth={1.8} />
        </span>
        <button type="button" aria-pressed={isActive} onClick={activate}>
          {t('sketch')}
        </button>
        <IconButton icon={X} size="sm" label={t('removeArea', { name: t('sketch') })} onClick={remove} />
      </div>
      {isActive && <p className={styles.hint}>{t('sketchHint')}</p>}
      <TextArea
        aria-label={t('request', { name: t('sketch') })}
        placeholder={t('sketchPlaceholder')}
        minRows={isActive ? 2 : 1}
        maxRows={6}
        value={sketchPrompt}
        onChange={onSketchPrompt}
      />
    </li>
  );
}

interface AreaRowProps {
  areasKey: string;
  area: Area;
  isActive: boolean;
  boardId: ProjectId | null;
}

function AreaRow({ areasKey: key, area, isActive, boardId }: AreaRowProps) {
  const { t } = useTranslation('regions');
  const { id, number, color, prompt, reference, figure } = area;
  const activate = () => changeAreas(key, (areas) => (areas.activeId === id ? areas : { ...areas, activeId: id }));
  const describe = (facts: Parameters<typeof describeArea>[2]) =>
    changeAreas(key, (areas) => describeArea(areas, id, facts));
  const name = areaName(area);
  return (
    <li className={styles.area} data-active={isActive || undefined} data-composer onFocus={activate}>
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
      {isActive && figure && (
        <FigureFields
          figure={figure}
          onChange={(changes, isContinued) =>
            changeAreas(key, (areas) => changeFigure(areas, id, changes, isContinued))
          }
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
      {/* Only hidden, because a dropped image that is still being saved would otherwise be lost. */}
      <ReferenceField
        boardId={boardId}
        reference={reference}
        isHidden={!isActive && !reference}
        onChange={(next) => describe({ reference: next })}
      />
    </li>
  );
}

interface ReferenceFieldProps {
  boardId: ProjectId | null;
  reference: AreaReference | null;
  isHidden?: boolean;
  onChange: (reference: AreaReference | null) => void;
}

/** A reference picture of the wanted material or object. */
export function ReferenceField({ boardId, reference, isHidden = false, onChange }: ReferenceFieldProps) {
  const { t } = useTranslation('regions');
  return (
    <div className={styles.reference} hidden={isHidden}>
      {reference ? (
        <>
          <span>
            <Thumbnail assets={assetsOfBoard(boardId)} assetId={reference.assetId} />
          </span>
          <span>{reference.label || t('reference')}</span>
          <IconButton icon={X} size="sm" label={t('removeReference')} onClick={() => onChange(null)} />
        </>
      ) : (
        <ReferencePicker boardId={boardId} onPick={({ assetId, name: label }) => onChange({ assetId, label })}>
          {(choose) => (
            <Button size="sm" variant="quiet" icon={ImagePlus} onClick={choose}>
              {t('addReference')}
            </Button>
          )}
        </ReferencePicker>
      )}
    </div>
  );
}
