/** Routes for publishing tours on the web and managing the pages. `cloud/publicPages` serves the pages to visitors. */
import type { RouteFamily } from '../../contract.ts';
import { incrementalRoutes } from './incrementalProtocol.ts';
import { managementRoutes } from './management.ts';
import { packageRoutes } from './packageProtocol.ts';
import { sweep } from './pages.ts';

const SWEEP_MS = 60 * 60 * 1000;

export const family: RouteFamily = {
  name: 'vr publishing',
  routes: { ...packageRoutes, ...incrementalRoutes, ...managementRoutes },
  start(cloud) {
    const run = () => sweep(cloud).catch((error) => console.error('[cloud] old pages could not be removed:', error));
    let running = run();
    const timer = setInterval(() => {
      running = run();
    }, SWEEP_MS);
    return async () => {
      clearInterval(timer);
      await running;
    };
  },
};
