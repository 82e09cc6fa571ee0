import type { Point } from '../../../shared/board/model.ts';
import { codeOf } from '../../../shared/errors/codedError.ts';
import { STAND_IN_VERSION_PREFIX } from '../../../shared/vision/modelFiles.ts';
import type { MeasuredPlane, RoomCage } from '../../../shared/vision/roomCage.ts';
import { detectLines } from './detectLines.ts';
import type { MeasuredRoom } from './geometry/measureRoom.ts';
import { prepareModel } from './modelAddresses.ts';
import { VISION_MODEL_UNAVAILABLE } from './modelProgress.ts';
import { cageFromVanishingPoint } from './roomCage.ts';
import { runModel } from './runModel.ts';
import type { VisionOptions } from './visionOptions.ts';

export interface RoomEstimate {
  /**
   * How the room was determined. "geometry": measured by the geometry model. "vanishingPoint": estimated from the lines
   * in the picture, so the user should be able to correct it. "default": nothing was detected, and the cage is only a
   * starting point for the user.
   */
  source: 'geometry' | 'vanishingPoint' | 'default';
  cage: RoomCage;
  /** The real sizes of the walls, the floor and the ceiling. Empty unless they were measured. */
  planes: readonly MeasuredPlane[];
  vanishingPoint: Point;
  /** The height of the horizon, as a share of the picture's height. */
  horizonY: number;
}

const CENTER = { x: 0.5, y: 0.5 };

/** Never rejects because of a missing model. It returns the next best estimate instead. */
export async function estimateRoom(picture: Blob, options: VisionOptions = {}): Promise<RoomEstimate> {
  const model = await unlessUnavailable(prepareModel('geometry', options));
  const measure = async () => model && roomOf(await measurePhoto(picture, model.addressOf('model'), options));
  // The placeholder always returns the same room, so the lines of the picture are better.
  const isStandIn = model?.version.startsWith(STAND_IN_VERSION_PREFIX);
  const measured = isStandIn ? null : await measure();
  if (measured) return { source: 'geometry', ...measured };
  const vanishingPoint = (await unlessUnavailable(detectLines(picture, options)))?.vanishingPoint;
  if (vanishingPoint) return estimateOf('vanishingPoint', vanishingPoint);
  const usual = isStandIn ? await measure() : null;
  return usual ? { source: 'default', ...usual, planes: [] } : estimateOf('default', CENTER);
}

async function measurePhoto(picture: Blob, model: string, { signal }: VisionOptions): Promise<MeasuredRoom> {
  const bitmap = await createImageBitmap(picture);
  const start = () => new Worker(new URL('./workers/moge2Worker.ts', import.meta.url), { type: 'module' });
  return runModel<MeasuredRoom>(start, { bitmap, model, signal });
}

/** Returns null if no floor is visible. */
function roomOf({ room, candidatePlanes }: MeasuredRoom): Omit<RoomEstimate, 'source'> | null {
  if (!room) console.info('[MaterialVisualizer] no floor was found:', candidatePlanes);
  return room && { ...room, vanishingPoint: room.vanishingPoint ?? CENTER };
}

function estimateOf(source: RoomEstimate['source'], vanishingPoint: Point): RoomEstimate {
  const cage = cageFromVanishingPoint(vanishingPoint);
  return { source, cage, planes: [], vanishingPoint, horizonY: vanishingPoint.y };
}

async function unlessUnavailable<Result>(work: Promise<Result>): Promise<Result | null> {
  return work.catch((error) => {
    if (codeOf(error) === VISION_MODEL_UNAVAILABLE) return null;
    throw error;
  });
}
