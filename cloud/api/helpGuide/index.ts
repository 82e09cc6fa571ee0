/*
 * Stores one help guide value for each user and returns it on request. Any JSON value is accepted
 * as it is, and users without a stored one get null.
 */
import { z } from 'zod';
import type { RouteFamily } from '../../contract.ts';
import { requireBody } from '../refusal.ts';

const shape = z.strictObject({ helpGuide: z.json().optional() });

export const family: RouteFamily = {
  name: 'help guide',
  routes: {
    async 'GET /api/account/help-guide'({ user }, cloud) {
      const [settings] = await cloud.database.sql<{ help_guide: unknown }>(
        'select help_guide from api.user_settings where user_id = $1',
        [user.id],
      );
      return { body: { success: true, helpGuide: settings?.help_guide ?? null } };
    },

    async 'POST /api/account/help-guide'({ user, body }, cloud) {
      // Leaving out `helpGuide` has the same effect as sending null: the stored value is
      // overwritten.
      const { helpGuide = null } = requireBody(shape, body, 'help_guide_invalid');
      // Creates the settings row on first use. For an existing row, only this column changes.
      await cloud.database.sql(
        `insert into api.user_settings (user_id, help_guide) values ($1, $2::text::jsonb)
           on conflict (user_id) do update set help_guide = excluded.help_guide`,
        [user.id, JSON.stringify(helpGuide)],
      );
      return { body: { success: true, helpGuide } };
    },
  },
};
