/** Routes for the AI programs that are signed in to an account. The settings list them and can sign them out. */
import { z } from 'zod';
import type { RouteFamily } from '../../contract.ts';
import { requireBody } from '../refusal.ts';
import { endConnection, listConnections } from './connections.ts';

const shape = z.strictObject({ revoke: z.string().min(1).max(120) });

export const family: RouteFamily = {
  name: 'ai connections',
  routes: {
    'GET /api/account/ai-connections': async ({ user }, cloud) => ({
      body: { connections: await listConnections(cloud, user) },
    }),

    async 'POST /api/account/ai-connections'({ user, headers, body }, cloud) {
      const { revoke } = requireBody(shape, body, 'ai_connections_payload_invalid');
      await endConnection(cloud, { user, headers }, revoke);
      return { body: { connections: await listConnections(cloud, user) } };
    },
  },
};
