/**
 * The sample catalog of the local cloud. It is generated from a few tables, so that every start gives the same items.
 */

import { englishFolderName } from '../../../src/shared/library/online/folderGroups.ts';
import { rgbOf } from '../ai/drawing/colors.ts';
import type { FurnitureLook } from '../ai/drawing/furniture3d/furnitureModel.ts';
import type { FurniturePiece } from '../ai/drawing/furniture3d/pieces.ts';
import type { MaterialLook } from '../ai/drawing/materials/drawMaterial.ts';
import { hashOf } from '../ai/drawing/seededRandom.ts';
import { catalogId } from '../catalogId.ts';
import { MATERIALS, type MaterialKind } from './materials.ts';

export type Drawing =
  | ({ kind: 'material' } & MaterialLook)
  | ({ kind: 'furniture' } & FurnitureLook)
  | { kind: 'room'; prompt: string; seed: number; isMirrored: boolean; isNear: boolean };

export interface CatalogFolder {
  id: string;
  parent_id: string | null;
  name: string;
  sort_order: number;
}

/** A row of the table. Missing columns stay empty. */
export interface CatalogItem {
  id: string;
  folder_id: string;
  name: string;
  description: string;
  thumbnail_url: string;
  file_url: string;
  file_type: 'image' | '3d';
  product_name: string;
  unit?: string;
  price_krw?: number;
  size_width_mm?: number;
  size_height_mm?: number;
  size_basis?: 'single_tile' | 'texture_repeat';
  finish?: string;
  tags: string[];
  source_tags: string[];
  design_reference?: object;
  drawing: Drawing;
}

/** Each folder with its name and the keys of its subfolders. */
const FOLDERS = {
  wood: ['목재', 'woodFloor', 'veneer'],
  stone: ['석재', 'marble', 'travertine', 'terrazzo', 'granite'],
  tile: ['타일·벽돌', 'porcelain', 'mosaic', 'brick'],
  wall: ['벽 마감', 'plaster', 'concrete', 'wallpaper'],
  textile: ['패브릭·가죽', 'fabric', 'carpet', 'leather'],
  metal: ['금속'],
  furniture: ['가구', 'seating', 'tables', 'lighting', 'otherFurniture'],
  references: ['디자인 레퍼런스'],
} as const;
const INNER_NAMES = {
  woodFloor: '원목마루',
  veneer: '무늬목',
  marble: '대리석',
  travertine: '트래버틴',
  terrazzo: '테라초',
  granite: '화강석',
  porcelain: '포세린 타일',
  mosaic: '장식 타일',
  brick: '벽돌',
  plaster: '미장·페인트',
  concrete: '콘크리트',
  wallpaper: '벽지',
  fabric: '패브릭',
  carpet: '카펫',
  leather: '가죽',
  seating: '소파·의자',
  tables: '테이블·책상',
  lighting: '조명',
  otherFurniture: '침대·소품',
} as const;

const SAMPLE =
  '이 프로그램이 만든 견본입니다. 실제로 판매하는 제품이 아닙니다. (A drawn sample, not a product for sale.)';

export function catalogFolders(): CatalogFolder[] {
  return Object.entries(FOLDERS).flatMap(([key, [name, ...inner]], index) => [
    { id: folderId(key), parent_id: null, name, sort_order: index },
    ...inner.map((child, position) => ({
      id: folderId(child),
      parent_id: folderId(key),
      name: INNER_NAMES[child],
      sort_order: position,
    })),
  ]);
}

export function catalogItems(): CatalogItem[] {
  return [...MATERIALS.flatMap(itemsOfKind), ...furniture(), ...references()];
}

const folderId = (key: string) => catalogId(`online folder ${key}`);

/** Returns the object keys of an item's files. The files are created when they are first requested. */
function filesOf(key: string, extension: 'jpg' | 'glb') {
  const id = catalogId(`online item ${key}`);
  return {
    id,
    thumbnail_url: `online-library/thumbs/${id}.webp`,
    file_url: `online-library/files/${id}.${extension}`,
    file_type: extension === 'glb' ? ('3d' as const) : ('image' as const),
    description: SAMPLE,
  };
}

function itemsOfKind(kind: MaterialKind): CatalogItem[] {
  const { folder, tones, variants, use, unit, repeat, price, finishes, play = 0, joint, tags = [] } = kind;
  // Folders only have a Korean name. Without the English one, a search for "marble" finds nothing.
  const folderName = englishFolderName(catalogFolders().find(({ id }) => id === folderId(folder))?.name ?? '');
  return tones.flatMap(([toneName, englishTone, ...colors], tone) =>
    variants.map((variant, position): CatalogItem => {
      const key = `${folder} ${englishTone} ${variant.en}`;
      const seed = hashOf(key) % 100_000;
      const name = `${toneName} ${variant.ko}`;
      const [width, height] = variant.tile ?? [repeat, repeat];
      const [layout = 'whole', columns = 1, rows = 1] = variant.layout ?? [];
      return {
        ...filesOf(key, 'jpg'),
        folder_id: folderId(folder),
        name,
        product_name: name,
        unit,
        price_krw: Math.round((price * (0.8 + (seed % 9) * 0.06)) / 500) * 500,
        size_width_mm: width,
        size_height_mm: height,
        size_basis: variant.tile ? 'single_tile' : 'texture_repeat',
        finish: finishes[(tone + position) % finishes.length] ?? 'matte',
        tags: [
          ...['견본', 'sample', toneName, variant.ko, englishTone, variant.en, folderName],
          `en:${englishTone} ${variant.en}`,
        ],
        source_tags: [...use, ...tags, ...(variant.tags ?? []), ...colorTags(colors[0] ?? '#808080')],
        drawing: {
          kind: 'material',
          surface: variant.surface ?? kind.surface,
          colors,
          layout: { name: layout, count: [columns, rows] },
          joint: joint?.color ?? '#2b241e',
          jointWidth: joint?.width ?? 0.002,
          play,
          seed,
        },
      };
    }),
  );
}

/** Returns the search tags of a color: its name and brightness. */
export function colorTags(color: string): string[] {
  const [red, green, blue] = rgbOf(color);
  const [least, most] = [Math.min(red, green, blue), Math.max(red, green, blue)];
  const light = (least + most) / 510;
  const brightness = light > 0.7 ? 'light' : light > 0.36 ? 'medium' : 'dark';
  const vividness = (most - least) / 255;
  const turn =
    most === red
      ? (green - blue) / (most - least)
      : most === green
        ? 2 + (blue - red) / (most - least)
        : 4 + (red - green) / (most - least);
  const hue = (turn * 60 + 360) % 360;
  if (vividness < 0.07) return [light > 0.85 ? 'white' : light < 0.25 ? 'black' : 'gray', brightness];
  if (light > 0.88 && vividness < 0.14) return ['white', brightness];
  if (light < 0.16) return ['black', brightness];
  if (hue >= 15 && hue < 60) {
    if (vividness > 0.5) return [hue < 24 ? 'red' : 'yellow', brightness];
    return [light > 0.62 ? 'beige' : 'brown', brightness];
  }
  if (hue < 15 || hue >= 330) return [light > 0.68 ? 'pink' : 'red', brightness];
  return [hue < 70 ? 'yellow' : hue < 175 ? 'green' : hue < 260 ? 'blue' : 'pink', brightness];
}

const PIECES: readonly (readonly [folder: string, piece: FurniturePiece, ko: string, en: string, price: number])[] = [
  ['seating', 'sofa', '3인 소파', 'Three-seat sofa', 1_890_000],
  ['seating', 'armchair', '라운지 체어', 'Lounge chair', 690_000],
  ['seating', 'chair', '식탁 의자', 'Dining chair', 190_000],
  ['tables', 'coffeeTable', '커피 테이블', 'Coffee table', 420_000],
  ['tables', 'table', '식탁', 'Dining table', 890_000],
  ['tables', 'diningSet', '식탁 세트', 'Dining set', 1_450_000],
  ['tables', 'desk', '책상', 'Desk', 780_000],
  ['lighting', 'floorLamp', '플로어 램프', 'Floor lamp', 260_000],
  ['lighting', 'pendant', '펜던트 조명', 'Pendant lamp', 190_000],
  ['otherFurniture', 'bed', '침대', 'Bed', 1_690_000],
  ['otherFurniture', 'nightstand', '협탁', 'Nightstand', 230_000],
  ['otherFurniture', 'sideboard', '사이드보드', 'Sideboard', 980_000],
  ['otherFurniture', 'shelf', '책장', 'Bookcase', 560_000],
  ['otherFurniture', 'wardrobe', '옷장', 'Wardrobe', 1_350_000],
  ['otherFurniture', 'kitchen', '일자형 주방', 'Kitchen line', 4_900_000],
  ['otherFurniture', 'rug', '러그', 'Rug', 320_000],
  ['otherFurniture', 'bathtub', '욕조', 'Bathtub', 2_200_000],
  ['otherFurniture', 'plant', '화분', 'Potted plant', 85_000],
];
/** Furniture that is mostly made of wood. */
const WOODEN: readonly FurniturePiece[] = ['coffeeTable', 'table', 'desk', 'nightstand', 'sideboard', 'shelf'];
const PAINTS: readonly (readonly [ko: string, en: string, main: string, wood: string, metal: string])[] = [
  ['세이지', 'Sage', '#8a9a83', '#b48a5e', '#4a443d'],
  ['샌드', 'Sand', '#d8c7ab', '#8c6243', '#b99247'],
  ['블루', 'Blue', '#5b7385', '#caa67a', '#3c3c3e'],
];

function furniture(): CatalogItem[] {
  return PIECES.flatMap(([folder, piece, ko, en, price]) =>
    PAINTS.map(([paintName, englishPaint, main, wood, metal], index): CatalogItem => {
      const name = `${paintName} ${ko}`;
      return {
        ...filesOf(`furniture ${piece} ${englishPaint}`, 'glb'),
        folder_id: folderId(folder),
        name,
        product_name: name,
        unit: '개',
        price_krw: price + index * 20_000,
        tags: ['견본', 'sample', 'furniture', ko, en, englishPaint, `en:${englishPaint} ${en.toLowerCase()}`],
        source_tags: ['furniture', ...colorTags(WOODEN.includes(piece) ? wood : main)],
        drawing: { kind: 'furniture', piece, main, wood, metal },
      };
    }),
  );
}

interface Part {
  tag: string;
  ko: string;
  /** Describes it in the prompt that the picture is drawn from. */
  en: string;
}
interface NamedPart extends Part {
  englishName: string;
}
const ROOMS: readonly NamedPart[] = [
  { tag: 'living', ko: '거실', englishName: 'living room', en: 'living room with a sofa, a lamp and a plant' },
  { tag: 'bedroom', ko: '침실', englishName: 'bedroom', en: 'bedroom with a bed and curtains' },
  { tag: 'kitchen', ko: '주방', englishName: 'kitchen', en: 'kitchen with cabinets and pendants' },
  { tag: 'dining', ko: '다이닝', englishName: 'dining room', en: 'dining room with a table and pendants' },
  { tag: 'bathroom', ko: '욕실', englishName: 'bathroom', en: 'bathroom with a bathtub and a mirror' },
  { tag: 'office', ko: '서재', englishName: 'study', en: 'study with a desk and shelves' },
];
const FLOORS: readonly Part[] = [
  { tag: 'floor-oak', ko: '오크 마루', en: 'oak' },
  { tag: 'floor-walnut', ko: '월넛 마루', en: 'walnut' },
  { tag: 'floor-stone', ko: '석재', en: 'stone' },
];
const WALLS: readonly NamedPart[] = [
  { tag: 'wall-white', ko: '화이트 페인트', englishName: 'White', en: 'white' },
  { tag: 'wall-sage', ko: '세이지 페인트', englishName: 'Sage', en: 'sage' },
  { tag: 'wall-brick', ko: '벽돌', englishName: 'Brick', en: 'brick' },
  { tag: 'wall-marble', ko: '대리석', englishName: 'Marble', en: 'marble' },
];

/** Drawn interiors, tagged with the materials of their surfaces. */
function references(): CatalogItem[] {
  return ROOMS.flatMap((room) =>
    WALLS.flatMap((wall, row) =>
      [0, 1].map((view): CatalogItem => {
        const floor = FLOORS[(row + view) % FLOORS.length] ?? (FLOORS[0] as Part);
        // Living rooms always have their window on the right.
        const [isMirrored, isNear] = [view === 1 || room.tag === 'living', (row + view) % 3 === 2];
        const key = `reference ${room.tag} ${wall.tag} ${view}`;
        const name = `${wall.ko} ${room.ko}`;
        return {
          ...filesOf(key, 'jpg'),
          folder_id: folderId('references'),
          name,
          product_name: name,
          tags: [
            'sample',
            room.tag,
            isMirrored ? 'window-right' : 'window-left',
            isNear ? 'close-up' : 'wide',
            floor.tag,
            wall.tag,
            `en:${wall.englishName} ${room.englishName}`,
          ],
          source_tags: ['reference'],
          design_reference: {
            recipe: {
              faces: { front: wall.ko, floor: floor.ko },
              faces_en: { front: wall.en, floor: floor.en },
            },
          },
          drawing: {
            kind: 'room',
            prompt: `${room.en}, ${floor.en} floor, ${wall.en} walls`,
            seed: hashOf(key),
            isMirrored,
            isNear,
          },
        };
      }),
    ),
  );
}
