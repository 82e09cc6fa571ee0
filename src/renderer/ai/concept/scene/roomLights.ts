/**
 * The light settings of the preview for each kind of lighting that the user can select. Colors are red, green and blue
 * from 0 to 1.
 */
import type { Point3 } from '../room/roomShape.ts';

export const LIGHTING_IDS = ['daylight', 'soft', 'golden', 'evening'] as const;
export type LightingId = (typeof LIGHTING_IDS)[number];

export interface RoomLight {
  sky: Point3;
  sun: Point3;
  /** The steepness of the sunlight. */
  sunHeight: number;
  lamp: Point3;
  ambient: Point3;
  /** The average brightness of the room. */
  brightness: number;
  /** The colors of the view through the windows, from top to bottom. */
  outside: readonly [string, string, string];
}

export const ROOM_LIGHTS: Readonly<Record<LightingId, RoomLight>> = {
  daylight: {
    sky: [1.9, 2, 2.1],
    sun: [2.1, 1.95, 1.7],
    sunHeight: 0.95,
    lamp: [0.25, 0.22, 0.17],
    ambient: [0.3, 0.3, 0.3],
    brightness: 0.97,
    outside: ['#b9d4ea', '#eef3f4', '#b7c3a2'],
  },
  soft: {
    sky: [2, 2.03, 2.07],
    sun: [0, 0, 0],
    sunHeight: 1,
    lamp: [0.2, 0.18, 0.15],
    ambient: [0.34, 0.34, 0.34],
    brightness: 0.94,
    outside: ['#dfe5e9', '#f2f3f3', '#c3cabb'],
  },
  golden: {
    sky: [1.9, 1.7, 1.5],
    sun: [3, 1.95, 1.05],
    sunHeight: 0.42,
    lamp: [0.3, 0.24, 0.15],
    ambient: [0.3, 0.27, 0.24],
    brightness: 0.88,
    outside: ['#f3d2a6', '#fbe8c8', '#b59a72'],
  },
  evening: {
    sky: [0.22, 0.3, 0.48],
    sun: [0, 0, 0],
    sunHeight: 1,
    lamp: [1.7, 1.28, 0.8],
    ambient: [0.1, 0.09, 0.08],
    brightness: 0.66,
    outside: ['#1d2c49', '#41506e', '#202a33'],
  },
};

export function readLighting(value: unknown): LightingId | null {
  return LIGHTING_IDS.find((id) => id === value) ?? null;
}
