/** The presets of the local cloud: prompts, sorted into categories. */
import type { PresetFeature, PresetType } from '../../../src/shared/presets/presetCatalog.ts';
import { catalogId } from '../catalogId.ts';

interface Words {
  ko: string;
  en: string;
}

/**
 * Category objects are compared by identity in index.ts, so all presets of a category must share
 * one object. A copy with equal fields would count as another category.
 */
export interface Category {
  id: string;
  /**
   * Goes with the features below: 1 creates a picture, 2 restyles one and 3 makes a video. For 1,
   * pictures.ts returns no picture from before the preset.
   */
  type: PresetType;
  features: readonly PresetFeature[];
  domain: 'interior' | 'architecture' | 'image';
  name: Words;
}

export interface Preset {
  id: string;
  category: Category;
  title: Words;
  prompt: string;
}

/**
 * Ends the style prompts, which change an existing picture. Rooms and buildings go without it
 * because they have no picture to keep, and motions because several of them move the camera.
 */
const KEEP = 'Keep the camera, the layout and every object exactly where they are.';

/**
 * The keys become part of the names that category ids are made from, so renaming one affects the
 * ids of its categories and presets. The labels can be edited without that effect. Interior and
 * architecture share them, so two categories are called Mood and differ in id and domain.
 */
const STYLES = {
  mood: { ko: '분위기', en: 'Mood' },
  material: { ko: '마감재', en: 'Material' },
  drawing: { ko: '드로잉', en: 'Drawing' },
  presentation: { ko: '프레젠테이션', en: 'Presentation' },
} as const;

/**
 * Makes a new object at each call, so call it once for each pair of domain and style and pass the
 * result to all presets of that category.
 */
const styleOf = (domain: Category['domain'], style: keyof typeof STYLES): Category => ({
  id: idOf(`${domain} ${style}`),
  type: 2,
  features: ['img2style'],
  domain,
  name: STYLES[style],
});

const rooms: Category = {
  id: idOf('rooms'),
  type: 1,
  features: ['imgCreate'],
  domain: 'interior',
  name: { ko: '공간', en: 'Rooms' },
};
const houses: Category = {
  id: idOf('houses'),
  type: 1,
  features: ['imgCreate'],
  domain: 'architecture',
  name: { ko: '건축', en: 'Buildings' },
};

/**
 * Filed under interior, so a list request for that domain returns motions along with rooms and
 * interior styles, unless it also names a type or category.
 */
const motions: Category = {
  id: idOf('motions'),
  type: 3,
  features: ['video'],
  domain: 'interior',
  name: { ko: '움직임', en: 'Motions' },
};

type Row = readonly [ko: string, en: string, prompt: string];

/**
 * The order is visible to clients, because index.ts uses the position as `sort_order` and cuts
 * pages from it. A preset inserted at the top moves all others by one. The constants above must be
 * initialized before this runs, whereas presetsOf and idOf are hoisted function declarations and
 * can stand below.
 */
export const PRESETS: readonly Preset[] = [
  ...presetsOf(styleOf('interior', 'mood'), [
    ['아침 햇살', 'Morning light', `Soft low morning sunlight through the windows, long gentle shadows. ${KEEP}`],
    ['저녁 조명', 'Evening lamps', `Blue hour outside, warm evening lamps inside, calm contrast. ${KEEP}`],
    ['흐린 날', 'Overcast calm', `Even overcast daylight, soft shadows, muted true colors. ${KEEP}`],
    ['밤', 'Night', `Night outside the windows, a few warm pools of light, deep shadows. ${KEEP}`],
  ]),
  ...presetsOf(styleOf('interior', 'material'), [
    ['북유럽', 'Nordic', `Nordic interior: white oiled floor, pale wool, matt white walls. ${KEEP}`],
    ['재팬디', 'Japandi', `Japandi interior: pale oak, clay plaster, linen, low contrast. ${KEEP}`],
    ['밝은 오크', 'Pale oak', `Replace floor and joinery with pale matt oak, walls in lime plaster. ${KEEP}`],
    ['월넛과 스톤', 'Walnut and stone', `Replace joinery with oiled walnut, surfaces with honed travertine. ${KEEP}`],
    ['미드센추리', 'Mid-century', `Mid-century interior: teak, mustard wool, brass, warm white walls. ${KEEP}`],
    ['인더스트리얼', 'Industrial loft', `Industrial loft: board-marked walls, black steel, worn leather. ${KEEP}`],
    ['한옥', 'Hanok', `Korean hanok interior: pine posts, hanji paper, low furniture. ${KEEP}`],
  ]),
  ...presetsOf(styleOf('interior', 'drawing'), [
    ['연필 스케치', 'Pencil sketch', `An architect’s pencil sketch on cream paper, light hatching. ${KEEP}`],
    ['수채화', 'Watercolor', `A loose watercolor over fine ink lines, white paper at the edges. ${KEEP}`],
  ]),
  ...presetsOf(styleOf('interior', 'presentation'), [
    ['매거진 컷', 'Magazine shot', `An interiors magazine photograph, straight verticals, crisp detail. ${KEEP}`],
    ['필름 사진', 'Film photograph', `A medium format film photograph with natural grain. ${KEEP}`],
    ['화이트 모형', 'White model', `A white card model under soft studio light, no textures. ${KEEP}`],
  ]),
  ...presetsOf(styleOf('architecture', 'mood'), [
    ['아침', 'Early morning', `Clear morning sunlight on the facade, long shadows. ${KEEP}`],
    ['해 질 녘', 'Golden hour', `Golden sunset light, lit windows, warm reflections. ${KEEP}`],
    ['흐린 하늘', 'Overcast sky', `An even overcast sky, soft shadows, true material colors. ${KEEP}`],
  ]),
  ...presetsOf(styleOf('architecture', 'drawing'), [
    ['연필 입면', 'Pencil elevation', `An architect’s pencil sketch of the building, light hatching. ${KEEP}`],
    ['수채 투시도', 'Watercolor perspective', `A loose architectural watercolor over fine ink lines. ${KEEP}`],
  ]),
  ...presetsOf(styleOf('architecture', 'presentation'), [
    ['공모전 패널', 'Competition panel', `A competition panel rendering, desaturated, one warm accent. ${KEEP}`],
    ['화이트 모형', 'White model', `A white card architectural model under soft studio light. ${KEEP}`],
  ]),
  ...presetsOf(rooms, [
    ['밝은 거실', 'Bright living room', 'A bright nordic living room with a grey sofa, oak floor and large windows'],
    ['조용한 침실', 'Calm bedroom', 'A calm bedroom with linen bedding, warm lamps and a wooden headboard'],
    ['주방과 식탁', 'Kitchen and table', 'A modern kitchen with a dining table, walnut cabinets and pendant lamps'],
    ['작은 서재', 'Small study', 'A small study with a desk, bookshelves and soft evening light'],
  ]),
  ...presetsOf(houses, [
    ['콘크리트 주택', 'Concrete house', 'Exterior of a modern concrete house with large windows and a garden'],
    ['목조 별장', 'Timber cabin', 'Exterior of a timber cabin house between trees in the morning'],
  ]),
  ...presetsOf(motions, [
    ['아침이 오는 방', 'Morning arrives', 'Slow push in while soft morning light fills the room from the windows.'],
    ['저녁의 조명', 'Evening lamps', 'Static camera. It gets dark outside and the lamps fade on one after the other.'],
    ['공간 둘러보기', 'Walk around', 'Smooth orbit around the middle of the room at eye level, natural parallax.'],
    ['디테일 보기', 'Look closely', 'Very slow push in on the materials, shallow depth of field, nothing else moves.'],
  ]),
];

/**
 * The category id is part of the name, which tells the two presets titled White model apart.
 * Within a category, English titles must be unique. Rewording a prompt keeps the id, while a new
 * English title leads to another id and so to another key for the stored picture.
 */
function presetsOf(category: Category, rows: readonly Row[]): Preset[] {
  return rows.map(([ko, en, prompt]) => ({ id: idOf(`${category.id} ${en}`), category, title: { ko, en }, prompt }));
}

/**
 * The result must be a UUID that stays the same across restarts: detail requests are checked for
 * one, and pictures.ts stores pictures under it.
 */
function idOf(name: string): string {
  return catalogId(`preset ${name}`);
}
