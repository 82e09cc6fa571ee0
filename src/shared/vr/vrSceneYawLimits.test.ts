/*
 * Checks the yaw functions with two ranges, one of half a turn around yaw 0 and one that runs
 * across ±π. Wrapping comes first, then limits that have no effect, then clamping and distances.
 * Wrapped values are compared to 12 digits, while a yaw that must come back untouched is compared
 * exactly.
 */
import { describe, expect, it } from 'vitest';
import {
  clampYawToLimits,
  clampYawToUnwrappedLimits,
  normalizeSceneYawLimits,
  normalizeYawRadians,
  TWO_PI,
  yawLimitInterval,
  yawLimitPosition,
} from './vrSceneYawLimits.ts';

const half = Math.PI / 2;
const front = { enabled: true, leftYaw: -half, rightYaw: half };
/**
 * Goes from 1 upwards through π to -1, so the unwrapped interval is 1 to about 5.28 with its
 * center at π.
 */
const back = { enabled: true, leftYaw: 1, rightYaw: -1 };

it.each([
  [Math.PI, -Math.PI],
  [-Math.PI, -Math.PI],
  [3 * half, -half],
  [2 * TWO_PI, 0],
  [-1e-7, 0],
  [7, 7 - TWO_PI],
  ['left', 0],
])('normalizes the yaw %s to %s', (value, yaw) => {
  expect(normalizeYawRadians(value)).toBeCloseTo(yaw, 12);
});

it('does not change the digits of a yaw that is already in range', () => {
  for (const yaw of [0.1, 0.3, -2.7, 3.1]) {
    expect(normalizeYawRadians(yaw)).toBe(yaw);
    // The range leaves out only the gap between 0 and 0.05. -2.7 is compared as about 3.58, but
    // returned as -2.7.
    expect(clampYawToLimits(yaw, { enabled: true, leftYaw: 0.05, rightYaw: 0 })).toBe(yaw);
  }
});

it.each([
  ['equal limits', { leftYaw: 1, rightYaw: 1 }],
  ['a full rotation', { leftYaw: 0, rightYaw: TWO_PI }],
  ['only one limit', { leftYaw: 1 }],
  ['an empty limit', { leftYaw: 1, rightYaw: null }],
  ['an invalid flag', { ...front, enabled: 1 }],
])('has no effect with %s', (_, sides) => {
  const limits = normalizeSceneYawLimits({ enabled: true, ...sides });
  expect(limits.enabled).toBe(false);
  expect(limits.leftYaw).toBe(sides.leftYaw);
  expect([yawLimitInterval(limits), yawLimitPosition(0, limits)]).toEqual([undefined, undefined]);
  // Without an active limit, one function still wraps 4 to 4 - 2π, and the other keeps the running
  // value.
  expect([clampYawToLimits(4, limits), clampYawToUnwrappedLimits(4, limits)]).toEqual([4 - TWO_PI, 4]);
});

describe('limits', () => {
  it.each([
    [front, Math.PI, half],
    [front, -2, -half],
    [front, 2, half],
    [front, 0.3, 0.3],
    [back, 0, -1],
    [back, 0.5, 1],
    [back, -0.5, -1],
    [back, 2, 2],
    [back, 3.5, 3.5 - TWO_PI],
  ])('with the limits %j, the yaw %s becomes %s', (limits, value, yaw) => {
    expect(clampYawToLimits(value, limits)).toBeCloseTo(yaw, 12);
  });

  it('a rotation stops at the limit from which it comes', () => {
    // Near 10, the yaw 2 is about 8.28 and stops at the right limit. Near -10 it is about -10.57
    // and stops at the left one.
    expect(clampYawToUnwrappedLimits(2, front, 10)).toBe(half);
    expect(clampYawToUnwrappedLimits(2, front, -10)).toBe(-half);
  });

  it('returns the distance to the limits', () => {
    expect(yawLimitPosition(0, front)).toMatchObject({
      distanceFromLeft: half,
      distanceFromRight: half,
      atLeft: false,
    });
    expect(yawLimitPosition(2, front)).toMatchObject({ distanceFromRight: half - 2, atRight: true });
  });
});
