/** What the wizard offers to choose from. The English words go to the image model. */
import type { RoomDimensions } from '../room/roomShape.ts';

export const SPACE_TYPES = {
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
export type SpaceType = keyof typeof SPACE_TYPES;
export const SPACE_TYPE_IDS = Object.keys(SPACE_TYPES) as SpaceType[];

export const LIGHTING_TEXTS = {
  daylight: 'bright natural daylight with soft sunlight falling through the windows',
  soft: 'soft, even light of an overcast day without hard shadows',
  golden: 'warm, low golden-hour sunlight with long soft shadows',
  evening: 'evening mood, lit by warm lamps, dusk outside the windows',
} as const;

export type DimensionPresetId = 'compact' | 'standard' | 'spacious' | 'hall' | 'custom';

export interface DimensionPreset {
  id: DimensionPresetId;
  /** Null opens the fields for other sizes. */
  dimensions: RoomDimensions | null;
}

export const DIMENSION_PRESETS: readonly DimensionPreset[] = [
  { id: 'compact', dimensions: { widthM: 3, depthM: 3.9, heightM: 2.4 } },
  { id: 'standard', dimensions: { widthM: 4.5, depthM: 5.7, heightM: 2.5 } },
  { id: 'spacious', dimensions: { widthM: 6, depthM: 7.5, heightM: 2.8 } },
  { id: 'hall', dimensions: { widthM: 9, depthM: 11, heightM: 3.6 } },
  { id: 'custom', dimensions: null },
];
export const DEFAULT_ROOM: RoomDimensions = { widthM: 4.5, depthM: 5.7, heightM: 2.5 };

export interface CustomDimensionField {
  id: keyof RoomDimensions;
  min: number;
  max: number;
}

/** In millimeters. */
export const CUSTOM_FIELDS: readonly CustomDimensionField[] = [
  { id: 'widthM', min: 1500, max: 20000 },
  { id: 'depthM', min: 2000, max: 25000 },
  { id: 'heightM', min: 2000, max: 8000 },
];

/** Paints that need no connection, from light to dark. */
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
