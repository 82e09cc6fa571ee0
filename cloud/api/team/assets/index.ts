/** Files that belong to a team: uploads and read access. */
import type { RouteFamily } from '../../../contract.ts';
import { firstProtocolRoutes } from './firstProtocol.ts';
import { readRoutes } from './reads.ts';
import { secondProtocolRoutes } from './secondProtocol.ts';

export const family: RouteFamily = {
  name: 'team assets',
  routes: { ...firstProtocolRoutes, ...secondProtocolRoutes, ...readRoutes },
};
