/** Collects the objects that cast shadows, and the lamps in a room. */
import { type ConceptBrief, spaceOf } from '../brief/conceptBrief.ts';
import { furnitureKind } from '../furniture/kinds.ts';
import { bottomOf, type Mockup } from '../furniture/mockups.ts';
import type { RoomDimensions } from '../room/roomShape.ts';
import type { Blocker, Lamp, LightRequest } from './bakeLight.ts';
import { ROOM_LIGHTS } from './roomLights.ts';

const CEILING_GAP = 0.35;
const LAMP_STRENGTH = 0.7;

export function lightRequestOf(
  brief: Pick<ConceptBrief, 'domain' | 'dimensions' | 'openings' | 'furnitureMockups' | 'lightingPreset'>,
): Omit<LightRequest, 'cell'> {
  const room = spaceOf(brief);
  const { openings, furnitureMockups, lightingPreset } = brief;
  const deep = room.depthM;
  // Larger rooms get several ceiling lamps.
  const [rows, columns] = [Math.max(1, Math.round(deep / 3.5)), Math.max(1, Math.round(room.widthM / 4))];
  const ceiling = Array.from(
    { length: rows * columns },
    (_, index): Lamp => ({
      at: [
        (((index % columns) + 0.5) / columns - 0.5) * room.widthM,
        room.heightM - CEILING_GAP,
        ((Math.floor(index / columns) + 0.5) / rows) * deep,
      ],
      strength: 1 / Math.sqrt(rows * columns),
    }),
  );
  return {
    room,
    openings,
    blockers: furnitureMockups.flatMap((mockup) => blockerOf(mockup, room)),
    lamps: [...ceiling, ...furnitureMockups.flatMap((mockup) => lampOf(mockup, room))],
    light: ROOM_LIGHTS[lightingPreset],
  };
}

function blockerOf(mockup: Mockup, room: RoomDimensions): Blocker[] {
  const { isFlat, hangs, isOpen } = furnitureKind(mockup.kind);
  if (isFlat || hangs) return [];
  const { x, z, yaw, widthMm, depthMm, heightMm } = mockup;
  const y = bottomOf(mockup, room);
  // Open pieces, such as tables, only cast a small shadow close to the floor.
  const share = isOpen ? 0.62 : 1;
  return [
    {
      x,
      y,
      z,
      yaw,
      widthM: (widthMm / 1000) * share,
      depthM: (depthMm / 1000) * share,
      heightM: isOpen ? 0.04 : heightMm / 1000,
    },
  ];
}

function lampOf(mockup: Mockup, room: RoomDimensions): Lamp[] {
  const { shines } = furnitureKind(mockup.kind);
  if (shines === undefined) return [];
  return [
    {
      at: [mockup.x, bottomOf(mockup, room) + (mockup.heightMm / 1000) * shines, mockup.z],
      strength: LAMP_STRENGTH,
    },
  ];
}
