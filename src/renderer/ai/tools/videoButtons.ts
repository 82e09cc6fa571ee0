/**
 * The motions from which users compose a video: one camera move and up to two scene motions, or a transition to the end
 * frame.
 */
import type { PlainRecord } from '../../../shared/board/model.ts';
import { listOf, recordOf, textOf } from '../../../shared/records/looseValues.ts';

export type VideoDomain = 'interior' | 'architecture';

type Kind = 'camera' | 'transition' | 'scene';

export interface VideoButton {
  /** Saved with results, so it must not change. */
  id: string;
  kind: Kind;
  /** The key of its label in "video:buttons". */
  name: ButtonName;
  /** The lines that it adds to the prompt. */
  lines: readonly string[];
}

export type ButtonSelection = {
  cameraId: string | null;
  /** At most two, in the order in which they were selected. */
  sceneIds: string[];
  transitionId: string | null;
};

export const NO_BUTTONS: ButtonSelection = { cameraId: null, sceneIds: [], transitionId: null };

const MOST_SCENES = 2;
const STILL = 'Every object, material and proportion stays exactly as it is.';

const CAMERAS = {
  static: ['Locked-off static camera on a tripod.', STILL],
  pushIn: ['Slow cinematic push in towards the center of the picture.', STILL],
  pullOut: ['Slow pull out that reveals the whole space.', STILL],
  panLeft: ['Smooth pan to the left at eye level.', STILL],
  panRight: ['Smooth pan to the right at eye level.', STILL],
  orbit: ['Slow orbit around the main subject with natural parallax.', STILL],
  rise: ['Camera slowly rises, crane shot, verticals stay straight.', STILL],
} as const satisfies Record<string, readonly string[]>;

const SCENES = {
  interior: {
    daylight: ['Sunlight wanders slowly across floor and walls.'],
    lamps: ['The lamps fade on one after the other while it gets darker outside.'],
    curtains: ['Sheer curtains move gently in a light breeze.'],
    people: ['A person walks through the room calmly, slightly blurred.'],
  },
  architecture: {
    clouds: ['Clouds drift across the sky, their shadows pass over the facade.'],
    dusk: ['Day turns to dusk and the windows light up from inside.'],
    trees: ['Trees and plants move gently in the wind.'],
    passersby: ['People walk past at a natural pace.'],
  },
} as const satisfies Record<VideoDomain, Record<string, readonly string[]>>;

const TRANSITIONS = {
  dissolve: ['The first picture turns smoothly into the last one, without a cut.'],
  build: ['The room is built up piece by piece until it looks like the last picture.'],
  timeLapse: ['Time lapse from the first to the last picture with continuously changing light.'],
} as const satisfies Record<string, readonly string[]>;

export type ButtonName =
  keyof typeof CAMERAS | keyof typeof SCENES.interior | keyof typeof SCENES.architecture | keyof typeof TRANSITIONS;

const PREFIXES: Readonly<Record<VideoDomain, string>> = { interior: 'i-', architecture: 'a-' };

export function videoButtons(domain: VideoDomain): readonly VideoButton[] {
  const of = (kind: Kind, table: Readonly<Record<string, readonly string[]>>) =>
    Object.entries(table).map(([name, lines]) => ({
      id: PREFIXES[domain] + name,
      kind,
      name: name as ButtonName,
      lines,
    }));
  return [...of('camera', CAMERAS), ...of('scene', SCENES[domain]), ...of('transition', TRANSITIONS)];
}

/** Handles a click on a button. Transitions need an end frame, and can't be combined with other motions. */
export function toggleVideoButton(
  selection: ButtonSelection | null,
  button: Pick<VideoButton, 'id' | 'kind'> | null,
  { hasEnd }: { hasEnd: boolean },
): ButtonSelection {
  const current = selection ?? NO_BUTTONS;
  if (!button) return current;
  const { id, kind } = button;
  const { cameraId, sceneIds, transitionId } = current;
  if (kind === 'transition') {
    if (!hasEnd) return current;
    return transitionId === id ? { ...current, transitionId: null } : { ...NO_BUTTONS, transitionId: id };
  }
  if (kind === 'camera') return { ...current, transitionId: null, cameraId: cameraId === id ? null : id };
  const scenes = sceneIds.includes(id) ? sceneIds.filter((other) => other !== id) : [...sceneIds, id];
  return { ...current, transitionId: null, sceneIds: scenes.slice(-MOST_SCENES) };
}

export function selectedButtons({ cameraId, sceneIds, transitionId }: ButtonSelection, domain: VideoDomain) {
  const all = videoButtons(domain);
  return [transitionId, cameraId, ...sceneIds].flatMap((id) => all.filter((button) => button.id === id));
}

/** If only scene motions are selected, the static camera is used. Returns an empty text if nothing is selected. */
export function buildVideoButtonPrompt(selection: ButtonSelection | null, domain: VideoDomain): string {
  const selected = selection ? selectedButtons(selection, domain) : [];
  const hasCamera = selected.some(({ kind }) => kind !== 'scene');
  const still = videoButtons(domain).filter(({ id }) => id === `${PREFIXES[domain]}static`);
  const composed = selected.length && !hasCamera ? [...still, ...selected] : selected;
  return [...new Set(composed.flatMap(({ lines }) => lines))].join(' ');
}

/** Finds the selected buttons in a prompt, for results whose history only contains the text. */
export function readButtonPrompt(prompt: string): { domain: VideoDomain; buttons: ButtonSelection; wishes: string } {
  const [interior, architecture] = (['interior', 'architecture'] as const).map((domain) => {
    const used = videoButtons(domain)
      .map((button) => ({ ...button, text: button.lines.join(' ') }))
      .filter(({ text }) => prompt.includes(text))
      .sort((one, other) => prompt.indexOf(one.text) - prompt.indexOf(other.text));
    return {
      domain,
      buttons: used.reduce((buttons, button) => toggleVideoButton(buttons, button, { hasEnd: true }), NO_BUTTONS),
      wishes: used.reduce((rest, { text }) => rest.replace(text, ''), prompt).trim(),
    };
  }) as [ReturnType<typeof readButtonPrompt>, ReturnType<typeof readButtonPrompt>];
  // Both domains have the same camera moves, but different scenes.
  return architecture.wishes.length < interior.wishes.length ? architecture : interior;
}

/** Returns the corresponding motions of the other domain, where they exist. */
export function withDomain(selection: ButtonSelection, domain: VideoDomain): ButtonSelection {
  const ids = new Set(videoButtons(domain).map(({ id }) => id));
  const moved = (id: string | null) => {
    const other = id && PREFIXES[domain] + id.slice(PREFIXES[domain].length);
    return other && ids.has(other) ? other : null;
  };
  return {
    cameraId: moved(selection.cameraId),
    sceneIds: selection.sceneIds.flatMap((id) => moved(id) ?? []),
    transitionId: moved(selection.transitionId),
  };
}

export function readButtons(value: unknown, domain: VideoDomain): ButtonSelection {
  const { cameraId, sceneIds, transitionId } = recordOf(value) as PlainRecord;
  const read = { cameraId: textOf(cameraId) || null, transitionId: textOf(transitionId) || null };
  return withDomain({ ...read, sceneIds: listOf(sceneIds).map(textOf).slice(-MOST_SCENES) }, domain);
}
