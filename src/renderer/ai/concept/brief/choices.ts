/** The choices in the wizard. Their English names are sent to the image model. */
import type { Domain, RoomDimensions } from '../room/roomShape.ts';

const ROOM_TYPES = {
  livingRoom: 'living room',
  bedroom: 'bedroom',
  kitchen: 'kitchen',
  diningRoom: 'dining room',
  bathroom: 'bathroom',
  study: 'home office',
  kidsRoom: "children's room",
  entrance: 'entrance hall',
  cafe: 'café',
  shop: 'retail space',
  office: 'office',
  hotelRoom: 'hotel room',
} as const;
const BUILDING_TYPES = {
  house: 'detached house',
  villa: 'villa',
  rowHouse: 'row house',
  apartments: 'apartment building',
  officeBuilding: 'office building',
  store: 'retail building',
  cafeBuilding: 'café building',
  hotel: 'hotel',
  school: 'school',
  museum: 'cultural building',
  factory: 'industrial building',
  pavilion: 'pavilion',
} as const;
export type SpaceType = keyof typeof ROOM_TYPES | keyof typeof BUILDING_TYPES;
export const SPACE_TYPES: Readonly<Record<Domain, Readonly<Partial<Record<SpaceType, string>>>>> = {
  interior: ROOM_TYPES,
  architecture: BUILDING_TYPES,
};

export function spaceTypesOf(domain: Domain): SpaceType[] {
  return Object.keys(SPACE_TYPES[domain]) as SpaceType[];
}

export const LIGHTING_TEXTS = {
  interior: {
    daylight: 'bright natural daylight with soft sunlight falling through the windows',
    soft: 'soft, even light of an overcast day without hard shadows',
    golden: 'warm, low golden-hour sunlight with long soft shadows',
    evening: 'evening mood, lit by warm lamps, dusk outside the windows',
  },
  architecture: {
    daylight: 'bright sunlight under a clear blue sky, with crisp shadows',
    soft: 'soft, even light of an overcast day without hard shadows',
    golden: 'warm, low golden-hour sunlight with long soft shadows',
    evening: 'blue hour after sunset, with warm light in the windows',
  },
} as const;

export type DimensionPresetId =
  ('compact' | 'standard' | 'spacious' | 'hall') | ('house' | 'pavilion' | 'midRise' | 'tower') | 'custom';

export interface DimensionPreset {
  id: DimensionPresetId;
  /** Null shows the fields for a custom size. */
  dimensions: RoomDimensions | null;
}

export const DIMENSION_PRESETS: Readonly<Record<Domain, readonly DimensionPreset[]>> = {
  interior: [
    { id: 'compact', dimensions: { widthM: 3, depthM: 3.9, heightM: 2.4 } },
    { id: 'standard', dimensions: { widthM: 4.5, depthM: 5.7, heightM: 2.5 } },
    { id: 'spacious', dimensions: { widthM: 6, depthM: 7.5, heightM: 2.8 } },
    { id: 'hall', dimensions: { widthM: 9, depthM: 11, heightM: 3.6 } },
    { id: 'custom', dimensions: null },
  ],
  architecture: [
    { id: 'house', dimensions: { widthM: 11, depthM: 8, heightM: 6.4 } },
    { id: 'pavilion', dimensions: { widthM: 16, depthM: 10, heightM: 4 } },
    { id: 'midRise', dimensions: { widthM: 18, depthM: 12, heightM: 15 } },
    { id: 'tower', dimensions: { widthM: 24, depthM: 20, heightM: 48 } },
    { id: 'custom', dimensions: null },
  ],
};
export const DEFAULT_SIZES: Readonly<Record<Domain, { id: DimensionPresetId; dimensions: RoomDimensions }>> = {
  interior: { id: 'standard', dimensions: { widthM: 4.5, depthM: 5.7, heightM: 2.5 } },
  architecture: { id: 'house', dimensions: { widthM: 11, depthM: 8, heightM: 6.4 } },
};

export interface CustomDimensionField {
  id: keyof RoomDimensions;
  min: number;
  max: number;
}

/** Lengths in millimeters. */
export const CUSTOM_FIELDS: Readonly<Record<Domain, readonly CustomDimensionField[]>> = {
  interior: [
    { id: 'widthM', min: 1500, max: 20000 },
    { id: 'depthM', min: 2000, max: 25000 },
    { id: 'heightM', min: 2000, max: 8000 },
  ],
  architecture: [
    { id: 'widthM', min: 3000, max: 100000 },
    { id: 'depthM', min: 3000, max: 100000 },
    { id: 'heightM', min: 2500, max: 150000 },
  ],
};

/** Paint colors that are available offline, from light to dark. */
export const PAINTS = [
  { id: 'white', color: '#f4f2ec', english: 'warm white paint' },
  { id: 'ivory', color: '#e9e1d0', english: 'ivory paint' },
  { id: 'greige', color: '#cfc5b6', english: 'greige paint' },
  { id: 'sand', color: '#cdb08a', english: 'sand colored paint' },
  { id: 'blush', color: '#d9b7a6', english: 'pale terracotta paint' },
  { id: 'sage', color: '#a9b49b', english: 'sage green paint' },
  { id: 'sky', color: '#adbcc6', english: 'dusty blue paint' },
  { id: 'clay', color: '#a4674c', english: 'terracotta paint' },
  { id: 'forest', color: '#4e5d4c', english: 'forest green paint' },
  { id: 'navy', color: '#3b4a5c', english: 'deep blue paint' },
  { id: 'gray', color: '#8c8a86', english: 'mid gray paint' },
  { id: 'charcoal', color: '#45433f', english: 'charcoal paint' },
] as const;
