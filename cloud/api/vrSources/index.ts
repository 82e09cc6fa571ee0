/**
 * Cloud copies of tours. One session at a time edits a copy, and every save names the revision that it is based on.
 * Teams and accounts have separate routes, with different access rules and write leases.
 */
import type { VrSourceFamily } from '../../../src/shared/vr/cloudSources.ts';
import { VR_SOURCE_ROUTES } from '../../../src/shared/vr/cloudSources.ts';
import type { RouteFamily, RouteHandler } from '../../contract.ts';
import { ASSET_ACTIONS, assetRequest } from './assets.ts';
import { answer } from './requests.ts';
import { SOURCE_ACTIONS, sourceRequest } from './sources.ts';

function routesOf(family: VrSourceFamily): Record<string, RouteHandler> {
  const route = `POST ${VR_SOURCE_ROUTES[family]}`;
  return {
    [route]: (request, cloud) => answer({ family, request, cloud }, sourceRequest, SOURCE_ACTIONS),
    [`${route}/assets`]: (request, cloud) => answer({ family, request, cloud }, assetRequest, ASSET_ACTIONS),
  };
}

export const family: RouteFamily = {
  name: 'vr sources',
  routes: { ...routesOf('team'), ...routesOf('personal') },
};
