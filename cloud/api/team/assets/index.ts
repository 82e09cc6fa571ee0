/** Files that belong to an organization: how they come into its store, and who reads them. */
import type { RouteFamily } from '../../../contract.ts';
import { firstProtocolRoutes } from './firstProtocol.ts';
import { readRoutes } from './reads.ts';
import { secondProtocolRoutes } from './secondProtocol.ts';

export const family: RouteFamily = {
  name: 'team assets',
  routes: { ...firstProtocolRoutes, ...secondProtocolRoutes, ...readRoutes },
};
