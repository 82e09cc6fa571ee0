/** The room step: the size of the room, and its windows and doors. */
import { AppWindow, DoorOpen, RectangleVertical, Trash2 } from 'lucide-react';
import { useRef, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { Button, IconButton, SegmentedControl, Select, TextField } from '../../../ui/index.ts';
import { SettingSection, SettingSlider } from '../../kit/page/SettingFields.tsx';
import { CUSTOM_FIELDS, DIMENSION_PRESETS } from '../brief/choices.ts';
import { type ConceptBrief, resizedRoom, spaceOf } from '../brief/conceptBrief.ts';
import { type CustomDraft, customDraftOf, resolveDimensionSelection } from '../brief/dimensions.ts';
import { fitOpening, MOST_OPENINGS, newOpening, type Opening, type OpeningKind } from '../room/openings.ts';
import { DOMAINS, type Domain, type RoomDimensions, surfaceFrames, WALL_IDS, type WallId } from '../room/roomShape.ts';
import type { ConceptEditor } from '../useConceptEditor.ts';
import { ChoiceGrid } from './ChoiceGrid.tsx';
import styles from './Steps.module.css';
import { useSurfaceName } from './useSurfaceName.ts';

const ICONS = { window: AppWindow, door: DoorOpen, passage: RectangleVertical } as const;

export function RoomStep({ editor }: { editor: ConceptEditor }) {
  const { t } = useTranslation('common');
  const { brief, change, selection, select } = editor;
  const { openings, domain } = brief;
  const add = (kind: OpeningKind) => {
    // New openings are added to the wall that has the fewest.
    const countOn = (wall: WallId) => openings.filter((opening) => opening.wall === wall).length;
    // The comparison is strict, so on a tie the earlier wall in WALL_IDS wins. With the counts 1,
    // 0, 0, 1, the second wall is chosen.
    const wall = WALL_IDS.reduce((best, id) => (countOn(id) < countOn(best) ? id : best));
    const opening = newOpening(kind, wall, { openings, room: spaceOf(brief) });
    change({ openings: [...openings, opening] });
    // Selecting the new opening unfolds its row, so its sliders are there at once.
    select({ kind: 'opening', id: opening.id });
  };
  return (
    <>
      <SegmentedControl
        fullWidth
        size="xs"
        aria-label={t('conceptToImage.domains.label')}
        value={domain}
        onChange={(next) => void editor.enterDomain(next as Domain)}
        data={DOMAINS.map((value) => ({ value, label: t(`conceptToImage.domains.${value}`) }))}
      />
      <SettingSection title={t('conceptToImage.room.size')}>
        {/* Without the key, the fields for a custom size would keep the values of the other domain. */}
        <SizeChoice key={domain} editor={editor} />
      </SettingSection>
      <SettingSection title={t('conceptToImage.room.openings')}>
        <ul className={`${styles.rows} ${styles.openings}`}>
          {openings.map((opening) => (
            <OpeningRow
              key={opening.id}
              editor={editor}
              opening={opening}
              isOpen={selection?.kind === 'opening' && selection.id === opening.id}
            />
          ))}
        </ul>
        <fieldset className={styles.buttons} aria-label={t('conceptToImage.room.add')}>
          {(['window', 'door', 'passage'] as const).map((kind) => (
            <Button
              key={kind}
              size="sm"
              icon={ICONS[kind]}
              disabled={openings.length >= MOST_OPENINGS[domain]}
              onClick={() => add(kind)}
            >
              {t(`conceptToImage.room.kinds.${kind}`)}
            </Button>
          ))}
        </fieldset>
        <p className={styles.hint}>{t('conceptToImage.room.clickHint')}</p>
      </SettingSection>
    </>
  );
}

/**
 * Sizes exist in two forms here: the brief holds valid dimensions in meters, and the draft holds
 * the text of the fields in millimeters. Valid text is applied to the brief at once, and other
 * text stays in the draft, so the room keeps its last valid size.
 */
function SizeChoice({ editor }: { editor: ConceptEditor }) {
  const { t } = useTranslation('common');
  const { brief, change } = editor;
  const [typed, setTyped] = useState<CustomDraft>(() => customDraftOf(brief.dimensions));
  const { domain, dimensionPresetId: chosen } = brief;
  // The draft wins as long as it agrees with the room or isn't valid yet. If 18000 was applied and
  // then undone to 12 m, the typed size no longer matches, and the fields show 12000 again.
  const draft = isOutdated(typed, brief) ? customDraftOf(brief.dimensions) : typed;
  const selection = resolveDimensionSelection(domain, chosen, draft);
  // A ref, because it isn't displayed and changing it needs no render. It holds the room before a
  // series of resizes, and the layout that the last of them produced.
  const lastResize = useRef<{ from: ConceptBrief; to: string } | null>(null);

  /**
   * Starts from the room before the last changes of its size, unless the user has edited it since. On the way to 18000 mm,
   * the field contains 1800 mm, and many users try a smaller room first. That would push all furniture together for good.
   */
  function resize(
    dimensions: RoomDimensions,
    changes: Partial<ConceptBrief> = {},
    gesture: string | null = null,
  ): void {
    const { from, to } = lastResize.current ?? {};
    // From a width of 12 m, typing 1800 stores the 12 m room as the original. When 18000 follows,
    // the layout still equals the stored one, so the new size is computed from the 12 m room and
    // the furniture gets its old places back. If the user has moved a piece in between, the
    // layouts differ, and the present room becomes the new original.
    const original = from && to === layoutOf(brief) ? from : brief;
    // The resized room is spread last, so it wins over the extra changes if both contain the same
    // field.
    change({ ...changes, ...resizedRoom(original, dimensions) }, gesture);
    // The brief of this render is still the one before the change, so the result is read through
    // current(). This relies on change() taking effect there immediately.
    lastResize.current = { from: original, to: layoutOf(editor.current()) };
  }

  const customDetail = t('conceptToImage.dimensions.customDetail');

  function choose(id: string): void {
    // The draft restarts from the present size, so switching to the custom choice begins with the
    // dimensions the room already has and drops text left over from earlier typing.
    const current = customDraftOf(brief.dimensions);
    const next = resolveDimensionSelection(domain, id, current);
    setTyped(current);
    // The preset id and its dimensions are changed together, so the marked choice and the room
    // can't disagree.
    if (next.isValid) resize(next.dimensions, { dimensionPresetId: next.dimensionPresetId });
  }

  function type(id: keyof RoomDimensions, text: string): void {
    // Builds on the draft and not on the typed state, because after an undo the other fields have
    // to come from the room.
    const next = { ...draft, [id]: text };
    setTyped(next);
    const size = resolveDimensionSelection(domain, 'custom', next);
    // An incomplete or out-of-range number changes nothing in the room. The label names the field,
    // for example "size widthM", so the keystrokes in one field share it.
    if (size.isValid) resize(size.dimensions, {}, `size ${id}`);
  }

  return (
    <>
      <ChoiceGrid
        label={t('conceptToImage.room.size')}
        value={chosen}
        options={DIMENSION_PRESETS[domain].map(({ id, dimensions }) => ({
          value: id,
          label: t(`conceptToImage.dimensions.${id}`),
          detail: dimensions ? t('conceptToImage.dimensions.sides', sidesOf(dimensions)) : customDetail,
        }))}
        onChange={choose}
      />
      {chosen === 'custom' && (
        <div className={styles.custom}>
          {CUSTOM_FIELDS[domain].map((field) => {
            const { id, min, max } = field;
            // Yields the failure just for the field it is about, so the other fields stay
            // unmarked. Some failures may name no field, hence the check with 'in'.
            const failure = !selection.isValid && 'field' in selection && selection.field.id === id && selection;
            return (
              <TextField
                key={id}
                label={t(
                  domain === 'architecture' && id === 'heightM'
                    ? 'conceptToImage.customDimensions.buildingHeight'
                    : `conceptToImage.customDimensions.${id}`,
                )}
                hint={`${min} - ${max}mm`}
                inputMode="decimal"
                value={draft[id]}
                onChange={(text) => type(id, text)}
                error={failure ? t(`conceptToImage.customDimensions.validation.${failure.reason}`, { min, max }) : null}
              />
            );
          })}
        </div>
      )}
    </>
  );
}

/**
 * Describes the parts of the brief that decide whether a series of resizes goes on. They are
 * compared as text, because a change creates new objects even where the values are equal. Other
 * edits, such as a new style, don't end the series.
 */
function layoutOf({ dimensions, openings, furnitureMockups, cameraControls }: ConceptBrief): string {
  return JSON.stringify([dimensions, openings, furnitureMockups, cameraControls]);
}

/** Typed sizes are applied at once. So if the room has another size, the user has undone a change since. */
function isOutdated(typed: CustomDraft, { domain, dimensions }: ConceptBrief): boolean {
  // Text that isn't a valid size doesn't count as outdated. Otherwise a half-typed number would be
  // replaced by the size of the room while the user is typing.
  const size = resolveDimensionSelection(domain, 'custom', typed);
  return size.isValid && JSON.stringify(size.dimensions) !== JSON.stringify(dimensions);
}

/**
 * Renames the dimensions to the placeholders that the translated text for the sides uses.
 */
const sidesOf = ({ widthM: width, depthM: depth, heightM: height }: RoomDimensions) => ({ width, depth, height });

interface OpeningRowProps {
  editor: ConceptEditor;
  opening: Opening;
  isOpen: boolean;
}

function OpeningRow({ editor, opening, isOpen }: OpeningRowProps) {
  const { t } = useTranslation('common');
  const { brief, change, select } = editor;
  const { id, kind, wall, centerM, widthM, heightM, sillM } = opening;
  const surfaceName = useSurfaceName();
  const space = spaceOf(brief);
  // The size of the wall, in meters, limits the sliders below, so their ranges change when the
  // opening moves to another wall.
  const { width, height } = surfaceFrames(space)[wall];
  const Icon = ICONS[kind];
  const edit = (changes: Partial<Opening>) => {
    // The merged opening goes through fitOpening, because a single change can invalidate other
    // values: on a narrower wall, the old center or width may be out of range. The other openings
    // are left untouched.
    const openings = brief.openings.map((each) => (each.id === id ? fitOpening({ ...each, ...changes }, space) : each));
    change({ openings }, `opening ${id} ${Object.keys(changes)}`);
  };
  // Collects the props that the sliders share. Values are in meters, move in steps of 5 cm and are
  // shown with two decimals.
  const slider = (
    name: 'position' | 'width' | 'height' | 'sill',
    value: number,
    [min, max]: readonly [number, number],
  ) => ({
    label: t(`conceptToImage.room.${name}`),
    shown: `${value.toFixed(2)} m`,
    value,
    min,
    max,
    step: 0.05,
  });
  // On a wall 4 m wide and 2.5 m high, the center of an opening 1 m wide can move from 0.5 to 3.5,
  // which keeps both edges on the wall. A window 1.2 m high can have its sill between 0 and 1.25.
  // At the greatest height of 2.45 m, no room is left for the sill, so its upper limit is held at
  // 0.05 to keep the slider's range from collapsing to a point.
  return (
    <li data-open={isOpen || undefined}>
      <div className={styles.row}>
        <button
          type="button"
          className={styles.open}
          aria-expanded={isOpen}
          onClick={() => select(isOpen ? null : { kind: 'opening', id })}
        >
          <Icon size={16} strokeWidth={1.6} aria-hidden />
          <span>{t(`conceptToImage.room.kinds.${kind}`)}</span>
          <small className={styles.finish}>{surfaceName(space.domain, wall)}</small>
        </button>
        <IconButton
          icon={Trash2}
          size="sm"
          label={t('conceptToImage.room.remove')}
          onClick={() => change({ openings: brief.openings.filter((each) => each.id !== id) })}
        />
      </div>
      {isOpen && (
        <div className={styles.detail}>
          <Select
            aria-label={t('conceptToImage.room.wall')}
            allowDeselect={false}
            data={WALL_IDS.map((value) => ({ value, label: surfaceName(space.domain, value) }))}
            value={wall}
            onChange={(next) => next && edit({ wall: next as WallId })}
          />
          <SettingSlider
            {...slider('position', centerM, [widthM / 2, width - widthM / 2])}
            onChange={(value) => edit({ centerM: value })}
          />
          <SettingSlider
            {...slider('width', widthM, [0.4, width - 0.1])}
            onChange={(value) => edit({ widthM: value })}
          />
          <SettingSlider
            {...slider('height', heightM, [0.4, height - 0.05])}
            onChange={(value) => edit({ heightM: value })}
          />
          {kind === 'window' && (
            <SettingSlider
              {...slider('sill', sillM, [0, Math.max(0.05, height - heightM - 0.05)])}
              onChange={(value) => edit({ sillM: value })}
            />
          )}
        </div>
      )}
    </li>
  );
}
