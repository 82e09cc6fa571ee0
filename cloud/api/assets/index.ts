/*
 * Merges the route tables for uploads, reads, references and copies into the one family that
 * serves assets.
 */
import type { RouteFamily } from '../../contract.ts';
import { copyRoutes } from './copies.ts';
import { readRoutes } from './reads.ts';
import { referenceRoutes } from './references.ts';
import { uploadRoutes } from './uploads.ts';

export const family: RouteFamily = {
  name: 'assets',
  routes: { ...uploadRoutes, ...readRoutes, ...referenceRoutes, ...copyRoutes },
};
