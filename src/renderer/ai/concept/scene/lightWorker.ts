import { serveTasks } from '../../../platform/workers/serveTasks.ts';
import type { SurfaceId } from '../room/roomShape.ts';
import { bakeLight, type LightMap, type LightRequest } from './bakeLight.ts';
import { lightBuilding } from './lightBuilding.ts';

export type LightTasks = { bake: { argument: LightRequest; answer: Record<SurfaceId, LightMap> } };

serveTasks<LightTasks>({
  bake(request, { transfer }) {
    const maps = request.room.domain === 'interior' ? bakeLight(request) : lightBuilding(request);
    transfer(...Object.values(maps).map(({ values }) => values.buffer));
    return maps;
  },
});
