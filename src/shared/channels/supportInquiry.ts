import type { Call } from './form.ts';

export interface SupportInquiryCalls {
  'support-inquiry:list': Call<unknown, unknown>;
  'support-inquiry:detail': Call<unknown, unknown>;
  'support-inquiry:create': Call<unknown, unknown>;
  'support-inquiry:message': Call<unknown, unknown>;
}
