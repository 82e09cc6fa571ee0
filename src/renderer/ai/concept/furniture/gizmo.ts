/** The handles around a selected piece of furniture, as points in the room. */
import type { Point3, RoomDimensions } from '../room/roomShape.ts';
import { bottomOf, type Mockup } from './mockups.ts';

const RING_MARGIN = 0.14;
const RING_POINTS = 48;
/** The distance between the handle and the label of the piece. */
const HANDLE_OFFSET = 0.4;

export interface MockupGizmo {
  ring: Point3[];
  /** The handle for rotation, in front of the piece. */
  knob: Point3;
  /** The handle for lifting. */
  up: Point3;
  center: Point3;
  corners: Point3[];
}

export function mockupGizmo(mockup: Mockup, room: RoomDimensions): MockupGizmo {
  const { x, z, yaw, widthMm, depthMm, heightMm } = mockup;
  const [hx, hz] = [widthMm / 2000, depthMm / 2000];
  const lift = bottomOf(mockup, room);
  const radius = Math.hypot(hx, hz) + RING_MARGIN;
  const turn = (yaw * Math.PI) / 180;
  const around = (angle: number): Point3 => [x + Math.sin(angle) * radius, lift, z + Math.cos(angle) * radius];
  const at = (across: number, along: number): Point3 => [
    x + across * Math.cos(turn) + along * Math.sin(turn),
    lift,
    z - across * Math.sin(turn) + along * Math.cos(turn),
  ];
  return {
    ring: Array.from({ length: RING_POINTS }, (_, index) => around((index / RING_POINTS) * Math.PI * 2)),
    knob: around(turn),
    up: [x, lift + heightMm / 1000 + HANDLE_OFFSET, z],
    center: [x, lift, z],
    corners: [at(-hx, -hz), at(hx, -hz), at(hx, hz), at(-hx, hz)],
  };
}
