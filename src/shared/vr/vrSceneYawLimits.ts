/**
 * Limits how far visitors can rotate the view of a scene. Yaw values are in radians, and the allowed range goes from
 * `leftYaw` in the direction of increasing yaw to `rightYaw`. A yaw that is already in range is returned exactly as it
 * is. Adding and subtracting a full rotation would change its last digits, and an unchanged tour would look edited.
 */

import { clampNumber, finiteNumber } from '../records/numbers.ts';
import type { VrSceneYawLimits } from './model.ts';
import { objectOf } from './values.ts';

export const TWO_PI = 2 * Math.PI;
/** Differences to zero, to a limit or to a full rotation that are smaller than this are ignored. */
export const YAW_LIMIT_EPSILON = 1e-6;

/** A range without a jump at half a rotation: `end` can be larger than π. */
export interface VrYawLimitInterval {
  start: number;
  end: number;
  center: number;
}

export interface VrYawLimitPosition {
  yaw: number;
  /** Negative outside of the limits. */
  distanceFromLeft: number;
  distanceFromRight: number;
  atLeft: boolean;
  atRight: boolean;
}

export function normalizeSceneYawLimits(value?: unknown): VrSceneYawLimits {
  const { enabled, leftYaw, rightYaw } = objectOf(value);
  const left = limitOf(leftYaw);
  const right = limitOf(rightYaw);
  const span = left === null || right === null ? 0 : positiveYawSpan(left, right);
  const isArc = span > YAW_LIMIT_EPSILON && span < TWO_PI - YAW_LIMIT_EPSILON;
  return { enabled: enabled === true && isArc, leftYaw: left, rightYaw: right };
}

/** Returns a value from -π to less than π. */
export function normalizeYawRadians(value: unknown): number {
  const yaw = finiteNumber(value, 0);
  const wrapped = yaw >= -Math.PI && yaw < Math.PI ? yaw : remainderOfTurn(yaw + Math.PI) - Math.PI;
  return Math.abs(wrapped) < YAW_LIMIT_EPSILON ? 0 : wrapped;
}

export function positiveYawSpan(leftYaw: unknown, rightYaw: unknown): number {
  return remainderOfTurn(normalizeYawRadians(rightYaw) - normalizeYawRadians(leftYaw));
}

export function yawLimitInterval(value: unknown): VrYawLimitInterval | undefined {
  const { enabled, leftYaw, rightYaw } = normalizeSceneYawLimits(value);
  if (!enabled || leftYaw === null) return undefined;
  const end = leftYaw + positiveYawSpan(leftYaw, rightYaw);
  return { start: leftYaw, end, center: leftYaw + (end - leftYaw) / 2 };
}

/** Returns the same direction as a value that is as close as possible to the reference. */
export function unwrapYawNear(value: unknown, reference: unknown): number {
  const yaw = normalizeYawRadians(value);
  return yaw + TWO_PI * Math.round((finiteNumber(reference, yaw) - yaw) / TWO_PI);
}

/**
 * Limits the yaw of a running rotation. If it is outside of the range, the reference determines at which limit it
 * stops.
 */
export function clampYawToUnwrappedLimits(value: unknown, limitsValue: unknown, reference?: unknown): number {
  const interval = yawLimitInterval(limitsValue);
  if (!interval) return finiteNumber(value, 0);
  const { start, end, center } = interval;
  const near = unwrapYawNear(value, center);
  const isInside = near >= start - YAW_LIMIT_EPSILON && near <= end + YAW_LIMIT_EPSILON;
  const yaw = isInside ? near : unwrapYawNear(value, finiteNumber(reference ?? center, center));
  return clampNumber(yaw, start, end);
}

export function clampYawToLimits(value: unknown, limitsValue: unknown): number {
  const yaw = normalizeYawRadians(value);
  const interval = yawLimitInterval(limitsValue);
  if (!interval) return yaw;
  const { leftYaw, rightYaw } = objectOf(limitsValue);
  const clamped = clampYawToUnwrappedLimits(yaw, limitsValue);
  if (clamped <= interval.start) return normalizeYawRadians(leftYaw);
  return clamped >= interval.end ? normalizeYawRadians(rightYaw) : yaw;
}

export function yawLimitPosition(value: unknown, limitsValue: unknown): VrYawLimitPosition | undefined {
  const interval = yawLimitInterval(limitsValue);
  if (!interval) return undefined;
  const { start, end, center } = interval;
  const yaw = unwrapYawNear(value, center);
  return {
    yaw,
    distanceFromLeft: yaw - start,
    distanceFromRight: end - yaw,
    atLeft: yaw <= start + YAW_LIMIT_EPSILON,
    atRight: yaw >= end - YAW_LIMIT_EPSILON,
  };
}

function limitOf(value: unknown): number | null {
  const yaw = value === null ? null : finiteNumber(value, null);
  return yaw === null ? null : normalizeYawRadians(yaw);
}

function remainderOfTurn(angle: number): number {
  return ((angle % TWO_PI) + TWO_PI) % TWO_PI;
}
